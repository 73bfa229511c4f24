// Turns the operations that only C++ has into those of C.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// The operands have been lowered. What the node becomes is left to lower_c99_operator.
void lower_cplusplus_operator(an_expr_node* node);

}  // namespace fe
