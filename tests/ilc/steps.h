#pragma once
#include "graph.h"
#include "ilc/chip/usage.h"
#include "ilc/pipeline.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {

// The options of a client that asks for nothing, or for fast floats alone.
inline void SetOptions(TestGraph& graph, bool isFast = false) {
  sc::CompilerBase& compiler = *graph.compiler.get();
  uint32_t options[4] = {};
  if (isFast) options[SCOption_USE_NONIEEE_OP / 32] = 1u << SCOption_USE_NONIEEE_OP % 32;
  compiler.options.InitTargetOptFlags(graph.chip);
  compiler.options.SetOptFlagsWithDriver(options, sc::SCOPTMODE_IL);
}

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
