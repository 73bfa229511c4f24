// What the steps of constant folding hand to each other, and the one policy that turns it into messages.
#pragma once

#include "frontend/types/floats.h"
#include "frontend/types/folding.h"
#include "frontend/types/integers.h"

namespace fe {

struct a_fold_result {
  a_constant value;
  bool folded = true;
  bool met_non_finite = false;  // left to the device, unless a constant is required
  an_error_code message = ec_no_error;
  an_error_severity severity = es_none;

  static a_fold_result refused();
  static a_fold_result failed(an_error_code error);

  // Wraps the value into the range of the type.
  static a_fold_result integer(a_wide_integer value, a_type* type);

  // The first message stands.
  void warn(an_error_code warning);

  // Takes over what happened to a part of the value: a lane, a step.
  void merge(const a_fold_result& part);

  // Gives the message, and stores the value unless the work is left to run time.
  bool conclude(a_constant& result, const a_fold_context& context) const;
};

// Real and imaginary values as complex ones.
an_internal_complex_value complex_parts_of(const a_constant& constant);

// A value of any floating type, which takes the parts that it has.
a_constant floating_constant(long double real, long double imag, a_type* type);

// `op` is an addition or subtraction, with a pointer or with an address that was cast to an integer, or
// eok_subscript.
a_fold_result fold_pointer_offset(const a_constant& pointer, an_expr_operator_kind op,
                                  const a_constant& index);
a_fold_result fold_pointer_difference(const a_constant& left, const a_constant& right, a_type* type);

// -1, 0 or 1; empty for pointers into different objects.
std::optional<int> compare_pointers(const a_constant& left, const a_constant& right);

}  // namespace fe
