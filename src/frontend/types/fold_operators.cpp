// Folds the unary and binary operators, so that a constant has the bits that the device would compute.
#include <algorithm>
#include <cmath>

#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/il_text/il_text.h"
#include "frontend/lex/scanner.h"
#include "frontend/types/fold_result.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

bool is_floating_constant(const a_constant& constant) {
  return constant.kind == ck_float || constant.kind == ck_imaginary || constant.kind == ck_complex;
}

bool is_finite(const an_internal_complex_value& value) {
  return std::isfinite(static_cast<long double>(value.real)) &&
         std::isfinite(static_cast<long double>(value.imag));
}

// Measures one lane if the type is a vector, because a shift count is held against the lane and
// not against the whole vector.
int width_of(const a_type* type) { return size_of_type(skip_vector_type(type)) * targ_char_bit; }

// An empty truth becomes a refusal, so callers can pass on what constant_truth_value or a
// comparison gave them without testing it first.
a_fold_result truth(std::optional<bool> value, a_type* type) {
  return value ? a_fold_result::integer(*value, type) : a_fold_result::refused();
}

// `order` is negative, zero or positive.
bool comparison_holds(an_expr_operator_kind op, int order) {
  switch (op) {
    case eok_eq:
      return order == 0;
    case eok_ne:
      return order != 0;
    case eok_gt:
      return order > 0;
    case eok_lt:
      return order < 0;
    case eok_ge:
      return order >= 0;
    default:
      return order <= 0;
  }
}

// Integers.

// Unsigned arithmetic wraps in silence.
a_fold_result arithmetic_result(a_wide_integer exact, a_type* type) {
  // `exact` is the mathematical result in the wide type, and the constant holds it after wrapping.
  // Reading the constant back and comparing is the whole overflow test: for a 32-bit int,
  // 2147483647 + 1 comes back as -2147483648, which differs from 2147483648, so the wrapped value
  // is kept with a warning.
  a_fold_result result = a_fold_result::integer(exact, type);
  if (is_signed_integral_type(type) && value_of_integer_constant(result.value) != exact)
    result.warn(ec_integer_overflow);
  return result;
}

// Gives no overflow message, even where the value had to be wrapped, and sets `non_arithmetic` on
// the constant. The complement of a 32-bit unsigned 0 arrives as -1 and is stored as 4294967295.
a_fold_result bit_pattern_result(a_wide_integer bits, a_type* type) {
  a_fold_result result = a_fold_result::integer(bits, type);
  result.value.non_arithmetic = true;
  return result;
}

// The device takes the count modulo the width, and so does OpenCL, which knows no wrong ones. In a #if, bits
// that are shifted out are gone.
a_fold_result fold_shift(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                         a_type* type) {
  const an_error_code complaint = check_shift_count(right, left.type);
  const bool is_opencl = settings.kiv_opencl_language_version != opencl_none;
  // A negative count is accepted only for OpenCL. The GNU, Microsoft and #if cases forgive a count
  // that is too large and nothing else; outside them either complaint is an error.
  const bool is_lax = is_opencl || ((is_gnu() || settings.microsoft_mode || in_pp_if_expression) &&
                                    complaint != ec_negative_shift_count);
  if (complaint != ec_no_error && !is_lax) return a_fold_result::failed(complaint);
  const int width = width_of(left.type);
  // With a 32-bit left operand, a count of 35 becomes 3, so 1 << 35 gives 8. In a #if the count is
  // cut to the width instead, which moves every bit out: a left shift leaves 0, and a right shift
  // leaves 0 or, for a negative value, -1.
  const int count = in_pp_if_expression && complaint != ec_no_error
                        ? width
                        : static_cast<uint64_t>(right.integer_value) % width;
  const a_wide_integer value = value_of_integer_constant(left);
  // The left shift is done unsigned, since shifting a negative signed value is not defined in
  // every C++ version. The right shift stays signed, so that it copies the sign bit: -8 >> 1 is
  // -4. Wrapping into `type` then drops the excess high bits.
  a_fold_result result = a_fold_result::integer(
      op == eok_shiftl ? static_cast<unsigned __int128>(value) << count : value >> count, type);
  result.warn(complaint);
  return result;
}

