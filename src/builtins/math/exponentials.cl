// Exponentials and logarithms. For floats the chip's own of base 2 are good to one ULP and do the work.
#include "exp_log.h"

#if IS_DOUBLE

T NAME(exp, )(T x) { return exponential(as_pair(x)); }
T NAME(exp2, )(T x) { return exponential(times(LN2, x)); }
T NAME(exp10, )(T x) { return exponential(times(LN10, x)); }

T NAME(log, )(T x) { return log_or_special(x, pair_log(x).hi); }
T NAME(log2, )(T x) { return log_or_special(x, rounded(pair_product(pair_log(x), LOG2E))); }
T NAME(log10, )(T x) { return log_or_special(x, rounded(pair_product(pair_log(x), LOG10E))); }

#else

// 2^(hi + lo) is 2^hi (1 + lo ln 2). An infinite power has no second half, or one that spoils it.
INLINE T power_of_two(Pair x) {
  const T power = __hsail_nexp2_f32(x.hi);
  const T corrected = fused(power, x.lo * LN2.hi, power);
  return is_nan(corrected) ? power : corrected;
}

T NAME(exp, )(T x) { return power_of_two(times(LOG2E, x)); }
T NAME(exp2, )(T x) { return __hsail_nexp2_f32(x); }
T NAME(exp10, )(T x) { return power_of_two(times(LOG2_10, x)); }

INLINE T log_in_base(T x, Pair log_of_two) {
  const T binary = __hsail_nlog2_f32(x);
  return is_finite(binary) ? fused(binary, log_of_two.hi, binary * log_of_two.lo) : binary;
}

T NAME(log, )(T x) { return log_in_base(x, LN2); }
T NAME(log2, )(T x) { return __hsail_nlog2_f32(x); }
T NAME(log10, )(T x) { return log_in_base(x, LOG10_2); }

#endif

T NAME(expm1, )(T x) {
  if (magnitude(x) < EPSILON / 2) return x;
  const Scaled power = scaled_exp(as_pair(x));
  // In halves, as 2^exponent itself may overflow where the result doesn't.
  const T half_scale = scaled(1, power.exponent - 1);
  const Pair half_power = times_exactly(power.value, half_scale);
  return is_infinite(half_power.hi) ? INFINITE : 2 * plus(half_power, -0.5f).hi;
}

T NAME(log1p, )(T x) {
  if (magnitude(x) < EPSILON / 2) return x;
  const Pair sum = exact_sum(1, x);
  return log_or_special(sum.hi, log_of_pair(sum).hi);
}
