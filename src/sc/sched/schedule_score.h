#pragma once
#include "sc/sched/list_schedule.h"

namespace sc {

// Estimates what an order costs: cycles in which the wave stalls, shared among the waves that run side by
// side. Fewer registers let more of them run.
class ScheduleScorer {
 public:
  ScheduleScorer(const BlockDAGInfo& dag, const RegisterLimits& limits, Arena* arena);

  // Lower is better.
  float ScoreOf(const InstOrder& schedule, const LiveRegisters& live) const;

 private:
  // Until its value is there, whoever reads it stalls.
  struct Wait {
    const InstDAGNode* def;
    int cycles;
  };
  void FindWaits(const SCInst* inst);
  int StallOf(const InstDAGNode* node, int cycle) const;

  const BlockDAGInfo& dag_;
  const RegisterLimits& limits_;
  Vector<Wait> waits_;
  Vector<uint32_t> firstWaits_;  // by node
};

}  // namespace sc
