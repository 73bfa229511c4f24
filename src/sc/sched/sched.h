#pragma once
#include "sc/sched/schedule_score.h"

namespace sc {

// Orders the instructions of each block so that waits for memory are hidden and registers suffice. None is
// made or removed, and but for the ends of vertex shaders none leaves its block.
class InstScheduler {
 public:
  explicit InstScheduler(SCCFG* cfg);

  void ScheduleInstructionsPreRA();

  // The order shall need few registers, whatever it costs in time: the client or an option asks for it.
  static bool MinRegSchedulerIsOn(const CompilerBase* compiler);

 private:
  // An order in which a block may run.
  struct Choice {
    SCBlock* block;
    Vector<SCInst*>* order;
    ScheduleCost cost;
  };

  void Schedule(SCBlock* block, LiveRegisters before);
  int ChooseWaves() const;

  SCCFG* cfg_;
  Arena* arena_;
  const RegisterLimits limits_;
  const bool fewRegisters_;
  Vector<Choice> choices_;  // those of a block stand together
};

inline void ScheduleInstructionsPreRA(SCCFG* cfg) { InstScheduler(cfg).ScheduleInstructionsPreRA(); }

// Behind it: lets the values that loops hand on share a register with their predecessors.
void ReadPhisEarly(SCCFG* cfg);

}  // namespace sc
