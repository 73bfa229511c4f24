#include "sc/core/pass_list.h"

#include "sc/core/compiler.h"

namespace {

// The order matters: each step relies on what the ones before it made sure of.
constexpr std::array<SCPass, 0> kPasses = {};

}  // namespace

void RunPasses(CompilerBase& compiler, SCPassState& state) {
  for (const SCPass& pass : kPasses) {
    if (pass.flag != SCPass::kAlways && !compiler.OptFlagIsOn(pass.flag)) continue;
    pass.run(compiler, state);
    compiler.passArena.ReleaseInternal();
  }
}
