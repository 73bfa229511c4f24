// The hyperbolic functions and their inverses. Their formulas cancel, so they are computed in pairs.
#include "exp_log.h"

// From here on, e^-x is lost beside e^x.
#define ONE_SIDED (0.35f * (FRACTION_BITS + 3))

// (e^|x| + sign e^-|x|) / 2
INLINE T half_sum_of_powers(T x, T sign) {
  const Scaled rising = scaled_exp(as_pair(magnitude(x)));
  const Pair falling =
      times_exactly(pair_quotient(as_pair(sign), rising.value), scaled(1, -2 * rising.exponent));
  return scaled(pair_sum(rising.value, falling).hi, rising.exponent - 1);
}

T NAME(sinh, )(T x) { return magnitude(x) < ROOT_EPSILON ? x : with_sign(half_sum_of_powers(x, -1), x); }
T NAME(cosh, )(T x) { return half_sum_of_powers(x, 1); }

T NAME(tanh, )(T x) {
  if (magnitude(x) < ROOT_EPSILON) return x;
  const Pair power = pair_exp(2 * magnitude(x));
  return with_sign(magnitude(x) > ONE_SIDED ? 1 : pair_quotient(plus(power, -1), plus(power, 1)).hi, x);
}

// ln(x + sqrt(x^2 + addend)) for an addend of 1 or -1, which a large x swallows: then it is ln 2x.
INLINE T log_of_root_sum(T x, T addend) {
  const bool is_large = x > 1 / ROOT_EPSILON;
  const Pair sum = plus(pair_root(plus(exact_product(x, x), addend)), x);
  const T logarithm = plus(log_of_pair(either(is_large, as_pair(x), sum)), is_large ? LN2.hi : 0).hi;
  return is_finite(x) ? logarithm : x;
}

T NAME(asinh, )(T x) {
  return magnitude(x) < ROOT_EPSILON ? x : with_sign(log_of_root_sum(magnitude(x), 1), x);
}
T NAME(acosh, )(T x) { return x < 1 ? NOT_A_NUMBER : log_of_root_sum(x, -1); }

T NAME(atanh, )(T x) {
  const T a = magnitude(x);
  if (a < ROOT_EPSILON) return x;
  if (!(a < 1)) return a == 1 ? with_sign(INFINITE, x) : NOT_A_NUMBER;
  return with_sign(0.5f * log_of_pair(pair_quotient(ordered_sum(1, a), ordered_sum(1, -a))).hi, x);
}
