// vstore_half and vstorea_half: floats or doubles into halves in memory, in each rounding.
#include "chip.h"
#include "widths.h"

// The half's bits come in a float's register.
#define TO_HALF(rounding) JOIN4(__cvt_f16, rounding, _, CODE(T))
PURE float TO_HALF(_rte)(T x), TO_HALF(_rtz)(T x), TO_HALF(_rtp)(T x), TO_HALF(_rtn)(T x);

#define STORE(builtin, n, suffix, space) \
  AND(JOIN6(__, JOIN(builtin, n), suffix, _, LETTER(space), f16), , n, T)

#define DEFINE_VECTOR_STORE(n, suffix, space)                                                \
  void STORE(vstore_half, n, suffix, space)(VECTOR(T, n) x, size_t offset, space half * p) { \
    p += n * offset;                                                                         \
    STORE(vstore_half, LOW(n), suffix, space)(LOWER(n, x), 0, p);                            \
    STORE(vstore_half, HIGH(n), suffix, space)(UPPER(n, x), 0, p + COUNT(LOW(n)));           \
  }

#define DEFINE_ALIGNED_STORE(n, suffix, space)                                                \
  void STORE(vstorea_half, n, suffix, space)(VECTOR(T, n) x, size_t offset, space half * p) { \
    STORE(vstore_half, n, suffix, space)(x, 0, p + PADDED(n) * offset);                       \
  }

#define DEFINE_STORES(space, suffix, rounding)                                   \
  void STORE(vstore_half, , suffix, space)(T x, size_t offset, space half * p) { \
    ((space ushort*)p)[offset] = AS(uint, TO_HALF(rounding)(x));                 \
  }                                                                              \
  EACH_VECTOR(DEFINE_VECTOR_STORE, suffix, space)                                \
  EACH_WIDTH(DEFINE_ALIGNED_STORE, suffix, space)

EACH_WRITABLE_SPACE(DEFINE_STORES, , _rte)
EACH_WRITABLE_SPACE(DEFINE_STORES, _rte, _rte)
EACH_WRITABLE_SPACE(DEFINE_STORES, _rtz, _rtz)
EACH_WRITABLE_SPACE(DEFINE_STORES, _rtp, _rtp)
EACH_WRITABLE_SPACE(DEFINE_STORES, _rtn, _rtn)
