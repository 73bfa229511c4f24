// Broadcasts, reductions and scans over a work-group, and over its one sub-group.
//
// Every function begins with free scratch memory and leaves it so: a barrier follows its last read.
#include "work_group.h"

PURE local void* __get_group_scratch(void);
#define SCRATCH_ITEMS 256u

#if IS_FLOAT(T)
#define min_IDENTITY ((T)__builtin_inf())
#define max_IDENTITY (-min_IDENTITY)
#else
#define min_IDENTITY HIGHEST(T)
#define max_IDENTITY LOWEST(T)
#endif
#define add_IDENTITY 0

T NAME(min, )(T a, T b);
T NAME(max, )(T a, T b);
INLINE T NAME(add, )(T a, T b) { return a + b; }

INLINE local T* scratch(void) { return __get_group_scratch(); }

INLINE T last_read(uint place) {
  const T value = scratch()[place];
  __hsail_barrier_group();
  return value;
}

T NAME(sub_group_broadcast, )(T x, uint place) {
  if (own_place() == place) scratch()[0] = x;
  __hsail_barrier_group();
  return last_read(0);
}

#if __SIZE_WIDTH__ == 64
#define ID _u64
#else
#define ID _u32
#endif
#define BROADCAST NAME(work_group_broadcast, )

T JOIN4(BROADCAST, ID, ID, ID)(T value, size_t x, size_t y, size_t z) {
  return NAME(sub_group_broadcast, )(value, place_of(x, y, z));
}
T JOIN3(BROADCAST, ID, ID)(T value, size_t x, size_t y) {
  return JOIN4(BROADCAST, ID, ID, ID)(value, x, y, 0);
}
T JOIN(BROADCAST, ID)(T value, size_t x) { return NAME(sub_group_broadcast, )(value, x); }

// Of the items up to this one, and of those and itself.
typedef struct {
  T before, with;
} a_result;

// The group passes in parts for which there is scratch memory, each with the result of those before it. In a
// part, an item's place has the result up to and with that item, whose reach doubles with each round.
#define DEFINE_SCAN(operation)                                                                      \
  static a_result scan_##operation(T x) {                                                           \
    a_result result = {operation##_IDENTITY, x};                                                    \
    T earlier = operation##_IDENTITY;                                                               \
    for (uint first = 0; first < group_size(); first += SCRATCH_ITEMS) {                            \
      const uint place = own_place() - first, rest = group_size() - first;                          \
      const uint count = rest < SCRATCH_ITEMS ? rest : SCRATCH_ITEMS;                               \
      const bool takes_part = place < count;                                                        \
      if (takes_part) scratch()[place] = x;                                                         \
      __hsail_barrier_group();                                                                      \
      for (uint reach = 1; reach < count; reach *= 2) {                                             \
        if (takes_part && place >= reach) x = NAME(operation, )(scratch()[place - reach], x);       \
        __hsail_barrier_group();                                                                    \
        if (takes_part) scratch()[place] = x;                                                       \
        __hsail_barrier_group();                                                                    \
      }                                                                                             \
      if (takes_part) {                                                                             \
        const T before = scratch()[place ? place - 1 : 0];                                          \
        result.before = place == 0 ? earlier : first ? NAME(operation, )(earlier, before) : before; \
        result.with = first ? NAME(operation, )(earlier, x) : x;                                    \
      }                                                                                             \
      const T all = last_read(count - 1);                                                           \
      earlier = first ? NAME(operation, )(earlier, all) : all;                                      \
    }                                                                                               \
    return result;                                                                                  \
  }

// What doesn't fit into the scratch memory is added to what is there. Then each item takes four places
// together, until one is left.
#define DEFINE_REDUCTION(operation)                                                         \
  static T reduce_##operation(T x) {                                                        \
    const uint place = own_place(), size = group_size();                                    \
    if (place < SCRATCH_ITEMS) scratch()[place] = x;                                        \
    __hsail_barrier_group();                                                                \
    for (uint first = SCRATCH_ITEMS; first < size; first += SCRATCH_ITEMS) {                \
      const uint other = place - first;                                                     \
      if (other < SCRATCH_ITEMS) scratch()[other] = NAME(operation, )(scratch()[other], x); \
      __hsail_barrier_group();                                                              \
    }                                                                                       \
    for (uint count = size < SCRATCH_ITEMS ? size : SCRATCH_ITEMS; count > 1;) {            \
      const uint step = (count + 3) / 4;                                                    \
      if (place < step) {                                                                   \
        x = scratch()[place];                                                               \
        for (uint i = 1; i < 4; ++i) {                                                      \
          const uint next = place + i * step;                                               \
          const T both = NAME(operation, )(x, scratch()[next]);                             \
          if (next < count) x = both;                                                       \
        }                                                                                   \
        scratch()[place] = x;                                                               \
      }                                                                                     \
      __hsail_barrier_group();                                                              \
      count = step;                                                                         \
    }                                                                                       \
    return last_read(0);                                                                    \
  }

#define DEFINE_COLLECTIVES(group, operation)                                             \
  T NAME(group##_reduce_##operation, )(T x) { return reduce_##operation(x); }            \
  T NAME(group##_scan_inclusive_##operation, )(T x) { return scan_##operation(x).with; } \
  T NAME(group##_scan_exclusive_##operation, )(T x) { return scan_##operation(x).before; }

#define DEFINE_OPERATION(operation) \
  DEFINE_SCAN(operation)            \
  DEFINE_REDUCTION(operation)       \
  DEFINE_COLLECTIVES(work_group, operation) DEFINE_COLLECTIVES(sub_group, operation)

DEFINE_OPERATION(add)
DEFINE_OPERATION(min)
DEFINE_OPERATION(max)

#if BITS(T) == 32 && !HAS_SIGN(T)
int work_group_any(int holds) {
  if (own_place() == 0) scratch()[0] = 0;
  __hsail_barrier_group();
  if (holds) scratch()[0] = 1;
  __hsail_barrier_group();
  return last_read(0);
}
int work_group_all(int holds) { return !work_group_any(!holds); }
int sub_group_all(int holds) { return work_group_all(holds); }
int sub_group_any(int holds) { return work_group_any(holds); }
#endif
