#pragma once
#include "sc/sched/register_pressure.h"

// Registers that the program should do with.
struct SCRegisterLimits {
  int sgprs;
  int vgprs;
};

// Loads run in groups, so that one wait serves several. Indexed by SCLoadKind.
struct SCLoadGroupLimits {
  uint32_t sizes[SCLOAD_KINDS];
  uint32_t registers[SCLOAD_KINDS];  // that may wait for loads
  bool always;                       // even when registers become scarce
};

using SCSchedule = Vector<DAGNode*>;

// Instructions that may come next. The one with the lowest key is the first.
class SCReadyList {
 public:
  explicit SCReadyList(Arena* arena) : keys_(arena) {}

  bool IsEmpty() const { return keys_.empty(); }
  uint32_t size() const { return keys_.size(); }
  // The low half of a key is the node's number.
  uint32_t First() const { return static_cast<uint32_t>(*keys_.begin()); }
  void Add(uint64_t key);
  uint32_t Take();

 private:
  Vector<uint64_t> keys_;  // a heap
};

// Builds orders of a block's instructions, each by another rule.
class SCListScheduler {
 public:
  SCListScheduler(SCBlockDAG& dag, const SCRegisterLimits& limits, const SCLiveRegisters& before,
                  Arena* arena);

  // As they stand.
  void KeepOrder(SCSchedule* schedule);
  // What the end of the block waits for longest comes first.
  void ScheduleByLatency(SCSchedule* schedule);
  // Keeps the order, but for loads, which form groups, and for stores, which come as soon as possible.
  void ScheduleInGroups(const SCLoadGroupLimits& groups, SCSchedule* schedule);

  // Without loads, one way to group them is as good as another.
  bool HasLoads() const { return hasLoads_; }
  SCPressureTracker& pressure() { return pressure_; }

 private:
  // Loads and what is like them stand in the order of SCLoadKind.
  enum ListType : uint8_t {
    LIST_VMEM_LOAD,
    LIST_DS_LOAD,
    LIST_SMEM_LOAD,
    LIST_OTHER,
    LIST_EXPORT_STORE,
    LIST_DS_STORE,
    LIST_COUNT
  };
  static ListType TypeOf(const SCInst* inst);

  template <class Offer, class Select>
  void Schedule(SCSchedule* schedule, Offer offer, Select select);

  uint32_t SelectFromGroups(const SCLoadGroupLimits& groups);
  bool MayStartGroup(int kind, const SCLoadGroupLimits& groups) const;
  bool IsUsable(int kind, const SCLoadGroupLimits& groups) const;
  uint32_t SelectInOrder();
  void CloseGroups();

  SCBlockDAG& dag_;
  const SCRegisterLimits& limits_;
  SCPressureTracker pressure_;
  Vector<ListType> types_;  // by node
  bool hasLoads_ = false;
  SCReadyList ready_[LIST_COUNT];
  uint32_t groupLeft_[SCLOAD_KINDS] = {};  // loads that the open group may still take
  uint32_t sinceVmemLoad_ = 0;             // instructions
};

// Built in: list_schedule.cpp
