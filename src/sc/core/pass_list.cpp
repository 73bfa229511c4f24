#include "sc/core/pass_list.h"

#include <cassert>
#include <cstdio>

#include "sc/core/compiler.h"
#include "sc/ir/structure.h"
#include "sc/ir/verify.h"
#include "sc/lower/expander.h"

namespace {

// A pass that is a function of the graph alone.
template <auto Pass>
void OnGraph(CompilerBase& compiler, SCPassState&) {
  Pass(compiler.cfg);
}

constexpr int kAlways = SCPass::kAlways;

// From a graph in SSA form to machine code. The order matters: each step relies on what the ones before it
// made sure of.
constexpr SCPass kPasses[] = {
    {"loop edges", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"early expansion", kAlways, OnGraph<SCExpandEarly>},
    {"late expansion", kAlways, OnGraph<SCExpandLate>},
    {"loop edges again", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
};

// Debug builds name the pass that broke the graph.
void CheckGraph([[maybe_unused]] const SCPass& pass, [[maybe_unused]] const SCCFG* cfg) {
#ifndef NDEBUG
  const std::string faults = VerifyCFG(*cfg);
  if (!faults.empty()) std::fprintf(stderr, "%s broke the graph:\n%s\n", pass.name, faults.c_str());
  assert(faults.empty());
#endif
}

}  // namespace

void RunPasses(CompilerBase& compiler, SCPassState& state) {
  if (!compiler.cfg) compiler.Error(SCERR_UNKNOWN);
  for (const SCPass& pass : kPasses) {
    if (pass.flag != kAlways && !compiler.OptFlagIsOn(pass.flag)) continue;
    pass.run(compiler, state);
    compiler.passArena.ReleaseInternal();
    CheckGraph(pass, compiler.cfg);
  }
}

void SwitchOffStructuredPasses(CompilerBase& compiler) {
  for (int flag : {SCFLAG_STRENGTH_REDUCTION, SCFLAG_BLOCK_VALUES, SCFLAG_VALUE_NUMBERING, SCFLAG_CODE_MOTION,
                   SCFLAG_INDUCTION, SCFLAG_LOOP_EXTRA_EDGE, SCFLAG_REMOVE_BRANCHES, SCFLAG_REFINE_MEMORY,
                   SCFLAG_FLATTEN_IFS, SCFLAG_TRANSFORM_SCRATCH})
    compiler.options.Reset(flag);
}