// Both operands are widened by their own signedness, so sums, differences and quotients of 64-bit
// values are exact before arithmetic_result checks them. Division shows why this matters:
// -2147483648 / -1 is 2147483648 here, which is reported as an overflow for a 32-bit int.
a_fold_result fold_integers(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                            a_type* type) {
  const a_wide_integer a = value_of_integer_constant(left);
  const a_wide_integer b = value_of_integer_constant(right);
  if (is_comparison_operator(op))
    return truth(comparison_holds(op, cmp_integer_constants(left, right)), type);
  switch (op) {
    case eok_add:
      return arithmetic_result(a + b, type);
    case eok_subtract:
      return arithmetic_result(a - b, type);
    case eok_multiply:
      // The product of two unsigned 64-bit values can need all 128 bits, which a signed type of
      // that width can't hold, so the multiplication is unsigned. Negative operands still give the
      // right low bits.
      return arithmetic_result(static_cast<unsigned __int128>(a) * b, type);
    case eok_divide:
      // The zero test must come before the division, which would otherwise be undefined in the
      // compiler itself.
      return b == 0 ? a_fold_result::failed(ec_divide_by_zero) : arithmetic_result(a / b, type);
    case eok_remainder:
      return b == 0 ? a_fold_result::failed(ec_mod_by_zero) : arithmetic_result(a % b, type);
    case eok_and:
      return bit_pattern_result(a & b, type);
    case eok_or:
      return bit_pattern_result(a | b, type);
    case eok_xor:
      return bit_pattern_result(a ^ b, type);
    case eok_shiftl:
    case eok_shiftr:
      return fold_shift(op, left, right, type);
    default:
      return a_fold_result::refused();
  }
}

// Floating values.

// Rounds every step to one kind.
struct a_float_calculator {
  a_float_kind kind;
  // Sticky over all steps of one calculation, so it has to be read after the last step, and a
  // calculator serves for one operation only.
  bool is_out_of_range = false;

  long double operator()(long double left, an_expr_operator_kind op, long double right) {
    const a_float_result result = fp_operation(op, kind, left, right);
    is_out_of_range |= result.is_out_of_range();
    return result.value;
  }

  // (a + bi) op (c + di)
  an_internal_complex_value complex(long double a, long double b, an_expr_operator_kind op, long double c,
                                    long double d) {
    auto& step = *this;
    // Computes p * q, then joins it with r * s, rounding after each of the three steps. For (1 +
    // 2i) * (3 + 4i) the real part is 3 - 8 = -5 and the imaginary part is 4 + 6 = 10.
    const auto products = [&](long double p, long double q, an_expr_operator_kind join, long double r,
                              long double s) {
      return step(step(p, eok_multiply, q), join, step(r, eok_multiply, s));
    };
    if (op == eok_add || op == eok_subtract) return {step(a, op, c), step(b, op, d)};
    if (op == eok_multiply) return {products(a, c, eok_subtract, b, d), products(a, d, eok_add, b, c)};
    return quotient(a, b, c, d);
  }

  // Scaled by the divisor's larger part, whose square may be out of range.
  an_internal_complex_value quotient(long double a, long double b, long double c, long double d) {
    const long double scale = std::max(std::fabs(c), std::fabs(d));
    // A zero or infinite scale can't normalize the divisor. Dividing both parts by it directly
    // lets fp_operation settle the outcome and note whether it is out of range.
    if (scale == 0 || !std::isfinite(scale))
      return {(*this)(a, eok_divide, scale), (*this)(b, eok_divide, scale)};
    c /= scale;
    d /= scale;
    const long double norm = (c * c + d * d) * scale;
    return {(*this)(a * c + b * d, eok_divide, norm), (*this)(b * c - a * d, eok_divide, norm)};
  }

