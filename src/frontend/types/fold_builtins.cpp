// Folds calls of GNU builtins whose arguments are constants.
#include <cmath>

#include "frontend/il/constants.h"
#include "frontend/types/floats.h"
#include "frontend/types/folding.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

constexpr int largest_folded_exponent = 255;

int count_bits(a_bit_count operation, const a_constant& argument) {
  const an_integer_value value = argument.integer_value;
  const int width = size_of_type(argument.type) * targ_char_bit;
  switch (operation) {
    case a_bit_count::clz:
      return value ? width - bits_required_to_represent_integer_constant(argument) : width;
    case a_bit_count::ctz:
      return value ? __builtin_ctzll(value) : width;
    case a_bit_count::ffs:
      return __builtin_ffsll(value);
    case a_bit_count::parity:
      return __builtin_parityll(value);
    case a_bit_count::popcount:
      break;
  }
  return __builtin_popcountll(value);
}

bool classify(a_float_test test, long double value, a_float_kind kind) {
  switch (test) {
    case a_float_test::isnan:
      return std::isnan(value);
    case a_float_test::isinf:
      return std::isinf(value);
    case a_float_test::isfinite:
      return std::isfinite(value);
    case a_float_test::isnormal:
      break;
  }
  return fp_is_normalized(value, kind);
}

}  // namespace

bool fold_bit_count_operation_if_possible(a_bit_count operation, const a_constant& argument,
                                          a_type* result_type, a_constant& result) {
  if (argument.kind != ck_integer || value_of_integer_constant(argument) < 0) return false;
  set_integer_constant(result, count_bits(operation, argument), result_type);
  return true;
}

bool fold_fptest_if_possible(a_float_test test, const a_constant& argument, a_type* result_type,
                             a_constant& result) {
  if (argument.kind != ck_float) return false;
  set_integer_constant(
      result, classify(test, argument.float_value, f_skip_typerefs(argument.type)->float_kind), result_type);
  return true;
}

bool fold_pow_if_possible(const a_constant& base, const a_constant& exponent, a_type* result_type,
                          a_constant& result) {
  if (base.kind != ck_float || exponent.kind != ck_float) return false;
  const long double times = exponent.float_value;
  if (!(times >= 0 && times <= largest_folded_exponent) || times != std::trunc(times)) return false;
  long double power = 1;
  long double square = base.float_value;
  for (int rest = times; rest != 0; rest /= 2, square *= square)
    if (rest % 2) power *= square;
  if (fp_change_kind(power, f_skip_typerefs(result_type)->float_kind).underflow) return false;
  set_float_constant(result, power, result_type);
  return true;
}

}  // namespace fe
