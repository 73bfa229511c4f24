#pragma once
#include "sc/sched/list_schedule.h"

namespace sc {

// Orders the instructions of each block so that waits for memory are hidden and registers suffice. None is
// made or removed, and but for the ends of vertex shaders none leaves its block.
class SCInstScheduler {
 public:
  explicit SCInstScheduler(SCCFG* cfg);

  void SCScheduleInstructionsPreRA();

  // The order shall need few registers, whatever it costs in time: the client or an option asks for it.
  static bool MinRegSchedulerIsOn(const CompilerBase* compiler);

 private:
  void Schedule(SCBlock* block, SCLiveRegisters live);

  SCCFG* cfg_;
  Arena* arena_;
  const SCRegisterLimits limits_;
  const bool fewRegisters_;
  SCLiveRegisters live_;  // behind the blocks that are done
};

inline void SCScheduleInstructionsPreRA(SCCFG* cfg) { SCInstScheduler(cfg).SCScheduleInstructionsPreRA(); }

}  // namespace sc
