// The other forms of builtins that give a second result through a pointer, from that for private scalars.
#pragma once

#include "real.h"

#define EACH_SHARED_SPACE(define, a, b) define(global, a, b) define(local, a, b)

// ---- the second result is a T; the linker makes the vector forms ----

#define DEFINE_FOR_SPACE(space, builtin, unused)                 \
  T POINTER_NAME(builtin, space, )(T x, space T * second) {      \
    T value;                                                     \
    const T first = POINTER_NAME(builtin, private, )(x, &value); \
    *second = value;                                             \
    return first;                                                \
  }
#define DEFINE_FORMS_WITH_FLOAT(builtin) EACH_SHARED_SPACE(DEFINE_FOR_SPACE, builtin, )

// ---- the second result is an int ----

#define WITH_INT(builtin, n, space) AND(NAME(builtin, n), LETTER(space), n, int)

// What stands before the pointer, for builtins of one and of two numbers.
#define PARAMETERS_1(n) VECTOR(T, n) x
#define PARAMETERS_2(n) VECTOR(T, n) x, VECTOR(T, n) y
#define ARGUMENTS_1(part, n) part(n, x)
#define ARGUMENTS_2(part, n) part(n, x), part(n, y)
#define WHOLE(n, vector) vector

#define DEFINE_VECTOR_WITH_INT(n, builtin, count)                                                 \
  VECTOR(T, n) WITH_INT(builtin, n, private)(PARAMETERS_##count(n), VECTOR(int, n) * second) {    \
    VECTOR(int, LOW(n)) lower;                                                                    \
    VECTOR(int, HIGH(n)) upper;                                                                   \
    const VECTOR(T, n) first =                                                                    \
        (VECTOR(T, n))(WITH_INT(builtin, LOW(n), private)(ARGUMENTS_##count(LOWER, n), &lower),   \
                       WITH_INT(builtin, HIGH(n), private)(ARGUMENTS_##count(UPPER, n), &upper)); \
    *second = (VECTOR(int, n))(lower, upper);                                                     \
    return first;                                                                                 \
  }

#define DEFINE_SPACE_WITH_INT(n, builtin, count, space)                                            \
  VECTOR(T, n) WITH_INT(builtin, n, space)(PARAMETERS_##count(n), space VECTOR(int, n) * second) { \
    VECTOR(int, n) value;                                                                          \
    const VECTOR(T, n) first = WITH_INT(builtin, n, private)(ARGUMENTS_##count(WHOLE, n), &value); \
    *second = value;                                                                               \
    return first;                                                                                  \
  }
#define DEFINE_SPACES_WITH_INT(n, builtin, count) \
  DEFINE_SPACE_WITH_INT(n, builtin, count, global) DEFINE_SPACE_WITH_INT(n, builtin, count, local)

#define DEFINE_FORMS_WITH_INT(builtin, count) \
  EACH_VECTOR(DEFINE_VECTOR_WITH_INT, builtin, count) EACH_WIDTH(DEFINE_SPACES_WITH_INT, builtin, count)
