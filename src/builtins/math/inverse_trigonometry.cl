// Arc sine, cosine and tangent. Each finds its angle as a pair, which is rounded as radians or as half turns.
#include "angles.h"

INLINE T in_half_turns(Pair angle) { return rounded(pair_product(angle, INVERSE_PI)); }

// Above 1/2 it is the arc sine of sqrt((1 - x) / 2), which is half of x's arc cosine. Beyond 1 that is NaN.
INLINE Pair small_arc_sine(T x) {
  const bool is_steep = x > 0.5f;
  const T square = is_steep ? mul_add(-0.5f, x, 0.5f) : x * x;
  const Pair sine = either(is_steep, pair_root(as_pair(square)), as_pair(x));
  return ordered_sum(sine.hi, mul_add(sine.hi * square, asin_tail(square), sine.lo));
}

// Without its sign.
INLINE Pair arc_sine(T x) {
  const Pair small = small_arc_sine(magnitude(x));
  return either(magnitude(x) > 0.5f, pair_difference(HALF_PI, times_exactly(small, 2)), small);
}

INLINE Pair arc_cosine(T x) {
  const bool is_steep = magnitude(x) > 0.5f;
  const Pair start = times_exactly(PI, !is_steep ? 0.5f : x < 0 ? 1 : 0);
  return pair_sum(start, times_exactly(small_arc_sine(magnitude(x)), negated_if(x < 0, is_steep ? 2 : -1)));
}

T NAME(asin, )(T x) { return with_sign(arc_sine(x).hi, x); }
T NAME(asinpi, )(T x) { return with_sign(in_half_turns(arc_sine(x)), x); }
T NAME(acos, )(T x) { return arc_cosine(x).hi; }
T NAME(acospi, )(T x) { return in_half_turns(arc_cosine(x)); }

// The angle of a direction in the upper half plane, from its slope against the nearest axis.
INLINE Pair angle_of_slope(T slope, bool is_steep, bool is_left) {
  const T square = slope * slope;
  const Pair small = ordered_sum(slope, slope * square * atan_tail(square));
  const Pair axis = times_exactly(PI, is_steep ? 0.5f : is_left ? 1 : 0);
  return pair_sum(axis, either(is_steep != is_left, negated(small), small));
}

INLINE Pair arc_tangent(T x) {
  const T a = magnitude(x);
  return angle_of_slope(a > 1 ? reciprocal(smaller(a, 0x1p100f)) : a, a > 1, false);
}

INLINE Pair angle_of_point(T x, T y) {
  const T far = larger(magnitude(x), magnitude(y)), near = smaller(magnitude(x), magnitude(y));
  const Parts run = split(far);
  T slope = quotient(scaled(near, 1 - run.exponent), 2 * run.fraction);
  if (!is_ordinary(far)) slope = is_infinite(near) ? 1 : 0;
  if (is_nan(x) || is_nan(y)) slope = NOT_A_NUMBER;
  return angle_of_slope(slope, magnitude(y) > magnitude(x), has_sign_bit(x));
}

T NAME(atan, )(T x) { return with_sign(arc_tangent(x).hi, x); }
T NAME(atanpi, )(T x) { return with_sign(in_half_turns(arc_tangent(x)), x); }
T NAME(atan2, )(T y, T x) { return with_sign(angle_of_point(x, y).hi, y); }
T NAME(atan2pi, )(T y, T x) { return with_sign(in_half_turns(angle_of_point(x, y)), y); }
