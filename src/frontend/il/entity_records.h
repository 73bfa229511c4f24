// The records of scopes and of what is declared in them: routines, variables, fields and labels.
#pragma once

#include "frontend/il/type_records.h"

namespace fe {

enum a_storage_class : uint8_t {
  sc_extern,
  sc_static,
  sc_auto,
  sc_unspecified,  // a definition with external linkage
  sc_typedef,
  sc_register,
};

enum an_initialization_kind : uint8_t { initk_none, initk_static, initk_dynamic, initk_zero };

// The state of a `#pragma STDC`.
enum a_stdc_pragma_value : uint8_t { spv_none, spv_off, spv_on, spv_default };

// Which builtin a routine is; zero for the program's own routines.
enum a_builtin_function_kind : uint16_t;

struct a_routine {
  a_source_correspondence source_corresp;
  a_routine* next = nullptr;
  a_routine* previous = nullptr;
  a_type* type = nullptr;
  a_scope* assoc_scope = nullptr;  // the scope of its body; null without one
  const char* section = nullptr;
  const char* asm_name = nullptr;
  a_routine* aliased_routine = nullptr;
  a_builtin_function_kind builtin_function_kind{};
  uint16_t ctor_priority = 0;
  uint16_t dtor_priority = 0;
  a_storage_class storage_class = sc_unspecified;
  an_elf_visibility_kind ELF_visibility = evk_unspecified;
  a_stdc_pragma_value fp_contract = spv_none;
  a_stdc_pragma_value fenv_access = spv_none;
  a_stdc_pragma_value cx_limited_range = spv_none;

  bool is_ocl_kernel = false;
  bool compiler_generated = false;
  bool defined = false;
  bool called = false;
  bool address_taken = false;
  bool superseded_external = false;
  bool contains_statement_expression = false;
  bool contains_local_static_variable = false;
  bool contains_try_block = false;

  // Inlining, and whether the body reaches the back end.
  bool is_inline = false;
  bool always_inline = false;
  bool never_inline = false;
  bool gnu_c89_inline = false;
  bool definition_for_inlining_only = false;
  bool suppress_inline_body = false;
  bool inlinable = false;
  bool need_out_of_line_copy = false;
  bool definition_needed = false;

  // What attributes say.
  bool never_throws = false;
  bool is_initialization_routine = false;
  bool is_finalization_routine = false;
  bool is_pure = false;
  bool is_weak = false;
  bool is_weakref = false;
  bool implicit_alias = false;
  bool has_gnu_unused_attribute = false;
  bool has_gnu_used_attribute = false;
  bool allocates_memory = false;
  bool no_instrument_function = false;
  bool no_check_memory_usage = false;
};

struct a_variable {
  a_source_correspondence source_corresp;
  a_variable* next = nullptr;
  a_variable* previous = nullptr;
  a_type* type = nullptr;
  a_param_type* assoc_param_type = nullptr;
  a_storage_class storage_class = sc_auto;

  an_initialization_kind init_kind = initk_none;
  struct {
    a_constant* constant = nullptr;     // initk_static
    a_dynamic_init* dynamic = nullptr;  // initk_dynamic, or what the first use of a function's object does
  } initializer;
  bool initialization_rewritten_as_assignment = false;

  bool is_parameter = false;
  bool is_this_parameter = false;
  bool param_value_has_been_changed = false;
  bool param_used_as_lvalue = false;
  bool param_used_more_than_once = false;
  bool address_taken = false;
  bool superseded_external = false;
  bool lowering_generated = false;
  bool is_compound_literal = false;
  bool is_function_result = false;  // it lies where the caller wants the result

