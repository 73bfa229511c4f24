// The records of source files, pragmas, attributes and inline assembly.
#pragma once

#include <limits>

#include "frontend/il/entry.h"

namespace fe {

inline constexpr a_seq_number MAX_SEQ_NUMBER = std::numeric_limits<a_seq_number>::max();

struct a_source_file {
  const char* file_name = nullptr;
  const char* full_name = nullptr;
  const char* name_as_written = nullptr;
  a_seq_number first_seq_number = 0;
  a_seq_number last_seq_number = MAX_SEQ_NUMBER;
  a_line_number first_line_number = 0;
  a_source_file* first_child_file = nullptr;
  a_source_file* last_child_file = nullptr;
  a_source_file* next = nullptr;
  bool is_include_file = false;
  bool included_by_system_include = false;
  bool included_by_preinclude = false;
  bool preinclude_macros_only = false;
  bool from_system_include_dir = false;
  bool top_level_file = false;
};

// A run of sequence numbers that are consecutive lines of one file.
struct a_seq_number_lookup_entry {
  a_seq_number_lookup_entry* next = nullptr;
  a_seq_number first = 0;
  a_seq_number last = MAX_SEQ_NUMBER;
  a_line_number line_number = 0;
  a_source_file* source_file = nullptr;
};

// The preprocessor's table of pragmas lists the kinds.
enum a_pragma_kind : uint8_t;

struct a_pragma {
  a_pragma* next = nullptr;
  a_pragma_kind kind{};
  bool ignore_in_back_end = false;
  an_il_entry_kind entity_kind = iek_none;
  void* entity = nullptr;  // the declaration or statement that it is bound to
  a_source_position position;
  const char* pragma_text = nullptr;
  a_constant* ident_string = nullptr;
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
  al_post_array,
  al_post_func,
  al_postfix,
  al_post_initializer,
};

enum an_attribute_arg_kind : uint8_t { aak_empty, aak_raw_token, aak_token, aak_constant, aak_type };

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
  an_attribute_kind kind{};
  an_attribute_location syntactic_location = al_implicit;
  bool on_primary_declaration = false;
  bool transforms_type_specifier = false;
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
