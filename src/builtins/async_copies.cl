// Copies between global and local memory, which the work-items of a group share out among them.
#include "widths.h"
#include "work_group.h"

// One loop serves both directions and strides on either side.
#define COPY(to, to_stride, from, from_stride, count) \
  for (size_t i = own_place(); i < (count); i += group_size()) (to)[i * (to_stride)] = (from)[i * (from_stride)]

#define DEFINE_COPIES(n, unused_a, unused_b) \
  struct _event_t* POINTER_NAME(async_work_group_strided_copy, local, n)( \
      local VECTOR(T, n)* to, const global VECTOR(T, n)* from, size_t count, size_t stride, struct _event_t* event) { \
    COPY(to, 1, from, stride, count); \
    return event; \
  } \
  struct _event_t* POINTER_NAME(async_work_group_strided_copy, global, n)( \
      global VECTOR(T, n)* to, const local VECTOR(T, n)* from, size_t count, size_t stride, struct _event_t* event) { \
    COPY(to, stride, from, 1, count); \
    return event; \
  } \
  DEFINE_DENSE_COPY(n, local, global) \
  DEFINE_DENSE_COPY(n, global, local) \
  /* The chip has no instruction for this hint. */ \
  void POINTER_NAME(prefetch, global, n)(const global VECTOR(T, n)* from, size_t count) {}

#define DEFINE_DENSE_COPY(n, to_space, from_space) \
  struct _event_t* POINTER_NAME(async_work_group_copy, to_space, n)( \
      to_space VECTOR(T, n)* to, const from_space VECTOR(T, n)* from, size_t count, struct _event_t* event) { \
    return POINTER_NAME(async_work_group_strided_copy, to_space, n)(to, from, count, 1, event); \
  }

EACH_WIDTH(DEFINE_COPIES, , )
