// OpenCL's types, and the facts of each that a family of functions asks for.
//
// A family is written once, for the element type `T`, and compiled for each type that it serves
// (cmake/builtins.cmake). A width is a number of elements; that of a scalar is left empty.
#pragma once
#pragma OPENCL EXTENSION cl_khr_fp64 : enable

#define INLINE static inline __attribute__((always_inline))
#define AS(type, value) __builtin_astype(value, type)

// Pastes its arguments after they have been expanded.
#define JOIN6(a, b, c, d, e, f) PASTE(a, b, c, d, e, f)
#define PASTE(a, b, c, d, e, f) a##b##c##d##e##f
#define JOIN5(a, b, c, d, e) JOIN6(a, b, c, d, e, )
#define JOIN4(a, b, c, d) JOIN6(a, b, c, d, , )
#define JOIN3(a, b, c) JOIN6(a, b, c, , , )
#define JOIN(a, b) JOIN6(a, b, , , , )

typedef unsigned char uchar;
typedef unsigned short ushort;
typedef unsigned int uint;
typedef unsigned long ulong;
typedef __SIZE_TYPE__ size_t;

#define DECLARE_VECTORS(type)                               \
  typedef type type##2 __attribute__((ext_vector_type(2))); \
  typedef type type##3 __attribute__((ext_vector_type(3))); \
  typedef type type##4 __attribute__((ext_vector_type(4))); \
  typedef type type##8 __attribute__((ext_vector_type(8))); \
  typedef type type##16 __attribute__((ext_vector_type(16)))
DECLARE_VECTORS(char);
DECLARE_VECTORS(uchar);
DECLARE_VECTORS(short);
DECLARE_VECTORS(ushort);
DECLARE_VECTORS(int);
DECLARE_VECTORS(uint);
DECLARE_VECTORS(long);
DECLARE_VECTORS(ulong);
DECLARE_VECTORS(float);
DECLARE_VECTORS(double);

// A row for each element type: its code in names, its bits, whether it has a sign, whether it is a float, the
// signed and the unsigned integer of its size, and the integer of twice its size.
#define ROW_char(column) column(i8, 8, 1, 0, char, uchar, short)
#define ROW_uchar(column) column(u8, 8, 0, 0, char, uchar, ushort)
#define ROW_short(column) column(i16, 16, 1, 0, short, ushort, int)
#define ROW_ushort(column) column(u16, 16, 0, 0, short, ushort, uint)
#define ROW_int(column) column(i32, 32, 1, 0, int, uint, long)
#define ROW_uint(column) column(u32, 32, 0, 0, int, uint, ulong)
#define ROW_long(column) column(i64, 64, 1, 0, long, ulong, )
#define ROW_ulong(column) column(u64, 64, 0, 0, long, ulong, )
#define ROW_float(column) column(f32, 32, 1, 1, int, uint, )
#define ROW_double(column) column(f64, 64, 1, 1, long, ulong, )

#define COLUMN_1(a, b, c, d, e, f, g) a
#define COLUMN_2(a, b, c, d, e, f, g) b
#define COLUMN_3(a, b, c, d, e, f, g) c
#define COLUMN_4(a, b, c, d, e, f, g) d
#define COLUMN_5(a, b, c, d, e, f, g) e
#define COLUMN_6(a, b, c, d, e, f, g) f
#define COLUMN_7(a, b, c, d, e, f, g) g
#define FACT(type, column) ROW_##type(column)

#define CODE(type) FACT(type, COLUMN_1)
#define BITS(type) FACT(type, COLUMN_2)
#define HAS_SIGN(type) FACT(type, COLUMN_3)
#define IS_FLOAT(type) FACT(type, COLUMN_4)
#define SIGNED(type) FACT(type, COLUMN_5)
#define UNSIGNED(type) FACT(type, COLUMN_6)
#define WIDER(type) FACT(type, COLUMN_7)

// The limits of an integer type.
#define HIGHEST(type) ((type)(~0ul >> (64 - BITS(type) + HAS_SIGN(type))))
#define LOWEST(type) ((type)~HIGHEST(type))

// The integers of T's size.
#define S SIGNED(T)
#define U UNSIGNED(T)

#define VECTOR(type, n) JOIN(type, n)

// The library's name of a builtin whose generic parameter has n elements of a type, or of T.
#define NAME_FOR(builtin, n, type) JOIN5(__, builtin, _, n, CODE(type))
#define NAME(builtin, n) NAME_FOR(builtin, n, T)
// The same where that parameter points to them.
#define POINTER_NAME(builtin, space, n) JOIN6(__, builtin, _, LETTER(space), n, CODE(T))
// The same for the variant of any name with a second generic parameter.
#define AND(name, letter, n, type) JOIN5(name, _, letter, n, CODE(type))

#define LETTER(space) LETTER_##space
#define LETTER_private p
#define LETTER_global g
#define LETTER_constant c
#define LETTER_local l
