// Finds the earlier declarations of a name with linkage, and merges the new one with them.
#include "frontend/decl/linkage.h"

#include <cstring>
#include <utility>
#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/guiding_declarations.h"
#include "frontend/templates/template.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {

namespace {

// What is wrong with a declaration that isn't compatible with an earlier one of its scope.
an_error_code objection_to_redeclaration(const a_symbol* earlier, const a_type* type) {
  // `int f(int); void f(int);` gets the first message, because `find_linked_symbol` has matched
  // the parameters by then. `int f; void f();` gets the second, as the earlier symbol is no
  // routine.
  const bool is_overload = is_cplusplus() && earlier->kind == sk_routine && is_function_type(type);
  return is_overload ? ec_return_type_cannot_distinguish_functions : ec_not_compatible_with_previous_decl;
}

// int f(char); int f();    in GNU C, whose callers then know nothing of the parameters
bool drops_prototype(const a_type* earlier, const a_type* type) {
  // Asked after the plain comparison of types has failed. An earlier ellipsis rules it out, and so
  // do return types that don't agree.
  return settings.gcc_mode && is_function_type(earlier) && is_function_type(type) &&
         routine_type_info(earlier)->prototyped && !routine_type_info(type)->prototyped &&
         !routine_type_info(earlier)->has_ellipsis &&
         f_types_are_compatible(return_type_of(earlier), return_type_of(type));
}

}  // namespace

// The result is empty for a name in error. Otherwise the two symbols are looked up independently:
// the first in the declaration's scope, the second wherever an earlier declaration with linkage
// stood.
a_redecl_info find_linked_symbol(a_locator& locator, const a_type* routine_type) {
  if (locator.error_name) return {};
  // The lookup in the scope gets a copy, so that whatever it notes in the locator doesn't reach
  // the caller.
  a_locator sought = locator;
  a_symbol* in_scope =
      decl_scope_level == file_scope_depth ? file_scope_id_lookup(sought) : curr_scope_id_lookup(sought);
  if (in_scope && in_scope->kind == sk_undefined) in_scope = nullptr;
  a_redecl_info info{in_scope, find_external_symbol(locator, routine_type)};
  if (is_cplusplus() && routine_type && in_scope && skip_projection(in_scope)->is_function()) {
    // Here the symbol stands for a whole set of overloads, so it moves to `functions` and the one
    // with the same parameters is sought in it. With `f(int)` declared and `f(char)` coming,
    // `functions` is set and `linked_symbol` becomes null, which leaves room for a new overload.
    info.functions = in_scope;
    info.linked_symbol = find_overload(in_scope, [=](a_symbol* member) {
      member = skip_projection(member);
      return member->kind == sk_routine && param_types_are_identical(member->routine->type, routine_type);
    });
    // A using-declaration may have brought the same function of C from a namespace.
    const a_symbol* projected = info.linked_symbol ? skip_projection(info.linked_symbol) : nullptr;
    // Without this, `reconcile_with_earlier_declaration` would see the projection and report a
    // conflict with the using-declaration. With `linked_symbol` cleared, the declaration is joined
    // through the external symbol instead.
    if (projected != info.linked_symbol && info.external_symbol &&
        info.external_symbol->extern_descr->routine == projected->routine)
      info.linked_symbol = nullptr;
  }
  if (!locator.qualified || info.linked_symbol) return info;
  // If this reports the name, the mark in the locator keeps the next call from reporting it again.
  if (settings.guiding_decls_allowed && info.functions && locator.qualified->is_qualified())
    locator.error_name = report_missing_guide(locator, routine_type, info.functions);
  report_undeclared_member(locator, info.functions);
  return info;
}

