#pragma once
#include "sc/sched/block_dag.h"

namespace sc {

// Instructions that may come next, by their sort.
class ReadyLists {
 public:
  enum ListType : uint8_t {
    LIST_AUTO,  // no list: the one that list_type_from_dag_node names
    LIST_EXPORT_STORE,
    LIST_DS_STORE,
    // Loads, and atomic operations that give a result, in the order of SCLoadKind.
    LIST_VMEM_LOAD,
    LIST_DS_LOAD,
    LIST_SMEM_LOAD,
    LIST_OTHER,
  };
  enum SortType : uint8_t {
    SORT_BY_ORDER,
    SORT_BY_WEIGHT,  // the heaviest first; among equals vector loads, then scalar ones, then the rest
  };

  ReadyLists(const SCBlockDAGInfo& dag, Arena* arena);

  static ListType list_type_from_dag_node(const SCInstDAGNode* node);
  static ListType OfLoads(int kind) { return static_cast<ListType>(LIST_VMEM_LOAD + kind); }
  bool HasLoads() const { return hasLoads_; }

  void add_candidate_dag_node(const SCInstDAGNode* node, SortType sort, ListType type);

  uint32_t size(ListType type) const { return Keys(type).size(); }
  bool is_empty(ListType type) const { return Keys(type).empty(); }
  // The list must not be empty.
  SCInstDAGNode* get_list_head(ListType type) const {
    return dag_.nodes[static_cast<uint32_t>(*Keys(type).begin())];
  }
  SCInstDAGNode* delete_list_head(ListType type);

 private:
  const Vector<uint64_t>& Keys(ListType type) const { return lists_[type - 1]; }

  const SCBlockDAGInfo& dag_;
  Vector<ListType> types_;  // by node
  bool hasLoads_ = false;
  // Heaps with the lowest key on top. The low half of a key is the node's number.
  Vector<uint64_t> lists_[LIST_OTHER];
};

}  // namespace sc
