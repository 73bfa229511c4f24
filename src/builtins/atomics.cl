// The atomics of OpenCL 2.0, and of the older ones those that the code generator doesn't know by name.
#include "memory_model.h"
#include "widths.h"

// An operation has three forms: with neither order nor scope, with an order, and with both.
#define PLAIN(operation, space) POINTER_NAME(JOIN(atomic_, operation), space, )
#define ORDERED(operation, space) POINTER_NAME(JOIN3(atomic_, operation, _explicit_no_mem_scope), space, )
#define SCOPED(operation, space) POINTER_NAME(JOIN3(atomic_, operation, _explicit), space, )

#define DEFINE_SHORT_FORMS(Result, operation, space)                  \
  Result ORDERED(operation, space)(volatile space T* p, int order) { \
    return SCOPED(operation, space)(p, order, SCOPE_DEVICE);          \
  }                                                                   \
  Result PLAIN(operation, space)(volatile space T* p) { return ORDERED(operation, space)(p, SEQ_CST); }

#define DEFINE_SHORT_FORMS_WITH_VALUE(Result, operation, space)            \
  Result ORDERED(operation, space)(volatile space T* p, T x, int order) { \
    return SCOPED(operation, space)(p, x, order, SCOPE_DEVICE);            \
  }                                                                        \
  Result PLAIN(operation, space)(volatile space T* p, T x) {              \
    return ORDERED(operation, space)(p, x, SEQ_CST);                       \
  }

// ---- loads and stores ----

#define DEFINE_SHARED_ACCESSES(space)                                          \
  DECLARE_ONE_WAY(T, SCOPED(load, space), _acq, (volatile space T*))           \
  DECLARE_ONE_WAY(T, SCOPED(store, space), _rel, (volatile space T*, T))       \
  T SCOPED(load, space)(volatile space T* p, int order, int scope) {          \
    return ONE_WAY(order, scope, SCOPED(load, space), _acq, (p));              \
  }                                                                            \
  void SCOPED(store, space)(volatile space T* p, T x, int order, int scope) { \
    ONE_WAY(order, scope, SCOPED(store, space), _rel, (p, x));                 \
  }
DEFINE_SHARED_ACCESSES(global)
DEFINE_SHARED_ACCESSES(local)

// No other work-item sees private memory.
T SCOPED(load, private)(volatile T* p, int order, int scope) { return *p; }
void SCOPED(store, private)(volatile T* p, T x, int order, int scope) { *p = x; }

#define DEFINE_ACCESSES(space, unused_a, unused_b)  \
  DEFINE_SHORT_FORMS(T, load, space)                \
  DEFINE_SHORT_FORMS_WITH_VALUE(void, store, space) \
  void PLAIN(init, space)(volatile space T* p, T x) { *p = x; }
EACH_WRITABLE_SPACE(DEFINE_ACCESSES, , )

// ---- operations that change a value and give the old one ----

#define DEFINE_SHARED_UPDATE(operation, space)                                  \
  DECLARE_BOTH_WAYS(T, SCOPED(operation, space), (volatile space T*, T))        \
  T SCOPED(operation, space)(volatile space T* p, T x, int order, int scope) { \
    return BOTH_WAYS(order, scope, SCOPED(operation, space), (p, x));           \
  }                                                                             \
  DEFINE_SHORT_FORMS_WITH_VALUE(T, operation, space)

#define DEFINE_UPDATE(operation, from_old_and_x)                            \
  DEFINE_SHARED_UPDATE(operation, global)                                   \
  DEFINE_SHARED_UPDATE(operation, local)                                    \
  T SCOPED(operation, private)(volatile T * p, T x, int order, int scope) { \
    const T old = *p;                                                       \
    *p = from_old_and_x;                                                    \
    return old;                                                             \
  }                                                                         \
  DEFINE_SHORT_FORMS_WITH_VALUE(T, operation, private)

DEFINE_UPDATE(exchange, x)

