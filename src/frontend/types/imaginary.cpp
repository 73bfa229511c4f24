/*
 * Chooses how an operation with an imaginary operand is carried out: the operator, the result type
 * and the precision. The caller asks determine_imaginary_operation first and, if it gets an
 * answer, uses operand_type to convert each side. Operands keep to their own axis, so a real one
 * isn't widened to complex.
 */
#include "frontend/types/imaginary.h"

#include <algorithm>

#include "frontend/il/make_types.h"
#include "frontend/types/predicates.h"

namespace fe {

a_type* an_imaginary_operation::operand_type(const a_type* operand) const {
  return is_imaginary_type(operand) ? imaginary_type(kind) : float_type(kind);
}

std::optional<an_imaginary_operation> determine_imaginary_operation(an_expr_operator_kind op,
                                                                    const a_type* left, const a_type* right) {
  const bool i = is_imaginary_type(left), j = is_imaginary_type(right);
  if (!i && !j) return std::nullopt;
  const auto is_real = [](const a_type* type) {
    return is_real_floating_type(type) || is_integral_type(type);
  };
  if (!(i || is_real(left)) || !(j || is_real(right))) return std::nullopt;

  // An integer has no floating kind and counts as the lowest, so the other operand decides.
  const auto kind_or_least = [](const a_type* type) {
    return is_floating_type(type) ? f_skip_typerefs(type)->float_kind : fk_float;
  };
  const a_float_kind kind = std::max(kind_or_least(left), kind_or_least(right));
  a_type *real = float_type(kind), *imaginary = imaginary_type(kind);
  switch (op) {
    case eok_multiply:
      // i * i is real, and the separate operator stands for the change of sign.
      if (i && j) return an_imaginary_operation{eok_jmultiply, real, kind};
      return an_imaginary_operation{eok_multiply, imaginary, kind};
    case eok_divide:
      if (i && j) return an_imaginary_operation{eok_divide, real, kind};
      // Dividing a real by an imaginary number flips the sign, as 1 / i = -i, hence its own
      // operator.
      return an_imaginary_operation{i ? eok_divide : eok_jdivide, imaginary, kind};
    case eok_add:
      if (i && j) return an_imaginary_operation{eok_add, imaginary, kind};
      return an_imaginary_operation{i ? eok_jfadd : eok_fjadd, complex_type(kind), kind};
    case eok_subtract:
      if (i && j) return an_imaginary_operation{eok_subtract, imaginary, kind};
      return an_imaginary_operation{i ? eok_jfsubtract : eok_fjsubtract, complex_type(kind), kind};
    default:
      return std::nullopt;
  }
}

}  // namespace fe
