// The record of one declaration while it is scanned, and the steps that fill it: specifiers first, then a
// declarator and its declarer for each name.
#pragma once

#include <vector>

#include "frontend/decl/declarations.h"
#include "frontend/driver/settings.h"
#include "frontend/lex/scanner.h"
#include "frontend/templates/parameters.h"

namespace fe {

enum class a_decl_context {
  ordinary,
  parameter,
  member,
  type_name,
  new_type_name,  // that of `new T`: neither parentheses nor brackets belong to it
};

// What holds for all declarators of a declaration.
struct a_decl_specifiers {
  a_type* type = nullptr;
  an_attribute* attributes = nullptr;  // those that belong to the declared entities
  a_storage_class storage_class = sc_unspecified;
  a_source_position position;
  a_source_position qualifier_position;
  a_source_position inline_position;
  bool is_inline = false;
  bool is_kernel = false;
  bool is_friend = false;
  bool is_virtual = false;
  bool is_explicit = false;
  bool is_mutable = false;
  bool is_thread_local = false;
  bool is_empty = true;
  bool has_type_specifier = false;
  bool has_qualifier = false;
  bool declares_something = false;  // a tag or an enumerator; also set after an error
  bool defines_tag = false;
  bool names_tag = false;  // with its keyword
  bool has_typename = false;
  bool follows_linkage = false;       // `extern "C" int a;` without braces, which defines nothing
  bool follows_unknown_word = false;  // which has had its message, and may stand for `kernel`
  bool lacks_semicolon = false;       // behind a definition: at the current token begins another declaration
};

// A parameter as it was written.
struct a_param_id {
  a_locator locator;  // without a header if it has no name
  a_storage_class storage_class = sc_auto;
  bool is_pack_element = false;  // the locator is the pack's
};

// What a definition needs of its function declarator.
struct a_func_info {
  std::vector<a_param_id> param_ids;
  std::vector<a_locator> packs;                      // expanded ones, which may be empty
  a_symbol* prototype_symbols = nullptr;             // tags and enumerators
  a_type_qualifier_set object_qualifiers = TQ_NONE;  // behind the ")": those of `*this`
  a_source_position object_qualifiers_position;
  bool may_have_default_arguments = false;
  bool from_declarator = false;  // otherwise the function's type is a typedef's
  bool has_identifier_list = false;
  bool is_abstract = false, is_override = false, is_sealed = false;  // Microsoft's modifiers
  a_written_convention convention = a_written_convention::none;      // likewise
};

// One declared name.
struct a_decl_parse_state {
  a_decl_parse_state(const a_decl_specifiers& shared, a_decl_context where)
      : specifiers(shared), context(where), type(shared.type), storage_class(shared.storage_class) {}

  const a_decl_specifiers& specifiers;
  const a_decl_context context;
  a_type* type;
  a_storage_class storage_class;
  a_locator locator;
  a_func_info func_info;
  an_attribute* attributes = nullptr;           // those in and behind the declarator
  const an_attribute* first_postfix = nullptr;  // the first of them that stands behind it
  bool is_pack = false;                         // a parameter with "..."
  const char* asm_name = nullptr;
  a_source_position asm_name_position;
  a_symbol* symbol = nullptr;           // once it is declared
  bool stands_outside_of_name = false;  // not even in a namespace around what the name's qualifier says
  const a_qualified_name* qualifier_in_class = nullptr;  // Microsoft's `void B::f();` in a class
  bool has_parenthesized_initializer = false;            // then its "(" has been taken

