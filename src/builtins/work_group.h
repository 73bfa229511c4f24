// What the functions that a whole work-group runs together know of it.
#pragma once

#include "chip.h"

struct _event_t;

enum { LOCAL_MEM_FENCE = 1, GLOBAL_MEM_FENCE = 2 };

INLINE uint group_size(void) {
  return __hsail_get_local_size(0) * __hsail_get_local_size(1) * __hsail_get_local_size(2);
}

INLINE uint place_of(uint x, uint y, uint z) {
  return (z * __hsail_get_local_size(1) + y) * __hsail_get_local_size(0) + x;
}

// The work-item's number in its group.
INLINE uint own_place(void) {
  return place_of(__hsail_get_local_id(0), __hsail_get_local_id(1), __hsail_get_local_id(2));
}
