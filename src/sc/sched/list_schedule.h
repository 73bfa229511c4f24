#pragma once
#include "sc/sched/ready_lists.h"
#include "sc/sched/register_pressure.h"

namespace sc {

// Registers that the program should do with.
struct RegisterLimits {
  int sgprLimit;
  int vgprLimit;
};

// Loads run in groups, so that one wait serves several. Arrays are indexed by LoadKind.
struct LoadGroupLimits {
  uint32_t groupSize[SCLOAD_KINDS];
  uint32_t maxRegs[SCLOAD_KINDS];  // that may wait for loads
  bool clientLimits;               // they hold even when registers become scarce
};

// How far the grouping of loads has come.
struct MachineState {
  // Instructions between the last load from vector memory and the next group, while there is other work.
  static constexpr uint32_t kMinVmemGap = 4;

  void CloseGroups() { left = 0; }

  LoadGroupLimits limits = {};
  int open = SCLOAD_NONE;      // the kind of the last group
  uint32_t left = 0;           // loads that it may still take
  uint32_t sinceVmemLoad = 0;  // instructions
};

// Builds orders of a block's instructions, each by another rule.
class ListScheduler {
 public:
  ListScheduler(BlockDAGInfo& dag, const RegisterLimits& limits, const LiveRegisters& before, Arena* arena)
      : dag_(dag), limits_(limits), pressure_(dag, before), readyLists_(dag, arena) {}

  // Leaves them as they stand.
  void KeepOrder(InstOrder* schedule);
  // What the end of the block waits for longest comes first.
  void OrderByLatency(InstOrder* schedule);
  // Keeps the order, but for loads, which form groups, and for stores, which come as soon as possible.
  void OrderInGroups(const LoadGroupLimits& groups, InstOrder* schedule);

  // Without loads, one way to group them is as good as another.
  bool HasLoads() const { return readyLists_.HasLoads(); }
  const LiveRegisters& live() const { return pressure_.live(); }

 private:
  // `select` takes the next node out of the ready lists.
  template <class Select>
  void Schedule(ReadyLists::SortType sort, Select select, InstOrder* schedule);
  void Offer(const InstDAGNode* node, ReadyLists::SortType sort);
  void OfferReady(const InstDAGNode* lastScheduled, ReadyLists::SortType sort);

  InstDAGNode* SelectInGroups();
  InstDAGNode* SelectInOrder();
  InstDAGNode* SelectByLatency();

  bool IsUsable(int kind) const;
  bool RegistersAreScarce() const;
  bool MayStartGroup(int kind) const;
  bool IsFallingBehind(ReadyLists::ListType type) const;
  InstDAGNode* StartGroup(int kind);

  BlockDAGInfo& dag_;
  const RegisterLimits& limits_;
  PressureTracker pressure_;
  ReadyLists readyLists_;
  MachineState machine_;
};

}  // namespace sc