  bool is_named() const { return locator.header != nullptr; }
};

inline bool is_opencl() { return settings.kiv_opencl_language_version != opencl_none; }
// As a template's argument, `R (C::*)(A...) const` only tells the parts of a type.
inline bool function_pointers_are_allowed() {
  return !is_opencl() || settings.kiv_opencl_enable_relaxlang || open_template_argument_lists > 0;
}

// Specifiers.

a_decl_specifiers decl_specifiers(a_decl_context context);
// `&`, and `&&` where there are rvalue references.
inline bool is_reference_operator(a_token_kind token) {
  return token == tok_ampersand || (token == tok_and_and && settings.rvalue_references_enabled);
}
// The qualifiers behind a "*" or a "[". `__private` says nothing there, but the qualifiers of a member
// function keep it.
a_type_qualifier_set collect_type_qualifiers(bool keep_private = false);
bool is_type_qualifier_start();
// Reports a `restrict` that the type can't have.
bool restrict_qualifier_is_allowed(const a_type* type, a_source_position position);
enum class an_untyped_role { declaration, function_definition, main_function };
void report_missing_type_specifier(const a_decl_parse_state& state,
                                   an_untyped_role role = an_untyped_role::declaration);
void check_prefix_attributes_without_a_declarator(const a_decl_specifiers& specifiers);

// These start at their keyword.
a_type* class_specifier(a_decl_specifiers& specifiers, bool starts_declaration);
a_type* enum_specifier(a_decl_specifiers& specifiers, bool starts_declaration);
// From the "{", or the ":" before the bases, to behind the "}" and its attributes.
void scan_class_definition(a_type* type);

// Declarators.

// With the asm name and the attributes behind it. A parameter may have no name, and a type name has none.
void declarator(a_decl_parse_state& state);
// From behind the "(" to behind the ")". The return type is left open.
a_type* function_declarator(a_func_info& info, bool is_kernel);
// Behind a function's parameters, from the `throw` on.
void scan_exception_specification(a_routine_type_supplement& function);
// -> type   Its expressions see the parameters.
a_type* scan_trailing_return_type(const a_type& function, const a_func_info& info);
// The entry for a parameter whose declarator has been scanned.
a_param_type* declare_parameter(a_decl_parse_state& state);

// A declaration of C++ that doesn't begin with specifiers. False, without an effect, at any other token.
bool scan_special_declaration();
// From `static_assert` to behind the ")".
void static_assert_declaration();
// A declaration of the file scope or a namespace.
void namespace_scope_declaration();
void scan_declarations_before(a_token_kind end);

// Declarers.

// Warns of a tag that nothing outside its prototype can see.
a_symbol* enter_local_symbol(a_symbol_kind kind, a_locator& locator);
// The IL scope of what is declared here.
a_scope* il_scope_for_declaration(a_source_correspondence& entity);
void attach_decl_attributes(const a_decl_parse_state& state, void* entity, an_il_entry_kind kind);

void decl_typedef(a_decl_parse_state& state);
void declare_variable_declarator(a_decl_parse_state& state);
void decl_variable(a_decl_parse_state& state, bool has_initializer);
// Tells whether it was a definition, which ends the declaration.
bool declare_function_declarator(a_decl_parse_state& state);
// Leaves sc_static, sc_extern for a declaration, or sc_unspecified for a definition.
void settle_storage_class(a_decl_parse_state& state, bool is_definition);
void decl_routine(a_decl_parse_state& state, bool is_definition);
void function_definition(a_decl_parse_state& state);
// From the "{" of the body to behind its "}".
void scan_function_body(a_routine* routine, const a_func_info& info, a_source_position position,
                        bool missing_return_is_warning);
// Those of the return type and the parameters.
void check_opencl_routine(const a_decl_parse_state& state, bool is_definition);

// Scans from behind the "=" or "(" and records the value in the variable; without a variable it is dropped.
void initializer(a_variable* variable, bool in_parentheses = false);
void add_init_statement(a_variable* variable, a_dynamic_init* init, a_source_position position);
void initialize_variable_by_default(a_decl_parse_state& state, a_variable* variable);
// For a variable that exists before the program begins.
void initialize_static_object(a_variable* variable, a_dynamic_init* init, a_source_position position);

}  // namespace fe
