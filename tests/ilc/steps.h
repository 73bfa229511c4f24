#pragma once
#include "ilc/chip/usage.h"
#include "ilc/pipeline.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {

// Runs the steps up to the first that makes code, and `check(step)` behind each. A graph in SSA form gets
// only those that come behind it.
template <class Check>
void RunOptimiser(CFG* cfg, Check&& check) {
  bool isDone = cfg->inSsa;
  for (const Step& step : GetSteps()) {
    if (step.run == ReportUsage) return;
    if (!isDone) {
      RunStep(step, cfg);
      check(step);
    }
    isDone &= step.run != BuildSSA;
  }
}
inline void RunOptimiser(CFG* cfg) {
  RunOptimiser(cfg, [](const Step&) {});
}

}  // namespace ilc
