// Enters a member's variable at its declaration, and gives it storage at its definition.
#include "frontend/decl/static_members.h"

#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/dll_attributes.h"
#include "frontend/decl/initializer_lists.h"
#include "frontend/decl/linkage.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/definitions_on_trial.h"
#include "frontend/templates/member_variables.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {

namespace {

// Whether the class, or one around it, can't be named by a definition of its members.
bool is_in_unnamed_class(const a_type* type) {
  for (const a_scope* scope = type->assoc_scope; scope && scope->kind == sck_class_struct_union;
       scope = scope->parent)
    if (scope->assoc_type->originally_unnamed) return true;
  return false;
}

// A union shares its storage, and what belongs to a function or has no name can't be defined outside.
void check_class_of_static_member(a_decl_parse_state& state) {
  const a_type* type = decl_scope().type;
  const bool is_lenient = is_gnu() || settings.microsoft_mode || is_cfront();
  const bool is_refused = is_union_type(type) || innermost_function_scope;
  if (!is_refused && (is_lenient || !is_in_unnamed_class(type))) return;
  pos_diagnostic(ec_static_data_member_not_allowed, state.locator.position);
  if (is_refused) state.type = error_type();
}

// Each unit has the value, so it must be a constant.
void scan_value_in_class(a_variable* variable) {
  const a_type* type = variable->type;
  const bool has_value_of_its_own =
      is_integral_type(type) || (settings.gpp_mode && is_real_floating_type(type)) ||
      (settings.gpp_mode && settings.gnu_version < 30300 && is_pointer_type(type));
  if (!is_error_type(type) && !is_const_qualified_type(type))
    diagnostic(ec_member_constant_not_const);
  else if (!is_error_type(type) && !has_value_of_its_own)
    diagnostic(ec_invalid_member_constant_type, type);
  get_token();
  variable->init_kind = initk_static;
  variable->initializer.constant = get_initializer(variable->type, true)->constant;
}

}  // namespace

void declare_static_data_member(a_decl_parse_state& state) {
  report_missing_type_specifier(state);
  check_class_of_static_member(state);
  if (is_void_type(state.type)) {
    pos_diagnostic(ec_incomplete_type_not_allowed, state.locator.position);
    state.type = error_type();
  }
  check_not_abstract(state.type, state.locator.position);
  a_variable* variable = alloc_variable(sc_extern);
  variable->type = state.type;
  state.symbol = enter_symbol(sk_variable, state.locator, depth_scope_stack);
  state.symbol->variable = variable;
  set_source_corresp(variable->source_corresp, state.symbol);
  variable->source_corresp.is_class_member = true;
  variable->source_corresp.name_linkage = nlk_cplusplus;
  update_for_default_ELF_visibility(variable->ELF_visibility, decl_scope().type);
  set_parent_scope(variable->source_corresp, decl_scope().il_scope);
  add_to_variables_list(variable, il_header.primary_scope);
  check_dll_attributes(state, variable->source_corresp, false);
  attach_decl_attributes(state, variable, iek_variable);
  record_symbol_declaration(rk_declaration, state.symbol, state.locator.position);
  if (curr_token != tok_assign) return;
  scan_value_in_class(variable);
  variable->source_corresp.name_linkage = nlk_merged;
  mark_variable_value_set(state.symbol);
}

bool defines_static_data_member(const a_decl_parse_state& state) {
  return is_cplusplus() && state.locator.qualified && !state.locator.error_name &&
         state.locator.qualified->class_type;
}

static void report_other_member(a_decl_parse_state& state, a_symbol* member) {
  const a_source_position position = state.locator.position;
  if (member && member->kind == sk_field)
    pos_diagnostic(ec_nonstatic_member_def_not_allowed, position);
  else if (member && skip_projection(member)->is_function())
    pos_diagnostic(ec_not_compatible_with_previous_decl, position, member);
  else if (member)
    pos_diagnostic(ec_already_defined, position, member);
  else if (find_member(decl_scope().il_scope, state.locator.header))
    pos_diagnostic(ec_inherited_member_not_allowed, position);
  else
    return report_undeclared_member(state.locator);
  state.locator.error_name = true;
}

void define_static_data_member(a_decl_parse_state& state) {
  const bool has_initializer = curr_token == tok_assign || state.has_parenthesized_initializer;
  a_symbol* member = find_in_member_table(decl_scope().il_scope, state.locator.header);
  a_variable* variable = member && member->kind == sk_variable ? member->variable : nullptr;
  if (variable && postpone_member_variable(state, member)) return;
  if (state.storage_class != sc_unspecified)
    pos_diagnostic(settings.gpp_mode && state.storage_class == sc_extern ? es_warning : es_error,
                   ec_storage_class_not_allowed, state.specifiers.position);
  if (!variable) {
    report_other_member(state, member);
  } else if (!check_qualified_declaration(state, member, true)) {
    variable = nullptr;
  } else if (innermost_function_scope) {
    pos_diagnostic(ec_bad_scope_for_definition, state.locator.position, member);
    variable = nullptr;
  } else if (!f_types_are_compatible(variable->type, state.type) || !member_with_defined_type(member)) {
    pos_diagnostic(ec_not_compatible_with_previous_decl, state.locator.position, member);
    variable = nullptr;
  } else if (variable->storage_class == sc_unspecified) {
    pos_diagnostic(ec_already_defined, state.locator.position, member);
    variable = nullptr;
  } else if (has_initializer && variable->init_kind != initk_none) {
    pos_diagnostic(ec_already_initialized, state.locator.position, member);
    variable = nullptr;
  }
  if (variable) {
    state.symbol = member;
    variable->type = composite_type(variable->type, state.type);
    variable->storage_class = sc_unspecified;
    remove_from_variables_list(variable, il_header.primary_scope);
    add_to_variables_list(variable, il_header.primary_scope);
    check_dll_attributes(state, variable->source_corresp, true);
    record_symbol_declaration(rk_declaration | rk_definition, member, state.locator.position);
    mark_variable_value_set(member);
  }
  if (has_initializer) {
    if (!state.has_parenthesized_initializer) get_token();
    initializer(variable, state.has_parenthesized_initializer);
  } else if (variable && variable->init_kind == initk_none) {
    initialize_variable_by_default(state, variable);
  }
}

}  // namespace fe
