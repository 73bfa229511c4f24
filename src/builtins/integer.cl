// The integer functions. The linker makes the vector forms of all but `any` and `all`.
#include "chip.h"
#include "widths.h"

// The chip's name of an operation on T.
#if HAS_SIGN(T)
#define CHIP(operation) JOIN4(__hsail_, operation, _s, BITS(T))
#else
#define CHIP(operation) JOIN4(__hsail_, operation, _u, BITS(T))
#endif

U NAME(abs, )(T x) { return x < 0 ? -(U)x : (U)x; }

T NAME(max, )(T a, T b) { return a < b ? b : a; }
T NAME(min, )(T a, T b) { return b < a ? b : a; }
T NAME(clamp, )(T x, T low, T high) { return NAME(min, )(NAME(max, )(x, low), high); }

U NAME(abs_diff, )(T a, T b) {
#if BITS(T) == 64
  return a < b ? (U)b - (U)a : (U)a - (U)b;
#elif HAS_SIGN(T)
  return (U)NAME(max, )(a, b) - (U)NAME(min, )(a, b);
#else
  return __hsail_sad_u32_u32(a, b, 0);
#endif
}

T NAME(hadd, )(T a, T b) { return (a & b) + ((a ^ b) >> 1); }
T NAME(rhadd, )(T a, T b) { return (a | b) - ((a ^ b) >> 1); }

#if BITS(T) < 32 && HAS_SIGN(T)
INLINE T bounded(int x) { return x > HIGHEST(T) ? HIGHEST(T) : x < LOWEST(T) ? LOWEST(T) : x; }

T NAME(add_sat, )(T a, T b) { return bounded(a + b); }
T NAME(sub_sat, )(T a, T b) { return bounded(a - b); }
#else
T NAME(add_sat, )(T a, T b) {
  const T sum = (U)a + (U)b;
  if ((sum < a) == (b < 0)) return sum;
  return b < 0 ? LOWEST(T) : HIGHEST(T);
}

T NAME(sub_sat, )(T a, T b) {
  const T difference = (U)a - (U)b;
  if ((difference > a) == (b < 0)) return difference;
  return b < 0 ? HIGHEST(T) : LOWEST(T);
}
#endif

// ---- products ----

T NAME(mul_hi, )(T a, T b) {
#if BITS(T) < 32
  return (WIDER(T))a * b >> BITS(T);
#else
  return CHIP(mulhi)(a, b);
#endif
}

T NAME(mad_hi, )(T a, T b, T c) { return (U)NAME(mul_hi, )(a, b) + (U)c; }

#if BITS(T) < 64
T NAME(mad_sat, )(T a, T b, T c) {
  const WIDER(T) exact = (WIDER(T))a * (WIDER(T))b + c;
  return exact > HIGHEST(T) ? HIGHEST(T) : exact < LOWEST(T) ? LOWEST(T) : exact;
}

WIDER(T) NAME(upsample, )(T high, U low) { return (UNSIGNED(WIDER(T)))high << BITS(T) | low; }
#else
T NAME(mad_sat, )(T a, T b, T c) {
  const U low = (U)a * (U)b + (U)c;
  const T high = NAME(mul_hi, )(a, b) + (low < (U)c) - (c < 0);
  const bool fits = high == ((T)low < 0 ? -1 : 0);
  return fits ? low : high < 0 ? LOWEST(T) : HIGHEST(T);
}
#endif

#if BITS(T) == 32
T NAME(mul24, )(T a, T b) { return CHIP(mul24)(a, b); }
T NAME(mad24, )(T a, T b, T c) { return CHIP(mad24)(a, b, c); }
#else
T NAME(mul24, )(T a, T b) { return (ulong)a * (ulong)b; }
#endif

// ---- bits ----

// No more than `limit`, which is what 0 has.
INLINE uint leading_zeros(uint x, uint limit) {
  const uint zeros = __hsail_firstbit_u32(x);
  return zeros < limit ? zeros : limit;
}

T NAME(clz, )(T x) {
#if BITS(T) < 64
  return leading_zeros((uint)x << (32 - BITS(T)), BITS(T));
#else
  const uint high = (U)x >> 32;
  return high ? __hsail_firstbit_u32(high) : 32 + leading_zeros(x, 32);
#endif
}

T NAME(popcount, )(T x) {
#if BITS(T) < 64
  return __hsail_popcount_u32_b32((U)x);
#else
  return __hsail_popcount_u32_b32(x) + __hsail_popcount_u32_b32((U)x >> 32);
#endif
}

T NAME(popcnt, )(T x) { return NAME(popcount, )(x); }

T NAME(rotate, )(T x, T count) {
  const uint mask = BITS(T) - 1;
  return (U)x << ((uint)count & mask) | (U)x >> (-(uint)count & mask);
}

#if HAS_SIGN(T)
int NAME(any, )(T x) { return x < 0; }
int NAME(all, )(T x) { return x < 0; }

#define DEFINE_SIGN_TEST(n, builtin, operator)                                              \
  int NAME(builtin, n)(VECTOR(T, n) x) {                                                    \
    return NAME(builtin, LOW(n))(LOWER(n, x)) operator NAME(builtin, HIGH(n))(UPPER(n, x)); \
  }
EACH_VECTOR(DEFINE_SIGN_TEST, any, |)
EACH_VECTOR(DEFINE_SIGN_TEST, all, &)
#endif