void report_undeclared_member(a_locator& locator, const a_symbol* functions) {
  if (locator.error_name) return;
  if (!locator.qualified) {  // only of what a template should have made
    pos_diagnostic(ec_not_a_template_name, locator.position, locator.header->text());
    locator.error_name = true;
    return;
  }
  // The locator can carry a qualified name that has no qualifier after all; such a name may be
  // new.
  if (!locator.qualified->is_qualified()) return;
  const a_scope* scope = locator.qualified->scope;
  const std::string_view name = locator.header->text();
  // Functions of that name mean that only the type is wrong, so this is tested before the scope. A
  // null scope is treated like the file scope.
  if (functions)
    pos_diagnostic(functions->kind == sk_overloaded_function ? ec_no_match_for_type_of_overloaded_function
                                                             : ec_not_compatible_with_previous_decl,
                   locator.position, functions);
  else if (!scope || scope->kind == sck_file)
    pos_diagnostic(ec_name_not_found_in_file_scope, locator.position, name);
  else
    pos_diagnostic(ec_not_an_actual_member, locator.position, symbol_of_scope(*scope), name);
  locator.error_name = true;
}

bool in_unnamed_namespace() {
  const a_scope* scope = is_cplusplus() ? innermost_namespace_scope() : nullptr;
  // Walks outwards past the namespaces that have names. In `namespace { namespace a { int x; } }`
  // it passes `a` and stops at the unnamed one, which gives true. In C the scope is null from the
  // start.
  while (scope && scope->kind == sck_namespace && scope->assoc_namespace->source_corresp.name)
    scope = scope->parent;
  return scope && scope->kind == sck_namespace;
}

// False has two meanings, told apart by `error_name`: unmarked, the declaration introduces an
// entity of its own; marked, it was in conflict with an earlier one.
bool reconcile_with_earlier_declaration(a_decl_parse_state& state, const a_redecl_info& info,
                                        const a_type* earlier_type) {
  if (!info.linked_symbol && !info.external_symbol) return false;
  // A type that is already in error matches everything, so that one mistake isn't reported twice.
  if (earlier_type && f_types_are_compatible(earlier_type, state.type, TCF_ERROR_MATCHES_ALL)) return true;
  // A brace means that a definition follows, and that isn't let off with the milder message.
  if (earlier_type && curr_token != tok_lbrace && drops_prototype(earlier_type, state.type)) {
    pos_diagnostic(ec_prototype_lost, state.locator.position,
                   info.linked_symbol ? info.linked_symbol : info.external_symbol);
    return true;
  }
  if (info.linked_symbol && info.linked_symbol->kind == sk_projection) {
    const a_symbol* projected = info.linked_symbol->projected;
    pos_diagnostic(ec_conflicts_with_using_decl, state.locator.position, projected, projected);
  } else if (info.linked_symbol) {
    pos_diagnostic(objection_to_redeclaration(info.linked_symbol, state.type), state.locator.position,
                   info.linked_symbol);
  } else {
    // Old GNU C minds only what the program can see there.
    const bool is_lenient =
        settings.gcc_mode && settings.gnu_version < 30400 && !peek_id_lookup(state.locator.header);
    pos_diagnostic(is_lenient ? es_warning : es_discretionary_error, ec_decl_incompatible_with_previous_use,
                   state.locator.position, info.external_symbol);
    // After the mere warning the locator stays unmarked, and the declaration goes on as a separate
    // entity.
    if (is_lenient) return false;
  }
  state.locator.error_name = true;
  return false;
}

// Null for a name in error, so callers must test the result. The type and the language linkage are
// those of this declaration; in C++ the symbol also belongs to the innermost namespace, even if
// the declaration stands in a function.
an_extern_symbol_descr* create_external_symbol_for_linked_entity(const a_decl_parse_state& state,
                                                                 a_symbol_kind kind) {
  if (state.locator.error_name) return nullptr;
  a_symbol* external = enter_extern_symbol(kind, state.locator);
  an_extern_symbol_descr* descr = external->extern_descr;
  descr->type = state.type;
  descr->has_c_linkage = in_c_linkage_specification;
  if (is_cplusplus()) external->member_of = innermost_namespace_scope();
  return descr;
}

