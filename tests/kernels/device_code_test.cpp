/*
 * Runs the corpus kernels and compares what they leave in memory with what their launches expect.
 * DeviceCode does so once for each pair of kernel and chip, while the RegisterLimits tests stay on
 * one chip and squeeze the number of registers instead.
 */
#include <gtest/gtest.h>

#include "kernels/compile.h"

// The kernels' device code computes the right numbers on every chip.

namespace {

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};
constexpr const char* kChipNames[] = {"Vessa", "Sabrel", "Brimmel"};

using KernelOnChip = std::tuple<CorpusKernel, TargetChip>;
struct DeviceCode : testing::TestWithParam<KernelOnChip> {};
std::string NameOf(const testing::TestParamInfo<KernelOnChip>& info) {
  const auto& [kernel, chip] = info.param;
  // The subtraction makes the chip an index, so kChipNames has to follow the order of the chip
  // constants, which must be consecutive from SCCHIP_VESSA.
  return std::string(kernel.name) + "_" + kChipNames[chip - SCCHIP_VESSA];
}
INSTANTIATE_TEST_SUITE_P(Kernels, DeviceCode,
                         testing::Combine(testing::ValuesIn(kCorpus), testing::ValuesIn(kChips)), NameOf);

TEST_P(DeviceCode, Computes) {
  const auto& [kernel, chip] = GetParam();
  const CompiledKernel compiled = CompileKernel(kernel.Text(), chip);
  ASSERT_EQ(compiled.code, E_SC_OK) << SCGetErrorMessage(static_cast<uint32_t>(compiled.code));
  EXPECT_EQ(RunKernel(compiled.object, chip, kernel.launch()), "");
}

// With few registers a kernel computes the same or is refused.
TEST(RegisterLimits, NeverChangeResults) {
  const struct {
    uint32_t vectors, scalars;
  } limits[] = {{24, 102}, {16, 102}, {10, 102}, {256, 48}, {256, 40}, {24, 48}};
  for (const CorpusKernel& kernel : kCorpus) {
    const std::string text = kernel.Text();
    for (const auto& limit : limits) {
      SCOPED_TRACE(std::string(kernel.name) + ", " + std::to_string(limit.vectors) + " vector and " +
                   std::to_string(limit.scalars) + " scalar registers");
      const CompiledKernel compiled = CompileKernel(text, SCCHIP_SABREL, {{}, limit.vectors, limit.scalars});
      // Being refused is fine here, but any other error fails the test, and so does a kernel that
      // compiles and then computes something else.
      if (compiled.code == E_SC_OUT_OF_REGISTERS) continue;
      ASSERT_EQ(compiled.code, E_SC_OK);
      EXPECT_LE(compiled.record.common.NumVgprs, limit.vectors);
      EXPECT_EQ(RunKernel(compiled.object, SCCHIP_SABREL, kernel.launch()), "");
    }
  }
}

TEST(RegisterLimits, RefuseKernelsThatNeedMore) {
  // Two vector registers are too few for the first corpus kernel, and the user must get the
  // message for that.
  const CompiledKernel compiled = CompileKernel(kCorpus[0].Text(), SCCHIP_SABREL, {{}, 2, 102});
  EXPECT_STREQ(SCGetErrorMessage(static_cast<uint32_t>(compiled.code)),
               "Not enough gprs to compile the shader");
}

}  // namespace
