// Ties the declarations of one variable or routine together, whatever scopes they stand in.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// What is known of a name with linkage when it is declared once more.
struct a_redecl_info {
  a_symbol* linked_symbol = nullptr;    // of the name in the declaration's own scope, of whatever kind
  a_symbol* external_symbol = nullptr;  // of an earlier declaration with linkage, anywhere

  // In C++, the functions of the name in the declaration's scope, whatever their parameters; `linked_symbol`
  // is the one with the same parameters.
  a_symbol* functions = nullptr;
};

// For a function, `routine_type` chooses among overloads. A qualified name that isn't declared yet is an
// error.
a_redecl_info find_linked_symbol(a_locator& locator, const a_type* routine_type = nullptr);

// In C++, whether the innermost namespace or one around it has no name: no other unit sees what it declares.
bool in_unnamed_namespace();

// Whether what is declared has C's language linkage: in C always, in C++ in an `extern "C"`.
inline thread_local bool in_c_linkage_specification = false;
// Whether an `extern "C++"` says that it hasn't.
inline thread_local bool in_cplusplus_linkage_specification = false;
// Whether the declaration stands right behind the language of such a specification, without braces.
inline thread_local bool follows_linkage_specification = false;

// A qualified name can only be declared again. `functions` has those of other types, if there are any.
void report_undeclared_member(a_locator& locator, const a_symbol* functions = nullptr);

// Whether the declaration goes on with the entity of `info`. One of another kind, or one whose type doesn't
// go with the new one, is reported, and the locator is marked.
bool reconcile_with_earlier_declaration(a_decl_parse_state& state, const a_redecl_info& info,
                                        const a_type* earlier_type);

// Gives a new entity its external symbol.
an_extern_symbol_descr* create_external_symbol_for_linked_entity(const a_decl_parse_state& state,
                                                                 a_symbol_kind kind);

// The storage class of an entity once it has been declared again: sc_static for internal linkage,
// sc_unspecified when it is defined with external linkage, else sc_extern. `declared` says the same of the
// new declaration alone, and `inherits` that this takes the linkage of an earlier one.
a_storage_class merged_storage_class(a_storage_class earlier, a_storage_class declared, bool inherits,
                                     a_source_position position);

// The linkage that the first declaration gives an entity stays.
void record_name_linkage(a_source_correspondence& entity, a_storage_class storage_class,
                         a_source_position position);

// Where a qualified name may be declared again, or defined. False after an error.
bool check_qualified_declaration(a_decl_parse_state& state, const a_symbol* declared, bool is_definition);

// An entity with linkage is of little use if its type is known to one function or one unit only.
void check_constituent_types_have_linkage(const a_source_correspondence& entity, const a_type* type,
                                          a_source_position position);

// The same once the unit is read, where the rules allow such types for what the unit defines itself.
void check_for_undefined_entities_with_hidden_types();

// Takes the declaration's asm name, unless the entity has another.
void record_asm_name(const a_decl_parse_state& state, const char*& asm_name, bool was_defined);

// In aliases.cpp.
void record_asm_name_for_lookup(a_symbol* symbol, const char* asm_name);
void update_for_default_ELF_visibility(an_elf_visibility_kind& visibility,
                                       const a_type* class_type = nullptr);

// In routines.cpp.
void discard_inline_body(a_routine* routine);

}  // namespace fe
