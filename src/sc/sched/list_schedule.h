#pragma once
#include "sc/sched/ready_lists.h"
#include "sc/sched/register_pressure.h"

namespace sc {

// Registers that the program should do with.
struct SCRegisterLimits {
  int sgpr_limit;
  int vgpr_limit;
};

// Loads run in groups, so that one wait serves several. Arrays are indexed by SCLoadKind.
struct SCLoadGroupLimits {
  uint32_t group_size[SCLOAD_KINDS];
  uint32_t max_regs[SCLOAD_KINDS];  // that may wait for loads
  bool client_limits;               // they hold even when registers become scarce
};

// How far the grouping of loads has come.
struct MachineState {
  // Instructions between the last load from vector memory and the next group, while there is other work.
  static constexpr uint32_t min_vmem_gap = 4;

  void CloseGroups() { left = 0; }

  SCLoadGroupLimits limits = {};
  int open = SCLOAD_NONE;        // the kind of the last group
  uint32_t left = 0;             // loads that it may still take
  uint32_t since_vmem_load = 0;  // instructions
};

// Builds orders of a block's instructions, each by another rule.
class SCListScheduler {
 public:
  SCListScheduler(SCBlockDAGInfo& dag, const SCRegisterLimits& limits, const SCLiveRegisters& before,
                  Arena* arena)
      : dag_(dag), limits_(limits), pressure_(dag, before), ready_lists(dag, arena) {}

  // As they stand.
  void dag_identical_schedule(SCSchedule* schedule);
  // What the end of the block waits for longest comes first.
  void dag_latency_schedule(SCSchedule* schedule);
  // Keeps the order, but for loads, which form groups, and for stores, which come as soon as possible.
  void dag_list_schedule(const SCLoadGroupLimits& groups, SCSchedule* schedule);

  // Without loads, one way to group them is as good as another.
  bool HasLoads() const { return ready_lists.HasLoads(); }
  const SCLiveRegisters& live() const { return pressure_.live(); }

 private:
  // `select` takes the next node out of the ready lists.
  template <class Select>
  void Schedule(ReadyLists::SortType sort, Select select, SCSchedule* schedule);
  void Offer(const SCInstDAGNode* node, ReadyLists::SortType sort);
  void update_candidate_list(const SCInstDAGNode* last_scheduled, ReadyLists::SortType sort);

  SCInstDAGNode* select_issue_candidate();
  SCInstDAGNode* select_issue_candidate_in_order();
  SCInstDAGNode* select_issue_candidate_by_latency();

  bool IsUsable(int kind) const;
  bool RegistersAreScarce() const;
  bool MayStartGroup(int kind) const;
  bool group_falling_behind(ReadyLists::ListType type) const;
  SCInstDAGNode* StartGroup(int kind);

  SCBlockDAGInfo& dag_;
  const SCRegisterLimits& limits_;
  SCPressureTracker pressure_;
  ReadyLists ready_lists;
  MachineState machine_state;
};

}  // namespace sc
