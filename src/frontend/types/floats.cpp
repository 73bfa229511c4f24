// Rounds to the target's floating formats, and reads and writes their values as text.
#include "frontend/types/floats.h"

#include <locale.h>

#include <algorithm>
#include <cfenv>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace fe {
namespace {

// Exponents are those of frexp, as in <float.h>.
struct a_float_format {
  int mantissa_digits;
  int min_exponent;
  int max_exponent;
  int shown_digits;
};

constexpr a_float_format float_formats[fk_none] = {
    {11, -13, 16, 20},
    {24, -125, 128, 10},
    {53, -1021, 1024, 19},
    {64, -16381, 16384, 20},
};
static_assert(LDBL_MANT_DIG == float_formats[fk_long_double].mantissa_digits);

long double read_literal(const char* text, int rounding) {
  static const locale_t c_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  std::fesetround(rounding);
  const long double value = strtold_l(text, nullptr, c_locale);
  std::fesetround(FE_TONEAREST);
  return value;
}

bool has_odd_mantissa(long double value) {
  unsigned char lowest_byte;
  std::memcpy(&lowest_byte, &value, 1);
  return lowest_byte & 1;
}

template <class Real>
Real compute(an_expr_operator_kind op, Real left, Real right) {
  switch (op) {
    case eok_add:
      return left + right;
    case eok_subtract:
      return left - right;
    case eok_multiply:
      return left * right;
    default:
      return left / right;
  }
}

}  // namespace

a_float_result fp_change_kind(long double value, a_float_kind kind) {
  if (!std::isfinite(value) || value == 0) return {value};
  const a_float_format& format = float_formats[kind];
  int exponent;
  std::frexp(value, &exponent);
  const int last_place = std::max(exponent, format.min_exponent) - format.mantissa_digits;
  long double rounded = std::ldexp(std::rint(std::ldexp(value, -last_place)), last_place);
  std::frexp(rounded, &exponent);
  if (exponent > format.max_exponent) rounded = std::copysign(HUGE_VALL, value);
  return {rounded, std::isinf(rounded), rounded == 0, rounded != value};
}

// Of the two long doubles around an inexact literal the odd one is taken. It is never a tie of a narrower
// format, so rounding it gives what rounding the literal itself would.
a_float_result fp_string_to_float(a_float_kind kind, std::string_view text) {
  const std::string literal(text);
  const long double below = read_literal(literal.c_str(), FE_DOWNWARD);
  const long double above = read_literal(literal.c_str(), FE_UPWARD);
  if (below == above) return fp_change_kind(below, kind);
  if (kind != fk_long_double) return fp_change_kind(has_odd_mantissa(below) ? below : above, kind);
  const long double nearest = read_literal(literal.c_str(), FE_TONEAREST);
  return {nearest, std::isinf(nearest), nearest == 0, true};
}

// A long double has more than twice the digits of a float, so for float and half the first rounding does no
// harm.
a_float_result fp_operation(an_expr_operator_kind op, a_float_kind kind, long double left,
                            long double right) {
  const long double wide = compute(op, left, right);
  if (std::isnan(wide)) return {NAN};
  a_float_result result = fp_change_kind(wide, kind);
  if (kind == fk_double) result.value = compute<double>(op, left, right);
  result.overflow = std::isinf(result.value) && std::isfinite(wide);
  result.underflow = result.value == 0 && wide != 0;
  return result;
}

bool fp_same_representation(long double a, long double b) {
  return std::signbit(a) == std::signbit(b) && (a == b || (std::isnan(a) && std::isnan(b)));
}

std::string fp_to_string(a_float_kind kind, long double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-Infinity" : "+Infinity";
  char digits[64];
  char* end = std::to_chars(digits, std::end(digits), value, std::chars_format::general,
                            float_formats[kind].shown_digits)
                  .ptr;
  std::string text(digits, end);
  if (text.find_first_of(".e") == std::string::npos) text += ".0";
  return text;
}

}  // namespace fe
