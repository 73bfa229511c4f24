#pragma once
#include "sc/sched/list_schedule.h"

namespace sc {

// What an order costs in cycles. Waves that run side by side share the time in which one of them stalls.
struct ScheduleCost {
  int waves;  // that have registers
  int stalls;
  int vectors;
  int scalars;

  float With(int waves) const;
  // Whatever the number of waves.
  bool IsNoMoreThan(const ScheduleCost& other) const {
    return waves >= other.waves && stalls <= other.stalls && vectors <= other.vectors &&
           scalars <= other.scalars;
  }
};

// Estimates what an order costs.
class ScheduleScorer {
 public:
  ScheduleScorer(const BlockDAGInfo& dag, const RegisterLimits& limits, Arena* arena);

  ScheduleCost CostOf(const InstOrder& schedule, const LiveRegisters& live) const;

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
