#include "sc/core/pass_list.h"

#include <array>

#include "sc/brig/passes.h"
#include "sc/core/compiler.h"

namespace {

// From BRIG to a graph in SSA form.
constexpr std::array kTranslation = {
    SCPass{"translate", SCPass::kAlways, TranslateBrig},
};

// From the graph to machine code. The order matters: each step relies on what the ones before it made sure
// of.
constexpr std::array<SCPass, 0> kPasses = {};

template <size_t N>
void Run(const std::array<SCPass, N>& passes, CompilerBase& compiler, SCPassState& state) {
  for (const SCPass& pass : passes) {
    if (pass.flag != SCPass::kAlways && !compiler.OptFlagIsOn(pass.flag)) continue;
    pass.run(compiler, state);
    compiler.passArena.ReleaseInternal();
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
