#pragma once
#include "sc/sched/list_schedule.h"

namespace sc {

// Estimates what an order costs: cycles in which the wave stalls, shared among the waves that run side by
// side. Fewer registers let more of them run.
class SCScheduleScorer {
 public:
  SCScheduleScorer(const SCBlockDAGInfo& dag, const SCRegisterLimits& limits, Arena* arena);

  // Lower is better.
  float compute_score_of_schedule(const SCSchedule& schedule, const SCLiveRegisters& live) const;

 private:
  // Until its value is there, whoever reads it stalls.
  struct Wait {
    const SCInstDAGNode* def;
    int cycles;
  };
  void FindWaits(const SCInst* inst);
  int StallOf(const SCInstDAGNode* node, int cycle) const;

  const SCBlockDAGInfo& dag_;
  const SCRegisterLimits& limits_;
  Vector<Wait> waits_;
  Vector<uint32_t> firstWaits_;  // by node
};

}  // namespace sc
