// vload and vstore: vectors that lie packed in memory, aligned only as their elements are.
#include "widths.h"

#define LOAD(n, space) POINTER_NAME(JOIN(vload, n), space, )
#define STORE(n, space) POINTER_NAME(JOIN(vstore, n), space, )

#define DECLARE_UNALIGNED(n, unused_a, unused_b) \
  typedef VECTOR(T, n) VECTOR(Unaligned, n) __attribute__((aligned(sizeof(T))));
EACH_WIDTH(DECLARE_UNALIGNED, , )

#define DEFINE_LOAD(n, space)                                    \
  VECTOR(T, n) LOAD(n, space)(size_t offset, const space T* p) { \
    return ((const space VECTOR(Unaligned, n)*)p)[offset];       \
  }
#define DEFINE_STORE(n, space)                                       \
  void STORE(n, space)(VECTOR(T, n) x, size_t offset, space T* p) { \
    ((space VECTOR(Unaligned, n)*)p)[offset] = x;                    \
  }

// A vector of three would be accessed with its padding.
#define DEFINE_LOAD_OF_THREE(space)                              \
  VECTOR(T, 3) LOAD(3, space)(size_t offset, const space T* p) { \
    p += 3 * offset;                                             \
    return (VECTOR(T, 3))(p[0], p[1], p[2]);                     \
  }
#define DEFINE_STORE_OF_THREE(space)                                 \
  void STORE(3, space)(VECTOR(T, 3) x, size_t offset, space T* p) { \
    p += 3 * offset;                                                 \
    p[0] = x.x;                                                      \
    p[1] = x.y;                                                      \
    p[2] = x.z;                                                      \
  }

#define DEFINE_ALL(space, define, define_three) \
  define(, space) define(2, space) define_three(space) define(4, space) define(8, space) define(16, space)

EACH_SPACE(DEFINE_ALL, DEFINE_LOAD, DEFINE_LOAD_OF_THREE)
EACH_WRITABLE_SPACE(DEFINE_ALL, DEFINE_STORE, DEFINE_STORE_OF_THREE)
