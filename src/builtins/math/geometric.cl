// Products, lengths and directions of vectors. Lengths are scaled first, so that squares can't overflow.
#include "real.h"

VECTOR(T, 3) NAME(cross, 3)(VECTOR(T, 3) a, VECTOR(T, 3) b) { return a.yzx * b.zxy - a.zxy * b.yzx; }
VECTOR(T, 4) NAME(cross, 4)(VECTOR(T, 4) a, VECTOR(T, 4) b) {
  return (VECTOR(T, 4))(NAME(cross, 3)(a.xyz, b.xyz), 0);
}

// ---- over all elements, from the first to the last ----

#define ADD_PRODUCTS(n) NAME(add_products, n)
#define LARGEST(n) NAME(largest, n)
#define SIGNS_OF_INFINITIES(n) NAME(signs_of_infinities, n)

INLINE T ADD_PRODUCTS()(T sum, T a, T b) { return mul_add(a, b, sum); }
INLINE T LARGEST()(T x) { return magnitude(x); }
INLINE T SIGNS_OF_INFINITIES()(T x) { return is_infinite(x) ? with_sign(1, x) : 0 * x; }

T NAME(dot, )(T a, T b) { return a * b; }

#define DEFINE_OVER_ELEMENTS(n, unused_a, unused_b)                                                      \
  INLINE T ADD_PRODUCTS(n)(T sum, VECTOR(T, n) a, VECTOR(T, n) b) {                                      \
    return ADD_PRODUCTS(HIGH(n))(ADD_PRODUCTS(LOW(n))(sum, LOWER(n, a), LOWER(n, b)), UPPER(n, a),       \
                                 UPPER(n, b));                                                           \
  }                                                                                                      \
  INLINE T LARGEST(n)(VECTOR(T, n) x) {                                                                  \
    return larger(LARGEST(LOW(n))(LOWER(n, x)), LARGEST(HIGH(n))(UPPER(n, x)));                          \
  }                                                                                                      \
  INLINE VECTOR(T, n) SIGNS_OF_INFINITIES(n)(VECTOR(T, n) x) {                                           \
    return (VECTOR(T, n))(SIGNS_OF_INFINITIES(LOW(n))(LOWER(n, x)),                                      \
                          SIGNS_OF_INFINITIES(HIGH(n))(UPPER(n, x)));                                    \
  }                                                                                                      \
  T NAME(dot, n)(VECTOR(T, n) a, VECTOR(T, n) b) {                                                       \
    return ADD_PRODUCTS(HIGH(n))(NAME(dot, LOW(n))(LOWER(n, a), LOWER(n, b)), UPPER(n, a), UPPER(n, b)); \
  }
EACH_VECTOR(DEFINE_OVER_ELEMENTS, , )

// ---- lengths ----

#define DEFINE_FAST_LENGTHS(n, unused_a, unused_b)                                                 \
  T NAME(fast_length, n)(VECTOR(T, n) x) { return square_root(NAME(dot, n)(x, x)); }               \
  T NAME(fast_distance, n)(VECTOR(T, n) a, VECTOR(T, n) b) { return NAME(fast_length, n)(a - b); } \
  VECTOR(T, n) NAME(fast_normalize, n)(VECTOR(T, n) x) {                                           \
    const T square = NAME(dot, n)(x, x);                                                           \
    return square == 0 ? x : x * inverse_root(square);                                             \
  }
EACH_WIDTH(DEFINE_FAST_LENGTHS, , )

// Of nearly all vectors, the sum of the squares is a float, and what is lost beside it is nothing.
INLINE bool is_safe_square(T square) {
  return square > (IS_DOUBLE ? (T)0x1p-900 : 0x1p-100f) && square < INFINITE;
}

#define SAFE_LIMIT (IS_DOUBLE ? (T)0x1p400 : 0x1p40f)
#define RESCUE (IS_DOUBLE ? 700 : 86)

// The power of two that brings a vector to where its squares are neither infinite nor lost.
INLINE int safe_exponent(T largest) {
  return largest > SAFE_LIMIT ? -RESCUE : largest < 1 / SAFE_LIMIT ? RESCUE : 0;
}

// The power of two that brings a finite length near to 1, so that only what is nothing beside it is lost.
INLINE T unit_scale(T largest) {
  const U highest = (U)(2 * EXPONENT_BIAS - 1) << FRACTION_BITS;
  const U exponent = AS(U, largest) & ~FRACTION_MASK;
  return AS(T, ((U)(2 * EXPONENT_BIAS) << FRACTION_BITS) - (exponent < highest ? exponent : highest));
}

#define DEFINE_LENGTHS(n, unused_a, unused_b)                                            \
  T NAME(length, n)(VECTOR(T, n) x) {                                                    \
    const T plain = NAME(dot, n)(x, x);                                                  \
    if (allows(ANY_ACCURACY) || is_safe_square(plain)) return square_root(plain);        \
    const int exponent = safe_exponent(LARGEST(n)(x));                                   \
    x *= scaled(1, exponent);                                                            \
    return scaled(square_root(NAME(dot, n)(x, x)), -exponent);                           \
  }                                                                                      \
  T NAME(distance, n)(VECTOR(T, n) a, VECTOR(T, n) b) { return NAME(length, n)(a - b); } \
  VECTOR(T, n) NAME(normalize, n)(VECTOR(T, n) x) {                                      \
    if (allows(ANY_ACCURACY)) return NAME(fast_normalize, n)(x);                         \
    const T plain = NAME(dot, n)(x, x);                                                  \
    if (is_safe_square(plain)) return x * inverse_root(plain);                           \
    const T largest = LARGEST(n)(x);                                                     \
    x = is_infinite(largest) ? SIGNS_OF_INFINITIES(n)(x) : x * unit_scale(largest);      \
    const T square = NAME(dot, n)(x, x);                                                 \
    return square == 0 ? x : x * inverse_root(square);                                   \
  }
EACH_WIDTH(DEFINE_LENGTHS, , )
