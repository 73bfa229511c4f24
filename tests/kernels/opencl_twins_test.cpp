// OpenCL C is compiled about as well as one writes HSAIL by hand.
#include "kernels/opencl_twins.h"

#include <gtest/gtest.h>

namespace {

struct Twins : testing::TestWithParam<CorpusKernel> {};
// Each kernel with a twin becomes a test of its own, named after the kernel.
INSTANTIATE_TEST_SUITE_P(Kernels, Twins, testing::ValuesIn(KernelsWithTwins()),
                         [](const auto& info) { return info.param.name; });

TEST_P(Twins, ExecuteAtMostATenthMoreAndNeedNoScratch) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    SCOPED_TRACE(nameOf(chip));
    const RunCosts byHand = CostsOf(GetParam(), wave::Language::Hsail, chip);
    const RunCosts compiled = CostsOf(GetParam(), wave::Language::OpenCl, chip);
    // The division rounds down: 105 instructions by hand allow 115, and fewer than 10 allow none
    // more.
    EXPECT_LE(compiled.executed, byHand.executed + byHand.executed / 10);
    // Just the twin is held to this; the kernel in HSAIL may use scratch.
    EXPECT_EQ(compiled.scratchBytes, 0u);
  }
}

}  // namespace
