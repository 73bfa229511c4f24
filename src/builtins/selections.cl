// The functions that choose among bits or elements: bitselect, select, shuffle and shuffle2.
#include "widths.h"

// As with `?:`, a scalar condition holds when it isn't zero, a vector's element when it is negative.
#define DEFINE_SELECT(n, Condition)                                                              \
  VECTOR(T, n)                                                                                   \
  AND(NAME(select, n), , n, Condition)(VECTOR(T, n) a, VECTOR(T, n) b, VECTOR(Condition, n) c) { \
    return AS(VECTOR(S, n), c) ? b : a;                                                          \
  }

#define DEFINE_SELECTIONS(n, unused_a, unused_b)                                            \
  DEFINE_SELECT(n, S)                                                                       \
  DEFINE_SELECT(n, U)                                                                       \
  VECTOR(T, n) NAME(bitselect, n)(VECTOR(T, n) a, VECTOR(T, n) b, VECTOR(T, n) c) {         \
    const VECTOR(U, n) mask = AS(VECTOR(U, n), c);                                          \
    const VECTOR(U, n) bits = (AS(VECTOR(U, n), a) & ~mask) | (AS(VECTOR(U, n), b) & mask); \
    return AS(VECTOR(T, n), bits);                                                          \
  }
EACH_WIDTH(DEFINE_SELECTIONS, , )

// ---- shuffles ----

// Each bit of an index chooses a part: registers can't be indexed, and a constant index leaves nothing
// behind. Three elements count as four.
#define ELEMENT(n) NAME(element, n)
#define ELEMENT_OF_TWO(n) NAME(element_of_two, n)

static T ELEMENT()(T x, uint index) { return x; }

#define DEFINE_ELEMENTS(n, unused_a, unused_b)                             \
  static T ELEMENT(n)(VECTOR(T, n) x, uint index) {                        \
    const T lower = ELEMENT(LOW(n))(LOWER(n, x), index);                   \
    const T upper = ELEMENT(HIGH(n))(UPPER(n, x), index);                  \
    return index & COUNT(LOW(n)) ? upper : lower;                          \
  }                                                                        \
  static T ELEMENT_OF_TWO(n)(VECTOR(T, n) x, VECTOR(T, n) y, uint index) { \
    const T first = ELEMENT(n)(x, index);                                  \
    const T second = ELEMENT(n)(y, index);                                 \
    return index & PADDED(n) ? second : first;                             \
  }
EACH_VECTOR(DEFINE_ELEMENTS, , )

// From n elements to m.
#define SHUFFLE(n, m) AND(NAME(shuffle, n), , m, U)
#define SHUFFLE2(n, m) AND(NAME(shuffle2, n), , m, U)

#define DEFINE_SHUFFLES_TO(m, n, unused)                                                                  \
  VECTOR(T, m) SHUFFLE(n, m)(VECTOR(T, n) x, VECTOR(U, m) mask) {                                         \
    return (VECTOR(T, m))(SHUFFLE(n, LOW(m))(x, LOWER(m, mask)), SHUFFLE(n, HIGH(m))(x, UPPER(m, mask))); \
  }                                                                                                       \
  VECTOR(T, m) SHUFFLE2(n, m)(VECTOR(T, n) x, VECTOR(T, n) y, VECTOR(U, m) mask) {                        \
    return (VECTOR(T, m))(SHUFFLE2(n, LOW(m))(x, y, LOWER(m, mask)),                                      \
                          SHUFFLE2(n, HIGH(m))(x, y, UPPER(m, mask)));                                    \
  }

#define DEFINE_SHUFFLES_FROM(n)                                                                              \
  INLINE T SHUFFLE(n, )(VECTOR(T, n) x, U index) { return ELEMENT(n)(x, index); }                            \
  INLINE T SHUFFLE2(n, )(VECTOR(T, n) x, VECTOR(T, n) y, U index) { return ELEMENT_OF_TWO(n)(x, y, index); } \
  EACH_VECTOR(DEFINE_SHUFFLES_TO, n, )

DEFINE_SHUFFLES_FROM(2)
DEFINE_SHUFFLES_FROM(3)
DEFINE_SHUFFLES_FROM(4)
DEFINE_SHUFFLES_FROM(8)
DEFINE_SHUFFLES_FROM(16)
