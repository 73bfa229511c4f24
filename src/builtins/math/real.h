// The floating-point type T: its format, and the chip's operations on it under short names.
//
// The chip flushes denormal floats, also in comparisons, and keeps denormal doubles.
#pragma once

#include "../chip.h"
#include "../widths.h"

#define IS_DOUBLE (BITS(T) == 64)

#if IS_DOUBLE
#define FRACTION_BITS 52
#define EXPONENT_BIAS 1023
#define SMALLEST_NORMAL 0x1p-1022
#define EPSILON 0x1p-52
#define ROOT_EPSILON 0x1p-27
#else
#define FRACTION_BITS 23
#define EXPONENT_BIAS 127
#define SMALLEST_NORMAL 0x1p-126f
#define EPSILON 0x1p-23f
#define ROOT_EPSILON 0x1p-12f  // the square of a smaller number is lost beside 1
#endif

#define INFINITE ((T)__builtin_inf())
#define NOT_A_NUMBER ((T)__builtin_nan(""))
#define FRACTION_MASK (((U)1 << FRACTION_BITS) - 1)
#define SIGN_MASK ((U)1 << (BITS(T) - 1))

#define CHIP(operation) JOIN4(__hsail_, operation, _, CODE(T))

// What the program's options allow: the linker makes the mask a constant.
PURE uint __option_mask(void);
enum { NO_SIGNED_ZEROS = 1, ANY_ACCURACY = 2, ONLY_FINITE = 4 };
INLINE bool allows(uint freedom) { return (__option_mask() & freedom) != 0; }

INLINE T magnitude(T x) { return CHIP(abs)(x); }
INLINE T with_sign(T x, T sign) { return CHIP(copysign)(x, sign); }
INLINE T nearest_integer(T x) { return CHIP(round)(x); }
INLINE T truncated(T x) { return CHIP(trunc)(x); }
// Of a number and a NaN, these give the number.
INLINE T larger(T a, T b) { return CHIP(max)(a, b); }
INLINE T smaller(T a, T b) { return CHIP(min)(a, b); }
// a * b + c, rounded once.
INLINE T fused(T a, T b, T c) { return CHIP(fma)(a, b, c); }
// The same, in the fastest way.
INLINE T mul_add(T a, T b, T c) { return CHIP(nfma)(a, b, c); }
// x * 2^exponent
INLINE T scaled(T x, int exponent) { return JOIN(__qrn_fldexp_, CODE(T))(x, exponent); }

// Denormal floats that are handed through would stay what they are.
INLINE T flushed(T x) {
#if IS_DOUBLE
  return x;
#else
  return __hsail_ftz_f32(x);
#endif
}

INLINE bool is_nan(T x) { return x != x; }
INLINE bool is_infinite(T x) { return magnitude(x) == INFINITE; }
INLINE bool is_finite(T x) { return magnitude(x) < INFINITE; }
// Neither zero, nor infinite, nor NaN.
INLINE bool is_ordinary(T x) { return x != 0 && is_finite(x); }
INLINE bool has_sign_bit(T x) { return AS(S, x) < 0; }
INLINE bool is_integer(T x) { return truncated(x) == x; }
INLINE bool is_odd(T x) { return is_integer(x) && !is_integer(0.5f * x); }
INLINE T negated_if(bool condition, T x) { return condition ? -x : x; }

// An ordinary number as fraction * 2^exponent, with a fraction from 1/2 to below 1.
typedef struct {
  T fraction;
  int exponent;
} Parts;

INLINE Parts split(T x) {
  const int lift = IS_DOUBLE && magnitude(x) < SMALLEST_NORMAL ? FRACTION_BITS : 0;
  const U bits = AS(U, IS_DOUBLE ? scaled(x, lift) : x);
  const U half_exponent = (U)(EXPONENT_BIAS - 1) << FRACTION_BITS;
  return (Parts){AS(T, (bits & (SIGN_MASK | FRACTION_MASK)) | half_exponent),
                 (int)((bits & ~SIGN_MASK) >> FRACTION_BITS) - (EXPONENT_BIAS - 1) - lift};
}

// To about one ULP, of an ordinary number. For doubles the chip gives only a first guess.
INLINE T reciprocal(T x) {
  T guess = CHIP(nrcp)(x);
#if IS_DOUBLE
  guess = fused(fused(-x, guess, 1), guess, guess);
  guess = fused(fused(-x, guess, 1), guess, guess);
#endif
  return guess;
}

// Nearly correctly rounded, where nothing overflows.
INLINE T quotient(T a, T b) {
  const T inverse = reciprocal(b);
  const T guess = a * inverse;
  return fused(fused(-b, guess, a), inverse, guess);
}

// To one ULP for floats, correctly rounded for doubles.
INLINE T square_root(T x) {
#if IS_DOUBLE
  return __hsail_sqrt_f64(x);
#else
  return __hsail_nsqrt_f32(x);
#endif
}

INLINE T inverse_root(T x) { return IS_DOUBLE ? 1 / square_root(x) : CHIP(nrsqrt)(x); }
