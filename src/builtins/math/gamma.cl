// The gamma function and its logarithm. Both come from ln |gamma| as a pair.
#include "exp_log.h"
#include "second_results.h"

T NAME(sinpi, )(T x);
T NAME(log, )(T x);
T NAME(log1p, )(T x);

static Pair log_of(Pair x) { return log_with_rest(precise_log(x.hi), x); }

// Stirling's series, halved so that it overflows only when its result does.
INLINE Pair half_stirling(Pair x) {
  const T inverse = reciprocal(x.hi);
  const Pair main = pair_product(times_exactly(plus(x, -0.5f), 0.5f), plus(log_of(x), -1));
  const Pair rest = plus(plus(LOG_SQRT_2PI, -0.5f), inverse * stirling_tail(inverse * inverse));
  return either(is_finite(main.hi), pair_sum(main, times_exactly(rest, 0.5f)), as_pair(INFINITE));
}

// For a finite x that is neither a pole nor tiny. gamma(x) = gamma(x + 1) / x lifts |x| to where the series
// holds, and gamma(-x) = -pi / (x sin(pi x) gamma(x)) serves the other side.
INLINE Pair log_gamma(T x) {
  Pair lifted = as_pair(magnitude(x));
  Pair divisor = as_pair(1);
  for (; lifted.hi < STIRLING_START; lifted = plus(lifted, 1)) divisor = pair_product(divisor, lifted);
  if (x < 0)
    divisor = pair_quotient(pair_product(divisor, PI), exact_product(-x, magnitude(NAME(sinpi, )(x))));
  const Pair series = times_exactly(half_stirling(lifted), 2);
  if (!is_finite(series.hi)) return as_pair(INFINITE);
  const Pair difference = pair_difference(series, log_of(divisor));
  return either(x < 0, negated(difference), difference);
}

INLINE bool is_pole(T x) { return x <= 0 && is_integer(x); }
// Where gamma is 1 / x.
INLINE bool is_tiny(T x) { return magnitude(x) < EPSILON / 4; }
INLINE bool has_negative_gamma(T x) { return x < 0 && !is_odd(truncated(x)); }

T NAME(tgamma, )(T x) {
  if (is_tiny(x)) return 1 / x;
  if (is_pole(x)) return NOT_A_NUMBER;
  return is_finite(x) ? negated_if(has_negative_gamma(x), exponential(log_gamma(x))) : x;
}

T NAME(lgamma, )(T x) {
  if (is_pole(x) || is_infinite(x)) return INFINITE;
  if (is_nan(x)) return x;
  if (is_tiny(x)) return -NAME(log, )(magnitude(x));
  // Around its zeros, 1 and 2, the series would cancel.
  const T root = x < 1.5f ? 1 : 2, t = x - root;
  if (magnitude(t) > 0.25f) return log_gamma(x).hi;
  return mul_add(t, log_gamma_near_two(t), root == 1 ? -NAME(log1p, )(t) : 0);
}

T WITH_INT(lgamma_r, , private)(T x, int* sign) {
  *sign = is_pole(x) ? 0 : has_negative_gamma(x) ? -1 : 1;
  return NAME(lgamma, )(x);
}
DEFINE_FORMS_WITH_INT(lgamma_r, 1)
