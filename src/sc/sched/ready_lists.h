#pragma once
#include "sc/sched/block_dag.h"

namespace sc {

// Instructions that may come next, by their sort.
class ReadyLists {
 public:
  enum ListType : uint8_t {
    LIST_AUTO,  // no list: the one that ListFor names
    LIST_EXPORT_STORE,
    LIST_DS_STORE,
    // Loads, and atomic operations that give a result, in the order of LoadKind.
    LIST_VMEM_LOAD,
    LIST_DS_LOAD,
    LIST_SMEM_LOAD,
    LIST_OTHER,
  };
  enum SortType : uint8_t {
    SORT_BY_ORDER,
    SORT_BY_WEIGHT,  // the heaviest first; among equals vector loads, then scalar ones, then the rest
  };

  ReadyLists(const BlockDAGInfo& dag, Arena* arena);

  static ListType ListFor(const InstDAGNode* node);
  static ListType OfLoads(int kind) { return static_cast<ListType>(LIST_VMEM_LOAD + kind); }
  bool HasLoads() const { return hasLoads_; }

  void Add(const InstDAGNode* node, SortType sort, ListType type);

  uint32_t size(ListType type) const { return Keys(type).size(); }
  bool IsEmpty(ListType type) const { return Keys(type).empty(); }
  // The list must not be empty.
  InstDAGNode* First(ListType type) const { return dag_.nodes[static_cast<uint32_t>(*Keys(type).begin())]; }
  InstDAGNode* TakeFirst(ListType type);

 private:
  const Vector<uint64_t>& Keys(ListType type) const { return lists_[type - 1]; }

  const BlockDAGInfo& dag_;
  Vector<ListType> types_;  // by node
  bool hasLoads_ = false;
  // Heaps with the lowest key on top. The low half of a key is the node's number.
  Vector<uint64_t> lists_[LIST_OTHER];
};

}  // namespace sc
