// Arithmetic with imaginary numbers, each of which is kept as the real number that "i" is multiplied by. So
// it needs no complex arithmetic as long as no complex number takes part.
#pragma once

#include <optional>

#include "frontend/il/il_def.h"

namespace fe {

struct an_imaginary_operation {
  an_expr_operator_kind op;
  a_type* type;       // of the result
  a_float_kind kind;  // in which it is carried out

  // What the operand is converted to.
  a_type* operand_type(const a_type* operand) const;
};

// For "+", "-", "*" and "/". Nothing without an imaginary operand, and where both become complex.
std::optional<an_imaginary_operation> determine_imaginary_operation(an_expr_operator_kind op,
                                                                    const a_type* left, const a_type* right);

}  // namespace fe