  // Each operand is real or imaginary, so that a single step is enough.
  an_internal_complex_value on_axes(const a_constant& left, an_expr_operator_kind op,
                                    const a_constant& right) {
    const bool i = left.kind == ck_imaginary, j = right.kind == ck_imaginary;
    const auto on_axis = [](bool is_imaginary, long double value) {
      return is_imaginary ? an_internal_complex_value{0, value} : an_internal_complex_value{value, 0};
    };
    // A real and an imaginary operand don't mix, so each value is just put in its own part and
    // nothing is rounded: 2i - 3 gives {-3, 2}, and 3 - 2i gives {3, -2}.
    if (i != j && (op == eok_add || op == eok_subtract)) {
      const long double value = right.float_value;
      const long double added = op == eok_add ? value : -value;
      return i ? an_internal_complex_value{added, left.float_value}
               : an_internal_complex_value{left.float_value, added};
    }
    const long double value = (*this)(left.float_value, op, right.float_value);
    if (op == eok_add || op == eok_subtract) return on_axis(i, value);
    // The sign follows from i * i = -1 and 1 / i = -i. So 2i * 3i is -6 and 6 / 3i is -2i, while
    // 6i / 3i is 2 and 6i / 3 is 2i. The result is imaginary when exactly one operand is.
    const bool is_negative = j && (op == eok_multiply ? i : !i);
    return on_axis(i != j, is_negative ? -value : value);
  }
};

// The operators for imaginary operands are plain ones on complex values.
std::optional<an_expr_operator_kind> plain_arithmetic_operator(an_expr_operator_kind op) {
  switch (op) {
    case eok_add:
    case eok_fjadd:
    case eok_jfadd:
      return eok_add;
    case eok_subtract:
    case eok_fjsubtract:
    case eok_jfsubtract:
      return eok_subtract;
    case eok_multiply:
    case eok_jmultiply:
      return eok_multiply;
    case eok_divide:
    case eok_jdivide:
      return eok_divide;
    default:
      return std::nullopt;
  }
}

a_fold_result fold_float_comparison(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                                    a_type* type) {
  const auto [a, b] = complex_parts_of(left);
  const auto [c, d] = complex_parts_of(right);
  // A NaN in either pair of parts makes the operands unordered. Then "!=" holds and every other
  // comparison is false, but the result is also marked as non-finite, so conclude leaves it to the
  // device unless a constant is required. Infinities compare normally and are not marked.
  const bool unordered =
      std::isunordered<long double, long double>(a, c) || std::isunordered<long double, long double>(b, d);
  // Real parts decide first, and imaginary parts only if those are equal. For complex operands the
  // order serves just to tell equal from unequal: 1 + 2i against 1 + 3i gives -1, so "!=" holds.
  const int order = a != c ? (a > c ? 1 : -1) : (b > d) - (b < d);
  a_fold_result result = truth(unordered ? op == eok_ne : comparison_holds(op, order), type);
  result.met_non_finite = unordered;
  return result;
}

a_fold_result fold_floats(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                          a_type* type) {
  // Comparisons have to leave first, because their result type isn't a floating one and the test
  // below would refuse them.
  if (is_comparison_operator(op)) return fold_float_comparison(op, left, right, type);
  const std::optional<an_expr_operator_kind> plain = plain_arithmetic_operator(op);
  if (!plain || !is_floating_type(type)) return a_fold_result::refused();
  // Without IEEE handling a zero divisor is an error. With it the division is carried out, and the
  // mark set further down decides between folding and the device.
  if (plain == eok_divide && !settings.IEEE_handling_on_float_operation_exceptions && is_zero_constant(right))
    return a_fold_result::failed(ec_divide_by_zero);

  const an_internal_complex_value x = complex_parts_of(left);
  const an_internal_complex_value y = complex_parts_of(right);
  const bool is_real = left.kind == ck_float && right.kind == ck_float;
  a_float_calculator calculate{f_skip_typerefs(type)->float_kind};
  const bool is_complex = left.kind == ck_complex || right.kind == ck_complex;
  // Without a complex operand the real and imaginary values keep to their axes. Widening them to
  // complex would bring in products with a zero part, which turn an infinity into a NaN.
  const an_internal_complex_value value = is_complex
                                              ? calculate.complex(x.real, x.imag, *plain, y.real, y.imag)
                                              : calculate.on_axes(left, *plain, right);
  a_fold_result result{floating_constant(value.real, value.imag, type)};
  result.met_non_finite = !is_finite(x) || !is_finite(y) || (plain == eok_divide && is_zero_constant(right));
  // Tested after the calculation, which sets the flag. The failure replaces the result together
  // with its non-finite mark, so an overflow of finite operands is reported and not silently left
  // to the device.
  if (calculate.is_out_of_range)
    return a_fold_result::failed(is_real ? ec_bad_float_operation_result : ec_bad_complex_operation_result);
  return result;
}

// Scalars of any type.

