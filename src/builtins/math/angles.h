// Reduces an angle to quarter turns and a rest of at most an eighth of a turn, either way.
#pragma once

#include "coefficients.h"

typedef struct {
  int quadrant;  // only the two lowest bits count
  Pair rest;
} Angle;

#define HALF_PI times_exactly(PI, 0.5f)

#if IS_DOUBLE
#define LARGE_ANGLE 0x1p30
#define WINDOW_WORDS 6
#define WORD_GROUPS 4
#define PIECE_BITS 32
#else
#define LARGE_ANGLE 0x1p17f
#define WINDOW_WORDS 3
#define WORD_GROUPS 1
#define PIECE_BITS 16
#endif

// Subtracts the multiple of pi/2 in three parts, of which the first cancels exactly.
INLINE Angle reduce_small(T x) {
  const T n = nearest_integer(x * (2 * INVERSE_PI.hi));
  const Pair second = exact_product(-n, HALF_PI.lo);
  const Pair rest = exact_sum(fused(-n, HALF_PI.hi, x), second.hi);
  return (Angle){n, ordered_sum(rest.hi, mul_add(-n, PI_THIRD_PART / 2, rest.lo + second.lo))};
}

// ---- large angles ----
//
// x is an integer times 2^e. Of x * 2/pi only the value modulo 4 matters, so only a window of the bits of
// 2/pi does, which begins with the bit whose weight times 2^e is 2. All loops are unrolled: what remains of
// the table are constants in selects.

#define UNROLLED _Pragma("unroll")
enum { GROUP = 8 };

typedef struct {
  uint word[WINDOW_WORDS];  // the highest first
} Window;

INLINE Window window_at(uint first_bit) {
  const uint table[] = {TWO_OVER_PI_WORDS};
  const uint first_word = first_bit / 32;
  uint words[WINDOW_WORDS + GROUP];
  UNROLLED for (int i = 0; i < WINDOW_WORDS + GROUP; ++i) {
    words[i] = table[i];
    UNROLLED for (int group = 1; group < WORD_GROUPS; ++group) {
      if (first_word / GROUP == group) words[i] = table[group * GROUP + i];
    }
  }
  UNROLLED for (int step = GROUP / 2; step > 0; step /= 2) {
    UNROLLED for (int i = 0; i < WINDOW_WORDS + GROUP / 2; ++i) {
      const uint here = words[i], further = words[i + step];
      words[i] = first_word & step ? further : here;
    }
  }
  Window window;
  UNROLLED for (int i = 0; i < WINDOW_WORDS; ++i) {
    window.word[i] = first_bit % 32 ? __hsail_bitalign_b32(words[i], words[i + 1], -first_bit) : words[i];
  }
  return window;
}

// What overflows are whole turns.
INLINE Window multiply(Window window, U factor) {
  Window product = {{0}};
  UNROLLED for (int shift = 0; shift < BITS(T) / 32; ++shift) {
    const uint digit = factor >> 32 * shift;
    ulong sum = 0;
    UNROLLED for (int i = WINDOW_WORDS - 1; i >= shift; --i) {
      sum = (sum >> 32) + (ulong)digit * window.word[i] + product.word[i - shift];
      product.word[i - shift] = sum;
    }
  }
  return product;
}

// A signed number with the point behind its second bit. Leading pieces that cancel do so exactly.
INLINE Pair value_of(Window fraction) {
  T weight = 4.0f / (1ul << PIECE_BITS);
  Pair sum = as_pair(((int)fraction.word[0] >> (32 - PIECE_BITS)) * weight);
  UNROLLED for (int bit = PIECE_BITS; bit < 32 * WINDOW_WORDS; bit += PIECE_BITS) {
    weight /= 1ul << PIECE_BITS;
    sum = plus(sum, (fraction.word[bit / 32] << bit % 32 >> (32 - PIECE_BITS)) * weight);
  }
  return sum;
}

INLINE Angle reduce_large(T x) {
  const U bits = AS(U, x);
  const int exponent = (int)(bits >> FRACTION_BITS) - EXPONENT_BIAS - FRACTION_BITS;
  Window quarters = multiply(window_at(exponent + 30), (bits & FRACTION_MASK) + FRACTION_MASK + 1);
  const uint quadrant = (quarters.word[0] + (1u << 29)) >> 30;
  quarters.word[0] -= quadrant << 30;
  return (Angle){quadrant, pair_product(value_of(quarters), HALF_PI)};
}

// ---- of angles without a sign; what isn't finite leaves a NaN ----

INLINE Angle reduce_radians(T x) {
  if (x < LARGE_ANGLE) return reduce_small(x);
  return is_finite(x) ? reduce_large(x) : (Angle){0, as_pair(NOT_A_NUMBER)};
}

// x counts half turns.
INLINE Angle reduce_half_turns(T x) {
  const T in_turn = mul_add(-2, truncated(0.5f * x), x);
  const T n = nearest_integer(2 * in_turn);
  return (Angle){is_nan(n) ? 0 : (int)n, times(PI, mul_add(-0.5f, n, in_turn))};
}
