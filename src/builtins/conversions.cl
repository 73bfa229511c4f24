// Conversions from T that saturate, or round otherwise than a cast does. Callers write the rest as casts.
#include "chip.h"
#include "widths.h"

#define CONVERT(D, n, suffix) NAME(JOIN4(convert_, D, n, suffix), n)

#define DEFINE_VECTOR(n, D, suffix)                                  \
  VECTOR(D, n) CONVERT(D, n, suffix)(VECTOR(T, n) x) {               \
    return (VECTOR(D, n))(CONVERT(D, LOW(n), suffix)(LOWER(n, x)),   \
                          CONVERT(D, HIGH(n), suffix)(UPPER(n, x))); \
  }

// A conversion in all widths, from its expression for a scalar x.
#define DEFINE(D, suffix, expression)                \
  D CONVERT(D, , suffix)(T x) { return expression; } \
  EACH_VECTOR(DEFINE_VECTOR, D, suffix)

// ---- to integers ----

#if IS_FLOAT(T)

#define ROUNDED(operation, x) JOIN4(__hsail_, operation, _, CODE(T))(x)

// The chip's own conversions to words saturate, and make 0 of NaN.
#define TO_WORD(code) JOIN3(__cvt_, code, JOIN(_rtz_, CODE(T)))
PURE int TO_WORD(s32)(T x);
PURE uint TO_WORD(u32)(T x);

// The highest of the longer integers may have no float, but the one after it has.
#define DEFINE_SATURATION(D)                                                            \
  INLINE D saturate_##D(T x) {                                                          \
    if (BITS(D) == 32) return HAS_SIGN(D) ? (D)TO_WORD(s32)(x) : (D)TO_WORD(u32)(x);    \
    if (BITS(D) < 32) {                                                                 \
      const int whole = TO_WORD(s32)(x);                                                \
      return whole > HIGHEST(D) ? HIGHEST(D) : whole < LOWEST(D) ? LOWEST(D) : whole;   \
    }                                                                                   \
    const T beyond = (T)2 * (HIGHEST(D) / 2 + 1);                                       \
    return x >= beyond ? HIGHEST(D) : x > (T)LOWEST(D) ? (D)x : x == x ? LOWEST(D) : 0; \
  }

#define DEFINE_ROUNDING(D, suffix, operation) \
  DEFINE(D, suffix, (D)ROUNDED(operation, x)) \
  DEFINE(D, _sat##suffix, saturate_##D(ROUNDED(operation, x)))

#else

// Only the limits that T reaches are compared, as values of T.
#define DEFINE_SATURATION(D)                                                                         \
  INLINE D saturate_##D(T x) {                                                                       \
    if (HAS_SIGN(T) && (!HAS_SIGN(D) || BITS(D) < BITS(T))) x = x < (T)LOWEST(D) ? (T)LOWEST(D) : x; \
    if (BITS(D) - HAS_SIGN(D) < BITS(T) - HAS_SIGN(T)) x = x > (T)HIGHEST(D) ? (T)HIGHEST(D) : x;    \
    return (D)x;                                                                                     \
  }

#define DEFINE_ROUNDING(D, suffix, operation) DEFINE(D, _sat##suffix, saturate_##D(x))

#endif

#define DEFINE_TO_INTEGER(D)       \
  DEFINE_SATURATION(D)             \
  DEFINE(D, _sat, saturate_##D(x)) \
  DEFINE_ROUNDING(D, _rte, round)  \
  DEFINE_ROUNDING(D, _rtp, ceil)   \
  DEFINE_ROUNDING(D, _rtn, floor)

DEFINE_TO_INTEGER(char)
DEFINE_TO_INTEGER(uchar)
DEFINE_TO_INTEGER(short)
DEFINE_TO_INTEGER(ushort)
DEFINE_TO_INTEGER(int)
DEFINE_TO_INTEGER(uint)
DEFINE_TO_INTEGER(long)
DEFINE_TO_INTEGER(ulong)

// ---- to floats that don't hold every T ----

#define DIRECTED(D, suffix) JOIN5(__cvt_, CODE(D), suffix, _, CODE(T))
#define DEFINE_DIRECTED(D, suffix) \
  PURE D DIRECTED(D, suffix)(T x); \
  DEFINE(D, suffix, DIRECTED(D, suffix)(x))
#define DEFINE_TO_FLOAT(D) DEFINE_DIRECTED(D, _rtz) DEFINE_DIRECTED(D, _rtp) DEFINE_DIRECTED(D, _rtn)

#if BITS(T) >= 32 + IS_FLOAT(T)
DEFINE_TO_FLOAT(float)
#endif
#if BITS(T) == 64 && !IS_FLOAT(T)
DEFINE_TO_FLOAT(double)
#endif