#if !IS_FLOAT(T)

DEFINE_UPDATE(fetch_add, (U)old + (U)x)
DEFINE_UPDATE(fetch_sub, (U)old - (U)x)
DEFINE_UPDATE(fetch_min, x < old ? x : old)
DEFINE_UPDATE(fetch_max, x > old ? x : old)
DEFINE_UPDATE(fetch_and, old & x)
DEFINE_UPDATE(fetch_or, old | x)
DEFINE_UPDATE(fetch_xor, old ^ x)

// ---- compare and exchange ----

#define DEFINE_SHARED_SWAP(space)                                                            \
  DECLARE_BOTH_WAYS(T, PLAIN(compare_exchange_strong, space), (volatile space T*, T, T))     \
  INLINE T swap_##space(volatile space T* p, T expected, T x, int order, int scope) {        \
    return BOTH_WAYS(order, scope, PLAIN(compare_exchange_strong, space), (p, expected, x)); \
  }
DEFINE_SHARED_SWAP(global)
DEFINE_SHARED_SWAP(local)

INLINE T swap_private(volatile T* p, T expected, T x, int order, int scope) {
  const T old = *p;
  if (old == expected) *p = x;
  return old;
}

// The order of a failure is never the stronger one. A program's `bool` is as wide as an int.
#define DEFINE_COMPARE_EXCHANGE(space, operation, unused)                                              \
  int SCOPED(operation, space)(volatile space T* p, T * expected, T x, int success, int failure,    \
                                 int scope) {                                                          \
    const T old = swap_##space(p, *expected, x, success, scope);                                       \
    if (old == *expected) return true;                                                                 \
    *expected = old;                                                                                   \
    return false;                                                                                      \
  }                                                                                                    \
  int ORDERED(operation, space)(volatile space T* p, T * expected, T x, int success, int failure) { \
    return SCOPED(operation, space)(p, expected, x, success, failure, SCOPE_DEVICE);                   \
  }                                                                                                    \
  int PLAIN(operation, space)(volatile space T* p, T * expected, T x) {                             \
    return ORDERED(operation, space)(p, expected, x, SEQ_CST, SEQ_CST);                                \
  }
EACH_WRITABLE_SPACE(DEFINE_COMPARE_EXCHANGE, compare_exchange_strong, )
EACH_WRITABLE_SPACE(DEFINE_COMPARE_EXCHANGE, compare_exchange_weak, )

// ---- OpenCL 1.x: the chip's own increment and decrement wrap at a limit ----

#define DEFINE_STEP(builtin, operation, space)                                                              \
  T PLAIN(operation, space)(volatile space T* p, T x);                                                     \
  T POINTER_NAME(atomic_##builtin, space, )(volatile space T* p) { return PLAIN(operation, space)(p, 1); } \
  T POINTER_NAME(atom_##builtin, space, )(volatile space T* p) { return PLAIN(operation, space)(p, 1); }
DEFINE_STEP(inc, add, global)
DEFINE_STEP(inc, add, local)
DEFINE_STEP(dec, sub, global)
DEFINE_STEP(dec, sub, local)

#endif

// ---- flags, which are of type int ----

#if BITS(T) == 32 && HAS_SIGN(T) && !IS_FLOAT(T)
#define DEFINE_FLAGS(space, unused_a, unused_b)                                        \
  int SCOPED(flag_test_and_set, space)(volatile space T* p, int order, int scope) { \
    return SCOPED(exchange, space)(p, true, order, scope) != false;                    \
  }                                                                                    \
  void SCOPED(flag_clear, space)(volatile space T* p, int order, int scope) {         \
    SCOPED(store, space)(p, false, order, scope);                                      \
  }                                                                                    \
  DEFINE_SHORT_FORMS(int, flag_test_and_set, space)                                  \
  DEFINE_SHORT_FORMS(void, flag_clear, space)
EACH_WRITABLE_SPACE(DEFINE_FLAGS, , )
#endif
