// atomic_work_item_fence in its three forms.
#include "memory_model.h"
#include "work_group.h"

DECLARE_ORDERING(void, __atomic_sync_g, (void))
DECLARE_ORDERING(void, __atomic_sync_l, (void))

void __atomic_work_item_fence(int flags, int order, int scope) {
  if (order == RELAXED) return;
  if (flags & GLOBAL_MEM_FENCE) ORDERING(order, scope, __atomic_sync_g, ());
  if (flags & LOCAL_MEM_FENCE) ORDERING(order, scope, __atomic_sync_l, ());
}

void __atomic_work_item_fence_no_mem_scope(int flags, int order) {
  __atomic_work_item_fence(flags, order, SCOPE_DEVICE);
}

void __atomic_work_item_fence_no_mem_scope_flag(int order) {
  __atomic_work_item_fence_no_mem_scope(LOCAL_MEM_FENCE | GLOBAL_MEM_FENCE, order);
}
