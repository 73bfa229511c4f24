#include <gtest/gtest.h>

#include <numeric>

#include "kernels/compile.h"
#include "kernels/random_kernel.h"
#include "sc/brig/hsail.h"

using namespace sc;

// Device code computes the same as the program that the translation makes, for kernels written at random.

namespace {

KernelLaunch ExpectedLaunch(const std::string& text, uint32_t seed) {
  constexpr uint32_t kItems = 2 * RandomKernel::kGroupSize;
  std::mt19937 random(seed);
  std::vector<uint32_t> before(kItems * RandomKernel::kItemBytes / 4);
  for (uint32_t& word : before) word = random() >> random() % 32;

  HsailProgram program(text);
  program.BuildGraph(false);
  const uint64_t data = program.memory.Put(before);
  program.Run({{kItems, 1, 1}, {RandomKernel::kGroupSize, 1, 1}}, data);
  const std::vector<uint32_t> after = program.memory.Get<uint32_t>(data, before.size());
  return KernelLaunch{{kItems, 1, 1}, {RandomKernel::kGroupSize, 1, 1}}.Buffer(before, after);
}

TEST(RandomKernels, ComputeTheSameAsDeviceCode) {
  constexpr uint32_t kKernels = 60;
  for (uint32_t seed = 1; seed <= kKernels; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    const auto chip = static_cast<TargetChip>(SCCHIP_VESSA + seed % 3);
    const std::string text = RandomKernel(seed, chip != SCCHIP_VESSA).Text();
    const KernelLaunch launch = ExpectedLaunch(text, seed);
    const CompiledKernel compiled = CompileKernel(text, chip);
    ASSERT_EQ(compiled.code, E_SC_OK);
    ASSERT_EQ(RunKernel(compiled.object, chip, launch), "");
  }
}

// Each option changes the code, none what it computes. Nor does a debugger's support.
TEST(RandomKernels, ComputeTheSameWithAnyOptions) {
  // In the last one, a value that is needed behind a call comes there from one place.
  std::vector<uint32_t> seeds(300);
  std::iota(seeds.begin(), seeds.end(), 201);
  seeds.push_back(2582);
  for (const uint32_t seed : seeds) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    const auto chip = static_cast<TargetChip>(SCCHIP_VESSA + seed % 3);
    std::mt19937 random(~seed);
    CompileSettings settings;
    for (int option = 0; option < SCOption_COUNT; ++option)
      if (random() % 3 == 0) settings.options.push_back(static_cast<SCOption>(option));
    if (seed % 2 == 0) settings.stageFlags = SCCLIENT_DEBUG_SUPPORT;
    const std::string text = RandomKernel(seed, false).Text();
    const CompiledKernel compiled = CompileKernel(text, chip, settings);
    ASSERT_EQ(compiled.code, E_SC_OK);
    ASSERT_EQ(RunKernel(compiled.object, chip, ExpectedLaunch(text, seed)), "");
  }
}

// With few registers values have to go to memory and to lanes.
TEST(RandomKernels, ComputeTheSameWithFewRegisters) {
  // In the last two, lanes wait on a stack of 24 scalar registers for a division and for private memory.
  std::vector<uint32_t> seeds(30);
  std::iota(seeds.begin(), seeds.end(), 1);
  seeds.insert(seeds.end(), {1006, 1075});
  const struct {
    uint32_t vectors, scalars;
  } limits[] = {{24, 102}, {16, 102}, {12, 102}, {256, 40}, {16, 40}};
  uint32_t refused = 0;
  for (const uint32_t seed : seeds) {
    const auto chip = static_cast<TargetChip>(SCCHIP_VESSA + seed % 3);
    const std::string text = RandomKernel(seed, chip != SCCHIP_VESSA, 20).Text();
    const KernelLaunch launch = ExpectedLaunch(text, seed);
    for (const auto& limit : limits) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", " + std::to_string(limit.vectors) + " vector and " +
                   std::to_string(limit.scalars) + " scalar registers");
      const CompiledKernel compiled = CompileKernel(text, chip, {{}, limit.vectors, limit.scalars});
      refused += compiled.code == E_SC_OUT_OF_REGISTERS;
      if (compiled.code == E_SC_OUT_OF_REGISTERS) continue;
      ASSERT_EQ(compiled.code, E_SC_OK);
      EXPECT_LE(compiled.record.common.NumVgprs, limit.vectors);
      EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
    }
  }
  EXPECT_EQ(refused, 0u);
}

}  // namespace
