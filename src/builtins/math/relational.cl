// Comparisons and classes. The operators give what these functions shall: 1 for scalars, all ones in vectors.
#include "real.h"

#define DEFINE_TEST(Result, n, builtin, from_x) \
  Result NAME(builtin, n)(VECTOR(T, n) x) { return from_x; }
#define DEFINE_COMPARISON(Result, n, builtin, from_x_y) \
  Result NAME(builtin, n)(VECTOR(T, n) x, VECTOR(T, n) y) { return from_x_y; }

#define MAGNITUDE_BITS(n, x) (AS(VECTOR(U, n), x) & ~SIGN_MASK)

#define DEFINE_RELATIONS(Result, n)                                                               \
  DEFINE_COMPARISON(Result, n, isequal, x == y)                                                   \
  DEFINE_COMPARISON(Result, n, isnotequal, x != y)                                                \
  DEFINE_COMPARISON(Result, n, isgreater, x > y)                                                  \
  DEFINE_COMPARISON(Result, n, isgreaterequal, x >= y)                                            \
  DEFINE_COMPARISON(Result, n, isless, x < y)                                                     \
  DEFINE_COMPARISON(Result, n, islessequal, x <= y)                                               \
  DEFINE_COMPARISON(Result, n, islessgreater, (x < y) | (x > y))                                  \
  DEFINE_COMPARISON(Result, n, isordered, (x == x) & (y == y))                                    \
  DEFINE_COMPARISON(Result, n, isunordered, (x != x) | (y != y))                                  \
  DEFINE_TEST(Result, n, isnan, x != x)                                                           \
  DEFINE_TEST(Result, n, isinf, MAGNITUDE_BITS(n, x) == AS(U, INFINITE))                          \
  DEFINE_TEST(Result, n, isfinite, MAGNITUDE_BITS(n, x) < AS(U, INFINITE))                        \
  DEFINE_TEST(Result, n, isnormal, NAME(isfinite, n)(x) & (MAGNITUDE_BITS(n, x) > FRACTION_MASK)) \
  DEFINE_TEST(Result, n, signbit, AS(VECTOR(S, n), x) < 0)

#define DEFINE_VECTOR_RELATIONS(n, unused_a, unused_b) DEFINE_RELATIONS(VECTOR(S, n), n)

DEFINE_RELATIONS(int, )
EACH_VECTOR(DEFINE_VECTOR_RELATIONS, , )
