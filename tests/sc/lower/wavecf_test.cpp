#include "sc/lower/wavecf.h"

#include <gtest/gtest.h>

#include "sc/brig/passes.h"
#include "sc/interp.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/random_flow.h"
#include "sc/sc_test.h"

namespace {

constexpr uint32_t kLanes = 16;

// What each work-item leaves behind.
std::vector<uint32_t> Results(const SCCFG& cfg, void (IRGroup::*run)()) {
  IRMemory memory;
  const uint64_t out = memory.Allocate(4 * kLanes);
  IRGroup group(cfg, memory, kLanes);
  for (uint32_t i = 0; i < kLanes; ++i)
    group.vgprs[i] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), i};
  (group.*run)();
  return memory.Get<uint32_t>(out, kLanes);
}

// A program computes the same for a wave as for each work-item alone.
void Compare(const std::string& text) {
  TestCompiler compiler;
  SCCFG* cfg = ParseIR(*compiler.get(), text);
  SCBuildSSA(cfg);
  ASSERT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << text;
  const std::vector<uint32_t> expected = Results(*cfg, &IRGroup::Run);
  compiler->passArena.ReleaseInternal();

  GenerateWaveCF(cfg);
  compiler->passArena.ReleaseInternal();
  ASSERT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << text << ToText(*cfg);
  try {
    ASSERT_EQ(Results(*cfg, &IRGroup::RunAsWave), expected) << text << ToText(*cfg);
  } catch (const IRFault& fault) {
    FAIL() << fault.what() << "\n" << text << ToText(*cfg);
  }
}

TEST(WaveControlFlow, RandomRegions) {
  for (uint32_t seed = 0; seed < 300 && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Compare(RandomFlow(seed, true).Text());
  }
}

TEST(WaveControlFlow, RandomJumps) {
  for (uint32_t seed = 0; seed < 300 && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Compare(RandomFlow(seed, false).Text());
  }
}

}  // namespace
