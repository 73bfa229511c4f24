#include "sc/sched/list_schedule.h"

#include <algorithm>

namespace sc {

// ---- orders ----

void SCListScheduler::dag_identical_schedule(SCSchedule* schedule) {
  pressure_.Restart();
  for (uint32_t i = 0; i < dag_.inst_count; ++i) {
    schedule->push_back(dag_.nodes[i]);
    pressure_.get_register_usage_counts(dag_.nodes[i]);
  }
}

void SCListScheduler::dag_latency_schedule(SCSchedule* schedule) {
  dag_.dag_compute_node_weight();
  const auto select = [this] { return select_issue_candidate_by_latency(); };
  Schedule(ReadyLists::SORT_BY_WEIGHT, select, schedule);
}

void SCListScheduler::dag_list_schedule(const SCLoadGroupLimits& groups, SCSchedule* schedule) {
  machine_state.limits = groups;
  machine_state.CloseGroups();
  const auto select = [this] {
    SCInstDAGNode* node = select_issue_candidate();
    machine_state.since_vmem_load = node->load == SCLOAD_VMEM ? 0 : machine_state.since_vmem_load + 1;
    return node;
  };
  Schedule(ReadyLists::SORT_BY_ORDER, select, schedule);
}

template <class Select>
void SCListScheduler::Schedule(ReadyLists::SortType sort, Select select, SCSchedule* schedule) {
  pressure_.Restart();
  dag_.reset_all_nodes_scheduled();
  for (uint32_t i = 0; i < dag_.inst_count; ++i) Offer(dag_.nodes[i], sort);
  for (uint32_t i = 0; i < dag_.inst_count; ++i) {
    SCInstDAGNode* node = dag_.IsInBody(dag_.nodes[i]) ? select() : dag_.nodes[i];
    schedule->push_back(node);
    pressure_.get_register_usage_counts(node);
    update_candidate_list(node, sort);
  }
}

// Weights are compared across all sorts of instructions.
void SCListScheduler::Offer(const SCInstDAGNode* node, ReadyLists::SortType sort) {
  if (!node->may_be_scheduled() || !dag_.IsInBody(node)) return;
  const bool byWeight = sort == ReadyLists::SORT_BY_WEIGHT;
  ready_lists.add_candidate_dag_node(node, sort, byWeight ? ReadyLists::LIST_OTHER : ReadyLists::LIST_AUTO);
}

void SCListScheduler::update_candidate_list(const SCInstDAGNode* last_scheduled, ReadyLists::SortType sort) {
  for (const DAGEdgeInfo* edge : last_scheduled->succ_edges) {
    --edge->to->waits_for;
    Offer(edge->to, sort);
  }
}

// ---- the next instruction ----

SCInstDAGNode* SCListScheduler::select_issue_candidate_by_latency() {
  return ready_lists.delete_list_head(ReadyLists::LIST_OTHER);
}

SCInstDAGNode* SCListScheduler::select_issue_candidate() {
  if (machine_state.left > 0 && IsUsable(machine_state.open)) {
    --machine_state.left;
    return ready_lists.delete_list_head(ReadyLists::OfLoads(machine_state.open));
  }
  for (ReadyLists::ListType stores : {ReadyLists::LIST_EXPORT_STORE, ReadyLists::LIST_DS_STORE})
    if (!ready_lists.is_empty(stores)) return ready_lists.delete_list_head(stores);

  machine_state.CloseGroups();
  if (RegistersAreScarce() && !machine_state.limits.client_limits) return select_issue_candidate_in_order();
  for (int kind = 0; kind < SCLOAD_KINDS; ++kind)
    if (MayStartGroup(kind)) return StartGroup(kind);
  if (ready_lists.is_empty(ReadyLists::LIST_OTHER)) return select_issue_candidate_in_order();
  return ready_lists.delete_list_head(ReadyLists::LIST_OTHER);
}

SCInstDAGNode* SCListScheduler::select_issue_candidate_in_order() {
  ReadyLists::ListType first = ReadyLists::LIST_AUTO;
  uint32_t lowest = UINT32_MAX;
  for (ReadyLists::ListType type : {ReadyLists::LIST_VMEM_LOAD, ReadyLists::LIST_DS_LOAD,
                                    ReadyLists::LIST_SMEM_LOAD, ReadyLists::LIST_OTHER}) {
    if (ready_lists.is_empty(type) || ready_lists.get_list_head(type)->order >= lowest) continue;
    first = type;
    lowest = ready_lists.get_list_head(type)->order;
  }
  return ready_lists.delete_list_head(first);
}

// ---- groups of loads ----

bool SCListScheduler::IsUsable(int kind) const {
  return !ready_lists.is_empty(ReadyLists::OfLoads(kind)) &&
         pressure_.InFlight(kind) < machine_state.limits.max_regs[kind];
}

bool SCListScheduler::RegistersAreScarce() const {
  constexpr int kReserve = 8;
  const SCLiveRegisters& live = pressure_.live();
  return live.live_sgprs >= limits_.sgpr_limit - kReserve || live.live_vgprs >= limits_.vgpr_limit - kReserve;
}

// While there is other work, a group waits until it's complete, but not for too long.
bool SCListScheduler::MayStartGroup(int kind) const {
  if (!IsUsable(kind)) return false;
  bool hasOtherWork = !ready_lists.is_empty(ReadyLists::LIST_OTHER);
  for (int later = kind + 1; later < SCLOAD_KINDS; ++later) hasOtherWork |= IsUsable(later);
  if (!hasOtherWork) return true;
  const ReadyLists::ListType loads = ReadyLists::OfLoads(kind);
  if (ready_lists.size(loads) < machine_state.limits.group_size[kind] && !group_falling_behind(loads))
    return false;
  return kind != SCLOAD_VMEM || machine_state.since_vmem_load >= MachineState::min_vmem_gap;
}

bool SCListScheduler::group_falling_behind(ReadyLists::ListType type) const {
  constexpr uint32_t kMostBehind = 99;
  return !ready_lists.is_empty(ReadyLists::LIST_OTHER) &&
         ready_lists.get_list_head(ReadyLists::LIST_OTHER)->order >
             ready_lists.get_list_head(type)->order + kMostBehind;
}

SCInstDAGNode* SCListScheduler::StartGroup(int kind) {
  const ReadyLists::ListType loads = ReadyLists::OfLoads(kind);
  SCInstDAGNode* first = ready_lists.delete_list_head(loads);
  machine_state.open = kind;
  machine_state.left = std::min(ready_lists.size(loads), machine_state.limits.group_size[kind] - 1);
  return first;
}

}  // namespace sc
