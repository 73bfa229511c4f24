// Enters a member's variable at its declaration, and gives it storage at its definition.
#include "frontend/decl/static_members.h"

#include "frontend/decl/linkage.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {

void declare_static_data_member(a_decl_parse_state& state) {
  report_missing_type_specifier(state);
  a_variable* variable = alloc_variable(sc_extern);
  variable->type = state.type;
  state.symbol = enter_symbol(sk_variable, state.locator, depth_scope_stack);
  state.symbol->variable = variable;
  set_source_corresp(variable->source_corresp, state.symbol);
  variable->source_corresp.is_class_member = true;
  variable->source_corresp.name_linkage = nlk_cplusplus;
  set_parent_scope(variable->source_corresp, decl_scope().il_scope);
  add_to_variables_list(variable, il_header.primary_scope);
  attach_decl_attributes(state, variable, iek_variable);
  record_symbol_declaration(rk_declaration, state.symbol, state.locator.position);
  if (curr_token != tok_assign) return;
  // The value may be used without a definition, and each unit has one of its own.
  if (!is_const_qualified_type(state.type) || !is_integral_type(state.type))
    diagnostic(ec_bad_data_member_initialization);
  get_token();
  initializer(variable, false);
  variable->source_corresp.name_linkage = nlk_merged;
  mark_variable_value_set(state.symbol);
}

bool defines_static_data_member(const a_decl_parse_state& state) {
  return is_cplusplus() && state.locator.qualified && !state.locator.error_name &&
         state.locator.qualified->class_type;
}

void define_static_data_member(a_decl_parse_state& state) {
  const bool has_initializer = curr_token == tok_assign || state.has_parenthesized_initializer;
  a_symbol* member = find_in_member_table(decl_scope().il_scope, state.locator.header);
  a_variable* variable = member && member->kind == sk_variable ? member->variable : nullptr;
  if (!variable) {
    report_undeclared_member(state.locator);
  } else if (!f_types_are_compatible(variable->type, state.type)) {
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
