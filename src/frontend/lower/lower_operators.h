// Rewrites the operations that the translator doesn't know. Operands are lowered before their operation.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

void lower_c99_operator(an_expr_node* node);

// For a condition, or an operand of a logical operator.
void normalize_boolean_controlling_expr(an_expr_node* condition);

}  // namespace fe