// After `static int f();` a plain `int f() {}` inherits and stays sc_static. An sc_extern that
// meets sc_unspecified gives sc_unspecified, in either order, since one definition is enough. Two
// sc_extern stay sc_extern.
a_storage_class merged_storage_class(a_storage_class earlier, a_storage_class declared, bool inherits,
                                     a_source_position position) {
  if (earlier == sc_static && inherits) return sc_static;
  // A conflict is reported, but a storage class is still worked out from the two.
  if ((earlier == sc_static) != (declared == sc_static)) pos_diagnostic(ec_linkage_conflict, position);
  if (earlier == sc_unspecified || declared == sc_unspecified) return sc_unspecified;
  return earlier == sc_static || declared == sc_static ? sc_static : sc_extern;
}

// In C++ an entity that has no linkage yet takes it from the specification around it. Later, only
// an explicit specification of the other language is an objection: `extern "C" void f(); void
// f();` passes, while `extern "C++" void f();` as the second is reported. `entity.symbol` must be
// set by then, because it is read to choose the message.
void record_name_linkage(a_source_correspondence& entity, a_storage_class storage_class,
                         a_source_position position) {
  entity.is_local_to_function = false;
  if (storage_class == sc_static) {
    entity.name_linkage = nlk_internal;
  } else if (!is_cplusplus()) {
    entity.name_linkage = nlk_external;
  } else if (entity.name_linkage == nlk_none || entity.name_linkage == nlk_internal) {
    entity.name_linkage = in_c_linkage_specification ? nlk_external : nlk_cplusplus;
  } else if (entity.name_linkage == nlk_external ? in_cplusplus_linkage_specification
                                                 : in_c_linkage_specification) {
    const bool is_function = entity.symbol->kind == sk_routine;
    if (is_function && entity.symbol->routine->is_ocl_kernel) return;
    pos_diagnostic(is_function                 ? es_error
                   : settings.strict_ansi_mode ? strict_severity()
                                               : es_warning,
                   ec_incompatible_linkage_specifier, position, entity.symbol);
  }
}

bool check_qualified_declaration(a_decl_parse_state& state, const a_symbol* declared, bool is_definition) {
  if (!is_qualified(state.locator) || state.locator.error_name || state.specifiers.is_friend || !declared)
    return true;
  // A definition is judged by where it stands, a mere redeclaration by the mode: outside of strict
  // mode it passes anywhere.
  if (is_definition ? !state.stands_outside_of_name : !settings.strict_ansi_mode) return true;
  pos_diagnostic(is_definition ? ec_bad_scope_for_definition : ec_bad_scope_for_redeclaration,
                 state.locator.position, declared);
  state.locator.error_name = true;
  return false;
}

// ---- types that other units can't name ----

namespace {

struct a_hidden_type {
  bool is_local = false;
  bool is_unnamed = false;
};

// Follows pointers, references, arrays, return types and parameters, and adds to `found` without
// clearing it. In `S* f(T (&)[3])` it comes to both S and T. Members of a class aren't looked
// into, so a class that points to itself can't make it run on.
void find_hidden_type(const a_type* type, a_hidden_type& found) {
  check_stack();
  type = f_skip_typerefs(type);
  if (is_ptr_or_ref_type(type)) return find_hidden_type(type_pointed_to(type), found);
  if (is_array_type(type)) return find_hidden_type(array_element_type(type), found);
  if (is_class_struct_union_type(type) || type->enum_type) {
    found.is_local |= type->source_corresp.is_local_to_function;
    found.is_unnamed |= !type->source_corresp.name && !type->incomplete;  // else it is in error
  }
  if (type->kind != tk_routine) return;
  find_hidden_type(type->return_type, found);
  for (const a_param_type* parameter : each(routine_type_info(type)->param_type_list))
    find_hidden_type(parameter->type, found);
}

// Microsoft's mode forgives functions in any version but variables only below 1200; that of GNU
// C++ forgives variables and not functions.
an_error_severity severity_of_local_type(bool is_function) {
  const bool is_lenient = is_cfront() ||
                          (settings.microsoft_mode && (is_function || settings.microsoft_version < 1200)) ||
                          (settings.gpp_mode && !is_function);
  return is_lenient ? es_warning : es_error;
}

// Newer rules allow them where no other unit has to define the entity.
struct the_declarations_with_hidden_types {
  std::vector<std::pair<const a_symbol*, a_hidden_type>> declared;
};

// An entity that is never used needs no definition. A variable that is still sc_extern has none,
// since `merged_storage_class` turns a defined one into something else.
bool lacks_definition(const a_symbol* symbol) {
  if (!symbol->referenced || symbol->defined) return false;
  return symbol->kind == sk_routine ? !routine_defined(symbol->routine)
                                    : symbol->variable->storage_class == sc_extern;
}

}  // namespace

