// Questions about expressions.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

bool is_cast_operation_node(const an_expr_node* expr);
bool is_operator_returning_bool(an_expr_operator_kind op);
bool is_member_of_object(const an_expr_node* expr);  // `a.b` or `a.*p`

// The routine that the first operand of a call names; null if it is computed.
a_routine* routine_from_function_expr(const an_expr_node* expr);

void set_variable_address_taken(a_variable* variable);
void set_address_taken_for_variable_or_routine_expr(const an_expr_node* lvalue);

// Floating operations count, too, unless FENV_ACCESS is off.
bool node_has_side_effects(const an_expr_node* expr);
bool dynamic_init_has_side_effects(const a_dynamic_init* init);
bool has_statement_expression(const an_expr_node* expr);

// Whether a second evaluation gives the same value, or for an lvalue the same object.
// With `variables_may_change` that must hold although other code runs in between.
bool is_invariant_expr(const an_expr_node* expr, bool variables_may_change, bool lvalue_as_value = false);

}  // namespace fe