a_fold_result fold_logical(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                           a_type* type) {
  // False settles "&&" and true settles "||", whatever the right operand is. If the truth of the
  // left one is unknown, the fold is refused even where the right one would settle it.
  const std::optional<bool> first = constant_truth_value(left);
  return truth(!first || *first == (op == eok_lor) ? first : constant_truth_value(right), type);
}

// An address is an operand, perhaps cast to an integer; or an integer was cast to a pointer.
a_fold_result fold_addresses(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                             a_type* type) {
  if (is_comparison_operator(op)) {
    const std::optional<int> order = compare_pointers(left, right);
    return order ? truth(comparison_holds(op, *order), type) : a_fold_result::refused();
  }
  // Comes before the general subtraction below, which takes its right operand as an offset. Here
  // both sides are locations.
  if (op == eok_pdiff || (op == eok_subtract && right.kind == ck_address))
    return fold_pointer_difference(left, right, type);
  // The bits of an address aren't known at this point, but masking with zero gives zero for any
  // address. Other masks are refused.
  if (op == eok_and && (is_zero_constant(left) || is_zero_constant(right)))
    return bit_pattern_result(0, type);
  if (op == eok_subtract || op == eok_psubtract) return fold_pointer_offset(left, op, right);
  if (op != eok_add && op != eok_padd) return a_fold_result::refused();
  // An addition may name the pointer on either side, as in 3 + p, while fold_pointer_offset wants
  // it first. The type is tested too, since an integer that was cast to a pointer still has the
  // kind ck_integer.
  const bool pointer_is_second = right.kind == ck_address || is_pointer_type(right.type);
  return pointer_is_second ? fold_pointer_offset(right, op, left) : fold_pointer_offset(left, op, right);
}

a_fold_result fold_scalars(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                           a_type* type) {
  // The type is checked along with the kind, so that an integer constant of pointer type goes on
  // to fold_addresses instead of being added up as a plain number.
  const auto is_integer = [](const a_constant& c) {
    return c.kind == ck_integer && is_integral_type(c.type);
  };
  const auto is_integer_or_address = [](const a_constant& c) {
    return c.kind == ck_integer || c.kind == ck_address;
  };
  // The logical operators come first because they need only the truth of each operand, and the
  // operands may be of different kinds, such as an address and an integer.
  if (op == eok_land || op == eok_lor) return fold_logical(op, left, right, type);
  if (is_integer(left) && is_integer(right)) return fold_integers(op, left, right, type);
  if (is_floating_constant(left) && is_floating_constant(right)) return fold_floats(op, left, right, type);
  if (is_integer_or_address(left) && is_integer_or_address(right))
    return fold_addresses(op, left, right, type);
  return a_fold_result::refused();
}

a_fold_result fold_unary_floating(an_expr_operator_kind op, const a_constant& operand, a_type* type) {
  const an_internal_complex_value value = complex_parts_of(operand);
  switch (op) {
    case eok_negate:
      return {floating_constant(-value.real, -value.imag, type)};
    case eok_xconj:
      return {floating_constant(value.real, -value.imag, type)};
    case eok_unary_plus:
    case eok_real_part:
      // The real part needs no case of its own: floating_constant drops the imaginary part if
      // `type` is real. The imaginary part, in contrast, has to be moved into the real place.
      return {floating_constant(value.real, value.imag, type)};
    case eok_imag_part:
      return {floating_constant(value.imag, 0, type)};
    default:
      return a_fold_result::refused();
  }
}

a_fold_result fold_unary_scalar(an_expr_operator_kind op, const a_constant& operand, a_type* type) {
  // Handled before the kinds are told apart, since "!" also applies to addresses and pointers to
  // members.
  if (op == eok_not) {
    const std::optional<bool> value = constant_truth_value(operand);
    return value ? truth(!*value, type) : a_fold_result::refused();
  }
  if (is_floating_constant(operand)) return fold_unary_floating(op, operand, type);
  if (operand.kind != ck_integer) return a_fold_result::refused();
  const a_wide_integer value = value_of_integer_constant(operand);
  switch (op) {
    case eok_unary_plus:
      return {operand};
    case eok_negate:
      // Signed negation can overflow in one case, the smallest value: -(-2147483648) doesn't fit a
      // 32-bit int and gets a warning. Unsigned negation wraps by definition, so -1u becomes
      // 4294967295 without one.
      return int_constant_is_signed(operand) ? arithmetic_result(-value, type)
                                             : bit_pattern_result(-value, type);
    case eok_complement:
      return bit_pattern_result(~value, type);
    default:
      return a_fold_result::refused();
  }
}