// Has to run after the last declaration: an entity noted early may have been defined or first used
// much later, and the symbols are judged by their state now.
void check_for_undefined_entities_with_hidden_types() {
  for (const auto& [symbol, hidden] : run_state<the_declarations_with_hidden_types>().declared) {
    if (!lacks_definition(symbol)) continue;
    if (settings.microsoft_mode)
      pos_diagnostic(
          hidden.is_local ? ec_undefined_decl_using_local_type : ec_undefined_decl_using_no_linkage_type,
          symbol->position, symbol);
    else
      pos_diagnostic(hidden.is_local ? ec_decl_with_local_type_but_not_defined
                                     : ec_decl_with_no_linkage_type_but_not_defined,
                     symbol->position, symbol);
  }
}

void check_constituent_types_have_linkage(const a_source_correspondence& entity, const a_type* type,
                                          a_source_position position) {
  // Patterns of templates and their instances are left out, and so are names that other units
  // can't see and those with C linkage.
  if (!is_cplusplus() || in_template_pattern || innermost_scope().instance ||
      entity.name_linkage == nlk_internal || entity.name_linkage == nlk_external)
    return;
  a_hidden_type hidden;
  find_hidden_type(type, hidden);
  // Under the newer rules nothing is said yet. The symbol is noted and judged by
  // `check_for_undefined_entities_with_hidden_types`.
  if (settings.lambdas_enabled || has_microsoft_of(1400)) {
    if ((hidden.is_local || hidden.is_unnamed) && entity.symbol && entity.symbol->decl_seq_number == 0)
      run_state<the_declarations_with_hidden_types>().declared.emplace_back(entity.symbol, hidden);
    return;
  }
  const bool is_function = is_function_type(type);
  // A type can be both local and unnamed; then only the first is reported.
  if (hidden.is_local)
    pos_diagnostic(severity_of_local_type(is_function),
                   is_function ? ec_local_type_in_function : ec_local_type_in_nonlocal_var, position);
  else if (hidden.is_unnamed)
    pos_diagnostic(
        is_function ? ec_type_with_no_linkage_in_function : ec_type_with_no_linkage_in_var_with_linkage,
        position);
}

// `asm_name` is the entity's own field. It is set once: repeating the same name does nothing, and
// another name is reported while the first stays. The pointer is stored, not the text, so the text
// must live as long as the entity.
void record_asm_name(const a_decl_parse_state& state, const char*& asm_name, bool was_defined) {
  if (!state.asm_name || (asm_name && std::strcmp(asm_name, state.asm_name) == 0)) return;
  if (was_defined) return pos_diagnostic(ec_asm_name_after_definition, state.asm_name_position);
  if (asm_name) return pos_diagnostic(ec_asm_name_conflict, state.asm_name_position);
  asm_name = state.asm_name;
  record_asm_name_for_lookup(state.symbol, asm_name);
}

}  // namespace fe
