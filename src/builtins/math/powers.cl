// Powers and roots.
#include "exp_log.h"

// ---- powers, as e^(y ln |x|) ----

// |x|^y for y other than zero. Zero and infinity have logarithms that the exponential understands.
INLINE T power_of_magnitude(T x, Pair y) {
  const T base = magnitude(x);
  const Pair logarithm = either(is_ordinary(base), precise_log(base), as_pair(log_or_special(base, 0)));
  return exponential(pair_product(logarithm, y));
}

T NAME(pow, )(T x, T y) {
  const T power = negated_if(has_sign_bit(x) && is_odd(y), power_of_magnitude(x, as_pair(y)));
  if (y == 0 || x == 1 || (x == -1 && is_infinite(y))) return 1;
  return x < 0 && is_finite(x) && !is_integer(y) ? NOT_A_NUMBER : power;
}

// 0^0, infinity^0 and 1^infinity are NaN here, which is what the product makes of them.
T NAME(powr, )(T x, T y) { return x < 0 ? NOT_A_NUMBER : power_of_magnitude(x, as_pair(y)); }

T NAME(pown, )(T x, int n) {
  return n == 0 ? 1 : negated_if(has_sign_bit(x) && n % 2, power_of_magnitude(x, pair_of_int(n)));
}

T NAME(rootn, )(T x, int n) {
  if (n == 0 || (x < 0 && n % 2 == 0)) return NOT_A_NUMBER;
  return negated_if(has_sign_bit(x) && n % 2,
                    power_of_magnitude(x, pair_quotient(as_pair(1), pair_of_int(n))));
}

// ---- roots ----

T NAME(sqrt, )(T x) { return square_root(x); }
T NAME(rsqrt, )(T x) { return inverse_root(x); }

// Newton's step doubles the digits.
INLINE T better_cube_root(T x, T root) {
  const Pair square = exact_product(root, root);
  const T excess = fused(square.lo, root, fused(square.hi, root, -x));
  return fused(-excess, reciprocal(3 * square.hi), root);
}

T NAME(cbrt, )(T x) {
  const Parts parts = split(magnitude(x));
  const int third = parts.exponent / 3;
  const T reduced = scaled(parts.fraction, parts.exponent - 3 * third);
  T root = better_cube_root(reduced, __hsail_nexp2_f32(__hsail_nlog2_f32(reduced) * (1.0f / 3)));
  if (IS_DOUBLE) root = better_cube_root(reduced, root);
  return is_ordinary(x) ? with_sign(scaled(root, third), x) : flushed(x);
}

T NAME(hypot, )(T x, T y) {
  if (is_infinite(x) || is_infinite(y)) return INFINITE;
  const int exponent = split(larger(magnitude(x), magnitude(y))).exponent;
  x = scaled(x, -exponent);
  y = scaled(y, -exponent);
  return scaled(square_root(fused(x, x, y * y)), exponent);
}