// Vectors.

// A scalar operand stands for itself in every lane.
a_constant lane_of(const a_constant& operand, a_targ_size_t index) {
  return operand.kind == ck_aggregate && is_vector_type(operand.type) ? vector_constant_lane(operand, index)
                                                                      : operand;
}

// `fold_lane(index, type)` folds scalars. In a vector, true has all bits set.
template <class FoldLane>
a_fold_result fold_each_lane(an_expr_operator_kind op, a_type* type, FoldLane fold_lane) {
  if (!is_vector_type(type)) return fold_lane(0, type);
  a_type* lane_type = skip_vector_type(type);
  a_fold_result result;
  // Starts from the zero of the vector type, to which the lanes are then appended in index order.
  make_zero_of_proper_type(type, result.value);
  for (a_targ_size_t index = 0; index < f_skip_typerefs(type)->number_of_elements; ++index) {
    a_fold_result lane = fold_lane(index, lane_type);
    // A comparison yields 1 for true, and its negation -1 has all bits set once it is wrapped to
    // the lane type. False stays 0. Scalars returned earlier and keep their 1.
    if (is_operator_returning_bool(op))
      set_integer_constant(lane.value, -lane.value.integer_value, lane_type);
    // One refused lane refuses the whole vector, and several lanes with the same complaint lead to
    // a single message.
    result.merge(lane);
    append_to_aggregate(result.value, alloc_unshared_constant(lane.value));
  }
  return result;
}

// The operator, the operands and the result.
bool concluded(a_fold_result fold, an_expr_operator_kind op,
               std::initializer_list<const a_constant*> operands, a_constant& result,
               const a_fold_context& context) {
  const bool is_folded = fold.conclude(result, context);
  db_trace("folding", [&] {
    std::string text;
    for (const a_constant* operand : operands) text += (text.empty() ? "" : ", ") + form_constant(*operand);
    text += std::string(" ") + db_operator_name(op) + ", result = ";
    return text + (is_folded ? form_constant(result) : "none") +
           (result.kind == ck_error ? " with error\n" : "\n");
  });
  return is_folded;
}

}  // namespace

// A count that isn't a single integer constant, such as a vector, passes here; fold_shift checks
// its lanes one at a time. For a 32-bit type 31 is accepted and 32 is too large.
an_error_code check_shift_count(const a_constant& count, const a_type* shifted_type) {
  if (count.kind != ck_integer) return ec_no_error;
  const a_wide_integer value = value_of_integer_constant(count);
  if (value < 0) return ec_negative_shift_count;
  return value >= width_of(shifted_type) ? ec_shift_count_too_large : ec_no_error;
}

bool unary_operation(an_expr_operator_kind op, const a_constant& operand, a_type* result_type,
                     a_constant& result, const a_fold_context& context) {
  // An operand that is already an error yields the error constant without a further message, and
  // the return value counts it as done.
  if (operand.kind == ck_error || is_error_type(result_type)) {
    set_error_constant(result);
    return true;
  }
  const auto fold_lane = [&](a_targ_size_t index, a_type* type) {
    return fold_unary_scalar(op, lane_of(operand, index), type);
  };
  const a_constant before = operand;  // the result may take its place
  // All lanes are folded into a separate value before conclude writes `result`, so an operand that
  // shares its storage is still intact while it is read. The copy serves the trace, which is
  // printed afterwards.
  return concluded(fold_each_lane(op, result_type, fold_lane), op, {&before}, result, context);
}

bool binary_operation(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                      a_type* result_type, a_constant& result, const a_fold_context& context) {
  if (left.kind == ck_error || right.kind == ck_error || is_error_type(result_type)) {
    set_error_constant(result);
    return true;
  }
  const auto fold_lane = [&](a_targ_size_t index, a_type* type) {
    return fold_scalars(op, lane_of(left, index), lane_of(right, index), type);
  };
  const a_constant before[] = {left, right};  // the result may take their place
  return concluded(fold_each_lane(op, result_type, fold_lane), op, {&before[0], &before[1]}, result, context);
}

}  // namespace fe
