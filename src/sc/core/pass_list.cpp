#include "sc/core/pass_list.h"

#include <array>
#include <cassert>
#include <cstdio>

#include "sc/core/compiler.h"
#include "sc/ir/structure.h"
#include "sc/ir/verify.h"

namespace {

// A pass that is a function of the graph alone.
template <bool (*Pass)(SCCFG*)>
void OnGraph(CompilerBase& compiler, SCPassState&) {
  Pass(compiler.cfg);
}

// From BRIG to a graph in SSA form.
constexpr std::array<SCPass, 0> kTranslation = {};

// From the graph to machine code. The order matters: each step relies on what the ones before it made sure
// of.
constexpr SCPass kPasses[] = {
    {"loop edges", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"late loop edges", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
};

// Debug builds name the pass that broke the graph.
void CheckGraph([[maybe_unused]] const SCPass& pass, [[maybe_unused]] const SCCFG* cfg) {
#ifndef NDEBUG
  const std::string faults = cfg ? VerifyCFG(*cfg) : "";
  if (!faults.empty()) std::fprintf(stderr, "%s broke the graph:\n%s\n", pass.name, faults.c_str());
  assert(faults.empty());
#endif
}

template <class Passes>
void Run(const Passes& passes, CompilerBase& compiler, SCPassState& state) {
  for (const SCPass& pass : passes) {
    if (pass.flag != SCPass::kAlways && !compiler.OptFlagIsOn(pass.flag)) continue;
    pass.run(compiler, state);
    compiler.passArena.ReleaseInternal();
    CheckGraph(pass, compiler.cfg);
  }
}

}  // namespace

void RunPasses(CompilerBase& compiler, SCPassState& state) {
  Run(kTranslation, compiler, state);
  if (!compiler.cfg) compiler.Error(SCERR_UNKNOWN);
  Run(kPasses, compiler, state);
}

void SwitchOffStructuredPasses(CompilerBase& compiler) {
  for (int flag : {SCFLAG_STRENGTH_REDUCTION, SCFLAG_BLOCK_VALUES, SCFLAG_VALUE_NUMBERING, SCFLAG_CODE_MOTION,
                   SCFLAG_INDUCTION, SCFLAG_LOOP_EXTRA_EDGE, SCFLAG_REMOVE_BRANCHES, SCFLAG_REFINE_MEMORY,
                   SCFLAG_FLATTEN_IFS, SCFLAG_TRANSFORM_SCRATCH})
    compiler.options.Reset(flag);
}
