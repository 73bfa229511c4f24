#include <gtest/gtest.h>

#include "kernels/compile.h"

// What debuggers get.

namespace {

constexpr uint32_t kDebug = kStageWantsDebugInfo | kStageWantsDebugSupport;

TEST(DebugInfo, DoesNotChangeResults) {
  for (const CorpusKernel& kernel : kCorpus) {
    SCOPED_TRACE(kernel.name);
    for (const SCTargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
      const CompiledKernel compiled = CompileKernel(kernel.Text(), chip, {{}, 256, 102, kDebug});
      EXPECT_EQ(compiled.code, E_SC_OK);
      if (compiled.code != E_SC_OK) continue;
      EXPECT_EQ(RunKernel(compiled.object, chip, kernel.launch()), "");
    }
  }
}

}  // namespace
