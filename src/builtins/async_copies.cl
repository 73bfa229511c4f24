// Copies between global and local memory, which the work-items of a group share out among them.
#include "widths.h"
#include "work_group.h"

typedef struct _event_t* Event;

// The stride is that of the global side.
#define STRIDE_global stride
#define STRIDE_local 1

#define COPY(space, n) POINTER_NAME(async_work_group_copy, space, n)
#define STRIDED_COPY(space, n) POINTER_NAME(async_work_group_strided_copy, space, n)

#define DEFINE_COPIES(n, to_space, from_space)                                                      \
  Event STRIDED_COPY(to_space, n)(to_space VECTOR(T, n)* to, const from_space VECTOR(T, n)* from,   \
                                  size_t count, size_t stride, Event event) {                       \
    for (size_t i = own_place(); i < count; i += group_size())                                      \
      to[i * STRIDE_##to_space] = from[i * STRIDE_##from_space];                                    \
    return event;                                                                                   \
  }                                                                                                 \
  Event COPY(to_space, n)(to_space VECTOR(T, n)* to, const from_space VECTOR(T, n)* from,           \
                          size_t count, Event event) {                                              \
    return STRIDED_COPY(to_space, n)(to, from, count, 1, event);                                    \
  }
EACH_WIDTH(DEFINE_COPIES, local, global)
EACH_WIDTH(DEFINE_COPIES, global, local)

// The chip has no instruction for this hint.
#define DEFINE_PREFETCH(n, unused_a, unused_b) \
  void POINTER_NAME(prefetch, global, n)(const global VECTOR(T, n)* from, size_t count) {}
EACH_WIDTH(DEFINE_PREFETCH, , )
