// Where a work-item stands in its group and in the grid, and how it waits for the others.
#include "work_group.h"

// The chip takes only constant dimensions, and only those that exist.
#define IN_DIMENSION(query, dimension, beyond) \
  ((dimension) == 0 ? query(0) : (dimension) == 1 ? query(1) : (dimension) == 2 ? query(2) : (beyond))

uint get_work_dim(void) { return __hsail_get_work_dim(); }

// The code generator adds the offset.
size_t get_global_id(uint dimension) { return IN_DIMENSION(__hsail_get_global_id, dimension, 0); }
size_t get_global_offset(uint dimension) { return IN_DIMENSION(__hsail_get_global_offset, dimension, 0); }
size_t get_global_size(uint dimension) { return IN_DIMENSION(__hsail_get_global_size, dimension, 1); }
size_t get_group_id(uint dimension) { return IN_DIMENSION(__hsail_get_group_id, dimension, 0); }
size_t get_num_groups(uint dimension) { return IN_DIMENSION(__hsail_get_num_groups, dimension, 1); }
size_t get_local_id(uint dimension) { return IN_DIMENSION(__hsail_get_local_id, dimension, 0); }
size_t get_local_size(uint dimension) { return IN_DIMENSION(__hsail_get_local_size, dimension, 1); }
size_t get_enqueued_local_size(uint dimension) {
  return IN_DIMENSION(__hsail_get_enqueued_local_size, dimension, 1);
}

INLINE uint distance_from_offset(uint dimension) {
  return get_global_id(dimension) - get_global_offset(dimension);
}

size_t get_global_linear_id(void) {
  const size_t row = distance_from_offset(2) * get_global_size(1) + distance_from_offset(1);
  return row * get_global_size(0) + distance_from_offset(0);
}

size_t get_local_linear_id(void) { return own_place(); }

ulong __kiv_get_gpu_cycle_count(void) { return get_clock(); }

// ---- a sub-group is the whole work-group ----

uint get_sub_group_size(void) { return group_size(); }
// The last groups may be smaller; this is the same for all.
uint get_max_sub_group_size(void) {
  return __hsail_get_enqueued_local_size(0) * __hsail_get_enqueued_local_size(1) *
         __hsail_get_enqueued_local_size(2);
}
uint get_num_sub_groups(void) { return 1; }
uint get_enqueued_num_sub_groups(void) { return 1; }
uint get_sub_group_id(void) { return 0; }
uint get_sub_group_local_id(void) { return own_place(); }

// ---- barriers and fences ----

// Orders local memory in any case, since many programs name the wrong memory and it costs next to nothing.
void barrier(int flags) {
  if (flags & GLOBAL_MEM_FENCE)
    __hsail_barrier();
  else
    __hsail_barrier_group();
}

// The chip's barriers reach every scope.
void __work_group_barrier_i32(int flags) { barrier(flags); }
void __work_group_barrier_i32_i32(int flags, int scope) { barrier(flags); }
void __sub_group_barrier_i32(int flags) { barrier(flags); }
void __sub_group_barrier_i32_i32(int flags, int scope) { barrier(flags); }

void mem_fence(int flags) {
  if ((flags & GLOBAL_MEM_FENCE) && (flags & LOCAL_MEM_FENCE))
    __hsail_sync();
  else if (flags & GLOBAL_MEM_FENCE)
    __hsail_sync_global();
  else if (flags & LOCAL_MEM_FENCE)
    __hsail_sync_group();
}

void read_mem_fence(int flags) { mem_fence(flags); }
void write_mem_fence(int flags) { mem_fence(flags); }

// Each work-item has done its share of a copy when the call returns; what is left is to see the others'
// shares.
void wait_group_events(int count, struct _event_t** events) { __hsail_barrier(); }
