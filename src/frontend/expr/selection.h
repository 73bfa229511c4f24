// Selection of members and of vector components.
#pragma once

#include <string_view>

#include "frontend/expr/operand.h"

namespace fe {

// The components that a valid selector names: an lvalue of an lvalue, a constant of a constant.
an_operand construct_vector_projection(const an_operand& vector, std::string_view selector);

// The lvalue of one element, for the lowering.
an_expr_node* vectorele_lvalue_selection_expr(an_expr_node* vector, unsigned index);

}  // namespace fe
