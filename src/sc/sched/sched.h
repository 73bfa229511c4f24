#pragma once
#include "sc/sched/list_schedule.h"

// Orders the instructions of each block so that waits for memory are hidden and registers suffice. None is
// made or removed, and but for the ends of vertex shaders none leaves its block.
class SCInstScheduler {
 public:
  explicit SCInstScheduler(SCCFG* cfg);

  void SCScheduleInstructionsPreRA();

  // The order shall need few registers, whatever it costs in time: the client or an option asks for it.
  static bool MinRegSchedulerIsOn(const CompilerBase* compiler);

 private:
  void Schedule(SCBlock* block);

  SCCFG* cfg_;
  Arena* arena_;
  const SCRegisterLimits limits_;
  const bool fewRegisters_;
  SCLiveRegisters live_;  // behind the blocks that are done
};

inline void SCScheduleInstructionsPreRA(SCCFG* cfg) { SCInstScheduler(cfg).SCScheduleInstructionsPreRA(); }

// Built in: scheduler.cpp. The other files here hold its parts: what has to stay in which order
// (block_dag.h), the orders that are tried (list_schedule.h, ready_lists.h), what they cost
// (schedule_score.h, register_pressure.h), and the one for few registers (min_reg_sequence.h).
