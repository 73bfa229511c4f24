// The error function and its complement.
#include "exp_log.h"

// Where the complement has vanished.
#define ERFC_END (IS_DOUBLE ? 27.3f : 10.1f)

// Of an x without sign. What is left when e^(-x^2) and 1 / (1 + 2x) are taken out is nearly constant.
INLINE T complement(T x) {
  if (x > ERFC_END) return 0;
  const T rest = quotient(scaled_erfc(quotient(x - ERFC_CENTRE, x + ERFC_CENTRE)), mul_add(2, x, 1));
  const Scaled bell = scaled_exp(exact_product(-x, x));
  return scaled(bell.value.hi * rest, bell.exponent);
}

INLINE T near_zero(T x) { return fused(x, erf_tail(x * x), x); }

T NAME(erf, )(T x) { return magnitude(x) < 1 ? near_zero(x) : with_sign(1 - complement(magnitude(x)), x); }

T NAME(erfc, )(T x) {
  if (magnitude(x) < 0.25f) return 1 - near_zero(x);
  const T tail = complement(magnitude(x));
  return x < 0 ? 2 - tail : tail;
}
