// The translator knows no complex numbers: each becomes a struct with an array of its two parts. An imaginary
// one becomes the real number that "i" is multiplied by.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// These leave alone what is real.
void lower_complex_operator(an_expr_node* node);
void lower_c99_complex_constant(a_constant& constant);
void lower_complex_constant_expr(an_expr_node* node);
an_expr_node* lowered_zero(a_type* type);

// For the end of the source: makes the types names of those that they have become.
void lower_c99_nonreal_float_types();

}  // namespace fe
