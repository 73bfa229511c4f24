#pragma once
#include "sc/sched/list_schedule.h"

// Estimates what an order costs: cycles in which the wave stalls, shared among the waves that run side by
// side. Fewer registers let more of them run.
class SCScheduleScorer {
 public:
  SCScheduleScorer(const SCBlockDAG& dag, const SCRegisterLimits& limits, Arena* arena);

  // Lower is better.
  float Score(const SCSchedule& schedule, const SCLiveRegisters& live) const;

 private:
  // Until its value is there, whoever reads it stalls.
  struct Wait {
    const DAGNode* def;
    int cycles;
  };
  void FindWaits(const SCInst* inst);
  int StallOf(const DAGNode* node, int cycle) const;

  const SCBlockDAG& dag_;
  const SCRegisterLimits& limits_;
  Vector<Wait> waits_;
  Vector<uint32_t> firstWaits_;  // by node
};

// Built in: schedule_score.cpp
