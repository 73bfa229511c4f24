// Sorts instructions into the ready lists and takes them out again.

#include "sc/sched/ready_lists.h"

#include <algorithm>
#include <functional>

namespace sc {

ReadyLists::ReadyLists(const BlockDAGInfo& dag, Arena* arena)
    : dag_(dag), types_(arena, dag.instCount), lists_{Vector<uint64_t>(arena), Vector<uint64_t>(arena),
                                                      Vector<uint64_t>(arena), Vector<uint64_t>(arena),
                                                      Vector<uint64_t>(arena), Vector<uint64_t>(arena)} {
  for (uint32_t i = 0; i < dag.instCount; ++i) {
    // Types are pushed in node order, so that Add can look one up by `node->order`.
    types_.push_back(ListFor(dag.nodes[i]));
    hasLoads_ |= types_.back() >= LIST_VMEM_LOAD && types_.back() <= LIST_SMEM_LOAD;
  }
}

ReadyLists::ListType ReadyLists::ListFor(const InstDAGNode* node) {
  const SCInst* inst = node->inst;
  // This test comes first, as a kill or an export that is no vector instruction would otherwise
  // end in LIST_OTHER.
  if (inst->IsKill() || inst->IsExport()) return LIST_EXPORT_STORE;
  if (!inst->IsVector()) return inst->IsScalar() && inst->IsLoad() ? LIST_SMEM_LOAD : LIST_OTHER;
  if (!inst->AccessDataShare() && !inst->AccessMemory()) return LIST_OTHER;
  // An atomic operation with a vector result counts as a load; one without falls through to the
  // stores.
  if (inst->IsLoad() || (inst->IsAtomic() && node->dest && node->dest->IsVector()))
    return inst->AccessDataShare() ? LIST_DS_LOAD : LIST_VMEM_LOAD;
  if (!inst->IsStore() && !inst->IsAtomic()) return LIST_OTHER;
  return inst->AccessDataShare() ? LIST_DS_STORE : LIST_EXPORT_STORE;
}

void ReadyLists::Add(const InstDAGNode* node, SortType sort, ListType type) {
  uint64_t key = node->order;
  if (sort == SORT_BY_WEIGHT) {
    // From the top, a key holds 30 bits of inverted weight, 2 of rank and 32 of the node's number.
    // Weight 5 gives a lower key than weight 3 and so comes out first. A weight must lie between 0
    // and kMostWeight, or the subtraction wraps.
    constexpr uint64_t kMostWeight = (1 << 30) - 1;
    const uint64_t rank = !node->inst->IsLoad() ? 2 : node->inst->IsVector() ? 0 : 1;
    key |= (kMostWeight - static_cast<uint64_t>(node->weight)) << 34 | rank << 32;
  }
  Vector<uint64_t>& keys = lists_[(type == LIST_AUTO ? types_[node->order] : type) - 1];
  keys.push_back(key);
  std::push_heap(keys.begin(), keys.end(), std::greater<>());
}

InstDAGNode* ReadyLists::TakeFirst(ListType type) {
  Vector<uint64_t>& keys = lists_[type - 1];
  // The lowest key moves to the back, and the cast strips weight and rank from it.
  std::pop_heap(keys.begin(), keys.end(), std::greater<>());
  return dag_.nodes[static_cast<uint32_t>(keys.pop_back())];
}

}  // namespace sc
