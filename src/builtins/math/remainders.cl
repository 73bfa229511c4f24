// fmod, remainder and remquo: long division, half a significand at a time. Every step is exact.
#include "second_results.h"

enum { DIGIT_BITS = FRACTION_BITS / 2, QUOTIENT_MASK = 0x7f };

// |x| = quotient |y| + rest 2^exponent, where |y| = divisor 2^exponent and 0 <= rest < divisor.
typedef struct {
  uint quotient;  // its lowest bits
  T rest, divisor;
  int exponent;
} Division;

// Of ordinary numbers, x not far below y.
INLINE Division divide(T x, T y) {
  const Parts dividend = split(magnitude(x)), divisor = split(magnitude(y));
  const T inverse = reciprocal(divisor.fraction);
  Division division = {0, dividend.fraction, divisor.fraction, divisor.exponent};
  int bits_left = dividend.exponent - divisor.exponent;
  do {
    const int bits = bits_left < DIGIT_BITS ? bits_left : DIGIT_BITS;
    const T shifted = scaled(division.rest, bits);
    const T digit = nearest_integer(shifted * inverse);
    division.rest = fused(-digit, division.divisor, shifted);
    division.quotient = (division.quotient << bits) + (int)digit;
    bits_left -= bits;
  } while (bits_left > 0);
  if (division.rest < 0) {
    division.rest += division.divisor;
    --division.quotient;
  }
  return division;
}

INLINE T signed_rest(Division division, T x) {
  return negated_if(has_sign_bit(x), scaled(division.rest, division.exponent));
}

INLINE bool has_no_remainder(T x, T y) { return !is_finite(x) || y == 0 || is_nan(y); }

T NAME(fmod, )(T x, T y) {
  if (has_no_remainder(x, y)) return NOT_A_NUMBER;
  return magnitude(x) < magnitude(y) ? x : signed_rest(divide(x, y), x);
}

T WITH_INT(remquo, , private)(T x, T y, int* quotient) {
  *quotient = 0;
  if (has_no_remainder(x, y)) return NOT_A_NUMBER;
  if (2 * magnitude(x) < magnitude(y) || is_infinite(y)) return flushed(x);
  Division division = divide(x, y);
  const T twice = 2 * division.rest;
  if (twice > division.divisor || (twice == division.divisor && division.quotient % 2)) {
    division.rest -= division.divisor;
    ++division.quotient;
  }
  const int low_bits = division.quotient & QUOTIENT_MASK;
  *quotient = has_sign_bit(x) == has_sign_bit(y) ? low_bits : -low_bits;
  return signed_rest(division, x);
}
DEFINE_FORMS_WITH_INT(remquo, 2)

T NAME(remainder, )(T x, T y) {
  int quotient;
  return WITH_INT(remquo, , private)(x, y, &quotient);
}
