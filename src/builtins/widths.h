// Repeats definitions over vector widths and address spaces, and makes wide functions of narrow ones.
#pragma once

#include "types.h"

// Each calls `define` with a width or a space, and hands on two arguments.
#define EACH_VECTOR(define, a, b) \
  define(2, a, b) define(3, a, b) define(4, a, b) define(8, a, b) define(16, a, b)
#define EACH_WIDTH(define, a, b) define(, a, b) EACH_VECTOR(define, a, b)
#define EACH_WRITABLE_SPACE(define, a, b) define(private, a, b) define(global, a, b) define(local, a, b)
#define EACH_SPACE(define, a, b) EACH_WRITABLE_SPACE(define, a, b) define(constant, a, b)

// A row for each width: its elements, those that it takes in memory, the widths of its lower and its upper
// part, and their selectors.
#define WIDTH_(column) column(1, 1, , , , , )
#define WIDTH_2(column) column(2, 2, , , x, y, )
#define WIDTH_3(column) column(3, 4, 2, , xy, z, )
#define WIDTH_4(column) column(4, 4, 2, 2, lo, hi, )
#define WIDTH_8(column) column(8, 8, 4, 4, lo, hi, )
#define WIDTH_16(column) column(16, 16, 8, 8, lo, hi, )
#define WIDTH_FACT(n, column) WIDTH_##n(column)

#define COUNT(n) WIDTH_FACT(n, COLUMN_1)
#define PADDED(n) WIDTH_FACT(n, COLUMN_2)
#define LOW(n) WIDTH_FACT(n, COLUMN_3)
#define HIGH(n) WIDTH_FACT(n, COLUMN_4)
#define LOWER(n, vector) (vector).WIDTH_FACT(n, COLUMN_5)
#define UPPER(n, vector) (vector).WIDTH_FACT(n, COLUMN_6)

// The n-element form of a builtin that works element by element, with one, two or three parameters of the
// given types. The first one names it.
#define BY_PARTS_1(n, builtin, R, A)                                   \
  VECTOR(R, n) NAME_FOR(builtin, n, A)(VECTOR(A, n) a) {               \
    return (VECTOR(R, n))(NAME_FOR(builtin, LOW(n), A)(LOWER(n, a)),   \
                          NAME_FOR(builtin, HIGH(n), A)(UPPER(n, a))); \
  }
#define BY_PARTS_2(n, builtin, A)                                                   \
  VECTOR(A, n) NAME_FOR(builtin, n, A)(VECTOR(A, n) a, VECTOR(A, n) b) {            \
    return (VECTOR(A, n))(NAME_FOR(builtin, LOW(n), A)(LOWER(n, a), LOWER(n, b)),   \
                          NAME_FOR(builtin, HIGH(n), A)(UPPER(n, a), UPPER(n, b))); \
  }
#define BY_PARTS_3(n, builtin, A, B, C)                                                          \
  VECTOR(A, n) NAME_FOR(builtin, n, A)(VECTOR(A, n) a, VECTOR(B, n) b, VECTOR(C, n) c) {         \
    return (VECTOR(A, n))(NAME_FOR(builtin, LOW(n), A)(LOWER(n, a), LOWER(n, b), LOWER(n, c)),   \
                          NAME_FOR(builtin, HIGH(n), A)(UPPER(n, a), UPPER(n, b), UPPER(n, c))); \
  }
