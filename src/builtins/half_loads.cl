// vload_half and vloada_half: floats from the halves in memory.
#include "chip.h"
#include "widths.h"

PURE float __cvt_f32_f16(uint bits);

#define LOAD(builtin, n, space) JOIN6(__, builtin, n, _, LETTER(space), f16)

#define DEFINE_VECTOR_LOAD(n, space, unused)                                           \
  VECTOR(float, n) LOAD(vload_half, n, space)(size_t offset, const space half* p) {    \
    p += n * offset;                                                                   \
    return (VECTOR(float, n))(LOAD(vload_half, LOW(n), space)(0, p),                   \
                              LOAD(vload_half, HIGH(n), space)(0, p + COUNT(LOW(n)))); \
  }

#define DEFINE_ALIGNED_LOAD(n, space, unused)                                        \
  VECTOR(float, n) LOAD(vloada_half, n, space)(size_t offset, const space half* p) { \
    return LOAD(vload_half, n, space)(0, p + PADDED(n) * offset);                    \
  }

#define DEFINE_LOADS(space, unused_a, unused_b)                         \
  float LOAD(vload_half, , space)(size_t offset, const space half* p) { \
    return __cvt_f32_f16(((const space ushort*)p)[offset]);             \
  }                                                                     \
  EACH_VECTOR(DEFINE_VECTOR_LOAD, space, )                              \
  EACH_WIDTH(DEFINE_ALIGNED_LOAD, space, )

EACH_SPACE(DEFINE_LOADS, , )
