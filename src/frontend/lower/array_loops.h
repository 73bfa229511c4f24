// The elements of an array of objects, one after the other.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

an_expr_node* size_constant(a_targ_size_t value);

// Through all dimensions.
an_expr_node* innermost_elements_in(const a_type* array);
an_expr_node* first_element_address(an_expr_node* array);

an_expr_node* element_at(an_expr_node* first, a_variable* index);

// ({ i = 0; while (i != count) { step; i = i + 1; } }), or from the last element to the first. The count has
// no side effects.
an_expr_node* loop_over_elements(a_variable* index, an_expr_node* count, bool backwards, an_expr_node* step);

}  // namespace fe
