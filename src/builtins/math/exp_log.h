// The exponential and the logarithm with digits to spare, from which powers, hyperbolic and gamma functions
// are made.
#pragma once

#include "coefficients.h"

// Beyond this, either way, e^x has overflowed or vanished, whatever it is multiplied with afterwards.
#define EXP_LIMIT (EXPONENT_BIAS + 1)

// value * 2^exponent
typedef struct {
  Pair value;
  int exponent;
} Scaled;

// e^x = 2^n e^r with |r| <= ln 2 / 2. The product with the first part of ln 2 cancels exactly.
INLINE Scaled scaled_exp(Pair x) {
  if (magnitude(x.hi) > EXP_LIMIT) x = as_pair(with_sign(EXP_LIMIT, x.hi));
  const T n = nearest_integer(x.hi * LOG2E.hi);
  const Pair r = exact_sum(fused(-n, LN2.hi, x.hi), mul_add(-n, LN2.lo, x.lo));
  const T tail = mul_add(r.hi * r.hi, exp_tail(r.hi), mul_add(r.hi, r.lo, r.lo));
  const Pair head = ordered_sum(1, r.hi);
  return (Scaled){ordered_sum(head.hi, head.lo + tail), is_nan(n) ? 0 : (int)n};
}

// e^x * 2^exponent, for every x.
INLINE T exp_times_power(Pair x, int exponent) {
  const Scaled power = scaled_exp(x);
  return scaled(power.value.hi, power.exponent + exponent);
}

INLINE T exponential(Pair x) { return exp_times_power(x, 0); }

// For results far from overflow.
INLINE Pair pair_exp(T x) {
  const Scaled power = scaled_exp(as_pair(x));
  return times_exactly(power.value, scaled(1, power.exponent));
}

// A positive ordinary x is 2^exponent (1 + s) / (1 - s), where the quotient is between sqrt(1/2) and sqrt 2.
INLINE Scaled reduce_for_log(T x) {
  const Parts parts = split(x);
  const bool is_low = parts.fraction < 0.70710678f;
  const T m = is_low ? 2 * parts.fraction : parts.fraction;
  return (Scaled){pair_quotient(as_pair(m - 1), ordered_sum(1, m)), parts.exponent - is_low};
}

// ln x with some five more bits than T has.
INLINE Pair pair_log(T x) {
  const Scaled reduced = reduce_for_log(x);
  const Pair s = reduced.value;
  const T square = s.hi * s.hi;
  const T tail = s.hi * square * mul_add(square, log_tail(square), TWO_THIRDS.hi);
  return pair_sum(times(LN2, reduced.exponent), make_pair(2 * s.hi, mul_add(2, s.lo, tail)));
}

// ln x with a dozen more bits, for multiplying with an exponent.
INLINE Pair precise_log(T x) {
  const Scaled reduced = reduce_for_log(x);
  const Pair s = reduced.value;
  const Pair square = pair_product(s, s);
  const Pair factor = ordered_sum(TWO_THIRDS.hi, mul_add(square.hi, log_tail(square.hi), TWO_THIRDS.lo));
  const Pair tail = pair_product(pair_product(s, square), factor);
  return pair_sum(times(LN2, reduced.exponent), pair_sum(times_exactly(s, 2), tail));
}

// ln(hi + lo) = ln hi + lo / hi, as good as the logarithm that is given.
INLINE Pair log_with_rest(Pair log_of_hi, Pair x) { return plus(log_of_hi, x.lo * reciprocal(x.hi)); }
INLINE Pair log_of_pair(Pair x) { return log_with_rest(pair_log(x.hi), x); }

// What every logarithm gives where x isn't positive and finite.
INLINE T log_or_special(T x, T logarithm) {
  if (x == 0) return -INFINITE;
  return x < 0 ? NOT_A_NUMBER : is_finite(x) ? logarithm : x;
}
