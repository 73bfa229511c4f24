// The translator knows no complex numbers: each becomes a struct with an array of its two parts.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// These leave alone what isn't complex.
void lower_complex_operator(an_expr_node* node);
void lower_c99_complex_constant(a_constant& constant);
void lower_complex_constant_expr(an_expr_node* node);

// For the end of the source: makes the complex types names of their structs.
void lower_c99_nonreal_float_types();

}  // namespace fe
