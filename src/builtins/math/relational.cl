// Comparisons and classes. The operators give what these functions shall: 1 for scalars, all ones in vectors.
#include "real.h"

#define DEFINE_TEST(Result, n, builtin, from_x) \
  Result NAME(builtin, n)(VECTOR(T, n) x) { return from_x; }
#define DEFINE_COMPARISON(Result, n, builtin, from_x_y) \
  Result NAME(builtin, n)(VECTOR(T, n) x, VECTOR(T, n) y) { return from_x_y; }

// One instruction tests for any of the chip's classes, a bit each: two of NaNs, then from the negative
// infinity up to the positive one infinities, normal numbers, denormals and zeros of either sign.
#define INFINITIES 0x204
#define NORMALS 0x108
#define FINITES 0x1f8

INLINE S of_class(T x, uint classes) { return -(S)JOIN(__hsail_class_, CODE(T))(x, classes); }
#define DEFINE_OF_CLASS(n, unused_a, unused_b)                            \
  INLINE VECTOR(S, n) JOIN(of_class, n)(VECTOR(T, n) x, uint classes) {   \
    return (VECTOR(S, n))(JOIN(of_class, LOW(n))(LOWER(n, x), classes),   \
                          JOIN(of_class, HIGH(n))(UPPER(n, x), classes)); \
  }
EACH_VECTOR(DEFINE_OF_CLASS, , )

#define DEFINE_RELATIONS(Result, n)                                    \
  DEFINE_COMPARISON(Result, n, isequal, x == y)                        \
  DEFINE_COMPARISON(Result, n, isnotequal, x != y)                     \
  DEFINE_COMPARISON(Result, n, isgreater, x > y)                       \
  DEFINE_COMPARISON(Result, n, isgreaterequal, x >= y)                 \
  DEFINE_COMPARISON(Result, n, isless, x < y)                          \
  DEFINE_COMPARISON(Result, n, islessequal, x <= y)                    \
  DEFINE_COMPARISON(Result, n, islessgreater, (x < y) | (x > y))       \
  DEFINE_COMPARISON(Result, n, isordered, (x == x) & (y == y))         \
  DEFINE_COMPARISON(Result, n, isunordered, (x != x) | (y != y))       \
  DEFINE_TEST(Result, n, isnan, x != x)                                \
  DEFINE_TEST(Result, n, isinf, JOIN(of_class, n)(x, INFINITIES) != 0) \
  DEFINE_TEST(Result, n, isfinite, JOIN(of_class, n)(x, FINITES) != 0) \
  DEFINE_TEST(Result, n, isnormal, JOIN(of_class, n)(x, NORMALS) != 0) \
  DEFINE_TEST(Result, n, signbit, AS(VECTOR(S, n), x) < 0)

#define DEFINE_VECTOR_RELATIONS(n, unused_a, unused_b) DEFINE_RELATIONS(VECTOR(S, n), n)

DEFINE_RELATIONS(int, )
EACH_VECTOR(DEFINE_VECTOR_RELATIONS, , )
