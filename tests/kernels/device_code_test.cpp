#include <gtest/gtest.h>

#include "kernels/compile.h"

// The kernels' device code computes the right numbers on every chip.

namespace {

constexpr SCTargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};
constexpr const char* kChipNames[] = {"Vessa", "Sabrel", "Brimmel"};

using KernelOnChip = std::tuple<CorpusKernel, SCTargetChip>;
struct DeviceCode : testing::TestWithParam<KernelOnChip> {};
std::string NameOf(const testing::TestParamInfo<KernelOnChip>& info) {
  const auto& [kernel, chip] = info.param;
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

}  // namespace
