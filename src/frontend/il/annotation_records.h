// The records of source files, attributes and inline assembly.
#pragma once

#include "frontend/il/entry.h"

namespace fe {

// Passive records for where code came from and what was annotated on it. Where several belong to
// one owner they form a singly linked list through next: arguments under an attribute, operands
// and clobbers under an asm entry. Pointers start null and flags false, so a fresh record
// describes nothing yet.
struct a_source_file {
  const char* file_name = nullptr;
  bool is_include_file = false;
  bool from_system_include_dir = false;
};

// The declarations' table of attributes lists the kinds; zero is an attribute without effect.
enum an_attribute_kind : uint8_t;

enum an_attribute_location : uint8_t {
  al_implicit,
  al_prefix,
  al_tag_name,
  al_post_tag_definition,
  al_specifier,
  al_declarator_id,
  al_post_ptr_or_ref,
  al_postfix,
};

enum an_attribute_arg_kind : uint8_t { aak_empty, aak_token, aak_constant, aak_type };

// The kind tells which of token, constant and type to read; a fresh argument is aak_empty, with
// all three null.
struct an_attribute_arg {
  an_attribute_arg* next = nullptr;
  an_attribute_arg_kind kind = aak_empty;
  a_source_position position;
  const char* token = nullptr;
  a_constant* constant = nullptr;
  a_type* type = nullptr;
};

struct an_attribute {
  an_attribute* next = nullptr;
  // Zero, the attribute without effect, until a kind is assigned.
  an_attribute_kind kind{};
  an_attribute_location syntactic_location = al_implicit;
  bool transforms_type_specifier = false;
  bool is_std = false;  // written between "[[" and "]]"
  bool is_declspec = false;
  const char* name = nullptr;
  an_attribute_arg* arguments = nullptr;
  a_source_position position;
};

struct an_asm_operand {
  an_asm_operand* next = nullptr;
  const char* name = nullptr;
  const char* constraints_string = nullptr;
  an_expr_node* expr = nullptr;
  a_source_position position;
  // Tells the two sorts apart, since outputs and inputs share one list.
  bool is_output_operand = false;
};

struct a_named_register_list {
  a_named_register_list* next = nullptr;
  const char* name = nullptr;
};

struct an_asm_entry {
  a_source_correspondence source_corresp;
  an_asm_entry* next = nullptr;
  a_constant* asm_string = nullptr;
  an_asm_operand* operands = nullptr;  // outputs first
  a_named_register_list* clobbers = nullptr;
  bool gnu_asm_form = false;
  bool is_volatile = false;
};

}  // namespace fe