  // What attributes say.
  const char* asm_name = nullptr;
  const char* section = nullptr;
  a_variable* aliased_variable = nullptr;
  a_routine* cleanup_routine = nullptr;
  an_alignment alignment = 0;  // 0: that of the type
  an_alignment pointer_target_alignment = 0;
  uint16_t init_priority = 0;  // among the static objects: 0 comes last
  an_elf_visibility_kind ELF_visibility = evk_unspecified;
  bool is_weak = false;
  bool is_weakref = false;
  bool has_gnu_unused_attribute = false;
  bool has_gnu_used_attribute = false;
  bool is_thread_local = false;
  bool is_common = false;
  bool is_not_common = false;
};

struct a_field {
  a_source_correspondence source_corresp;
  a_field* next = nullptr;
  a_type* type = nullptr;
  a_targ_size_t offset = 0;
  an_alignment alignment = 0;        // 0: that of the type
  uint8_t offset_bit_remainder = 0;  // of a bit field, within the byte at `offset`
  uint8_t bit_size = 0;
  bool is_bit_field = false;
  bool bit_field_is_signed = false;
  bool is_packed = false;
  bool is_anonymous_parent_object = false;  // an unnamed struct or union whose members are the parent's
  bool is_base_subobject = false;           // it has no name; a_base_class leads here
  bool is_virtual_base = false;             // besides
  bool is_mutable = false;
  bool compiler_generated = false;
};

struct a_label {
  a_source_correspondence source_corresp;
  a_label* next = nullptr;
  a_statement* exec_stmt = nullptr;
  bool reachable_by_fall_through = true;
  bool break_label = false;
  bool switch_break_label = false;
  bool continue_label = false;
  bool address_taken = false;
  bool locally_declared = false;
  bool has_gnu_unused_attribute = false;
};

struct a_using_directive;

// The scope's entities are members: they are found by scope and name, whenever the scope is open.
struct a_namespace {
  a_source_correspondence source_corresp;  // an unnamed one has no name
  a_namespace* next = nullptr;
  a_scope* assoc_scope = nullptr;  // an alias has that of the namespace itself
  a_using_directive* using_directives = nullptr;
};

// What a constructor does before its body, in the order in which that happens. In a destructor, these are the
// bases and members that it destroys behind its body: each initializer only has a destructor.
struct a_constructor_init {
  a_constructor_init* next = nullptr;
  a_base_class* base_class = nullptr;
  a_field* field = nullptr;       // its own, or the member
  an_expr_node* place = nullptr;  // of a member of an anonymous member
  a_dynamic_init* initializer = nullptr;
  a_source_position position;
};

enum a_scope_kind : uint8_t {
  sck_file,
  sck_func_prototype,
  sck_block,
  sck_class_struct_union,
  sck_pragma,  // on the scope stack only
  sck_function,
  sck_namespace,
  sck_enum,

  // On the scope stack only.
  sck_template_declaration,  // the parameters of a template, around its pattern or an instance
  sck_instantiation,         // hides the local names below it
};

struct a_scope {
  a_scope* next = nullptr;
  a_scope* parent = nullptr;
  a_scope_number number = 0;
  a_scope_kind kind = sck_file;

  union {
    a_type* assoc_type = nullptr;           // sck_func_prototype, sck_class_struct_union, sck_enum
    a_namespace* assoc_namespace;           // sck_namespace
    a_constructor_init* constructor_inits;  // sck_function
  };
  a_routine* routine = nullptr;        // sck_function, and the scopes nested in it
  a_variable* parameters = nullptr;    // sck_function
  a_statement* assoc_block = nullptr;  // sck_function, sck_block

  a_type* types = nullptr;
  a_variable* variables = nullptr;  // those with static storage
  a_variable* nonstatic_variables = nullptr;
  a_label* labels = nullptr;
  a_routine* routines = nullptr;
  an_asm_entry* asm_entries = nullptr;
  a_scope* scopes = nullptr;          // of the blocks and prototypes in a function
  a_namespace* namespaces = nullptr;  // and their aliases

  // The tails of the lists; see entity_lists.h.
  struct {
    a_variable* parameter = nullptr;
    a_type* type = nullptr;
    a_variable* variable = nullptr;
    a_variable* nonstatic_variable = nullptr;
    a_label* label = nullptr;
    a_routine* routine = nullptr;
    an_asm_entry* asm_entry = nullptr;
    a_scope* scope = nullptr;
    a_namespace* name_space = nullptr;
  } last;
};

}  // namespace fe
