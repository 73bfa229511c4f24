// Rewrites the operations that the translator doesn't know. Operands are lowered before their operation.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

void lower_c99_operator(an_expr_node* node);

class an_expr_sequence;

// Computes beforehand what an lvalue is found by (pointers and indices), so that it can be written twice.
void stabilize_lvalue(an_expr_node* lvalue, an_expr_sequence& before);

// For a condition, or an operand of a logical operator.
void normalize_boolean_controlling_expr(an_expr_node* condition);

}  // namespace fe
