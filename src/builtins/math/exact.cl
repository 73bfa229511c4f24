// The functions that round at most once: roundings, signs, extremes, and a number's parts.
#include "second_results.h"

T NAME(fabs, )(T x) { return magnitude(x); }
T NAME(copysign, )(T x, T sign) { return with_sign(x, sign); }
T NAME(fma, )(T a, T b, T c) { return fused(a, b, c); }
T NAME(mad, )(T a, T b, T c) { return mul_add(a, b, c); }
T NAME(fdim, )(T x, T y) { return x <= y ? 0 : x - y; }

T NAME(fmax, )(T x, T y) { return larger(x, y); }
T NAME(fmin, )(T x, T y) { return smaller(x, y); }

T NAME(maxmag, )(T x, T y) {
  return magnitude(x) > magnitude(y) ? x : magnitude(y) > magnitude(x) ? y : larger(x, y);
}

T NAME(minmag, )(T x, T y) {
  return magnitude(x) < magnitude(y) ? x : magnitude(y) < magnitude(x) ? y : smaller(x, y);
}

// ---- roundings ----

T NAME(ceil, )(T x) { return CHIP(ceil)(x); }
T NAME(floor, )(T x) { return CHIP(floor)(x); }
T NAME(rint, )(T x) { return nearest_integer(x); }
T NAME(trunc, )(T x) { return truncated(x); }

T NAME(round, )(T x) {
  const T whole = truncated(x);
  return whole + with_sign(magnitude(x - whole) >= 0.5f ? 1 : 0, x);
}

T POINTER_NAME(modf, private, )(T x, T* whole) {
  *whole = truncated(x);
  const T rest = !allows(ONLY_FINITE) && is_infinite(x) ? 0 : x - *whole;
  return allows(NO_SIGNED_ZEROS) ? rest : with_sign(rest, x);
}
DEFINE_FORMS_WITH_FLOAT(modf)

// The fraction of a tiny negative number would be rounded to 1.
T POINTER_NAME(fract, private, )(T x, T* whole) {
  *whole = CHIP(floor)(x);
  if ((allows(ONLY_FINITE) && allows(NO_SIGNED_ZEROS)) || is_ordinary(x))
    return smaller(x - *whole, 1 - EPSILON / 2);
  return is_nan(x) ? x : with_sign(0, x);
}
DEFINE_FORMS_WITH_FLOAT(fract)

// ---- exponents and bits ----

T NAME(ldexp, )(T x, int exponent) { return scaled(x, exponent); }

T WITH_INT(frexp, , private)(T x, int* exponent) {
  const Parts parts = split(x);
  *exponent = is_ordinary(x) ? parts.exponent : 0;
  return is_ordinary(x) ? parts.fraction : flushed(x);
}
DEFINE_FORMS_WITH_INT(frexp, 1)

// FP_ILOGB0 and FP_ILOGBNAN are both the lowest int.
int NAME(ilogb, )(T x) {
  return is_ordinary(x) ? split(x).exponent - 1 : is_infinite(x) ? HIGHEST(int) : LOWEST(int);
}

T NAME(logb, )(T x) { return is_ordinary(x) ? split(x).exponent - 1 : x == 0 ? -INFINITE : magnitude(x); }

T NAME_FOR(nan, , U)(U code) { return AS(T, AS(U, NOT_A_NUMBER) | (code & FRACTION_MASK)); }

// Numbers in their order, as integers; both zeros are 0. Comparing floats would flush denormal ones.
INLINE S rank_of(T x) { return has_sign_bit(x) ? SIGN_MASK - AS(U, x) : AS(U, x); }

T NAME(nextafter, )(T x, T y) {
  const S from = rank_of(x), to = rank_of(y);
  if (is_nan(x) || is_nan(y)) return NOT_A_NUMBER;
  if (from == to) return y;
  if (from == 0) return AS(T, (AS(U, y) & SIGN_MASK) | 1);
  return AS(T, AS(S, x) + ((from < to) == (from > 0) ? 1 : -1));
}
