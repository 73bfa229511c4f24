#include <gtest/gtest.h>

#include "../graph.h"

namespace ilc {
namespace {

TEST(OlderTarget, SharesTheClientsRegistersAmongAGroupsWaves) {
  const struct {
    uint32_t registers, clauseRegisters, wave;
    int32_t groupSize;
    int32_t temps;  // 0: there are too few
  } kCases[] = {
      {128, 2, 64, 0, 124},   {248, 4, 64, 64, 122}, {248, 4, 64, 65, 122}, {248, 4, 64, 256, 62},
      {256, 0, 64, 1024, 16}, {248, 4, 32, 256, 31}, {15, 4, 64, 1024, 0},  {0, 0, 64, 64, 0},
  };
  for (const auto& c : kCases) {
    SCDovrCompileState client = {};
    client.gprLimit = c.registers;
    client.clauseTempLimit = c.clauseRegisters;
    client.wavefrontSize = c.wave;
    TestCompiler compiler;
    CFG cfg(compiler.get(), NewHwLimits(SCCHIP_LARROW, compiler.get(), &client), &compiler->irArena);
    cfg.compute.flatGroupSize = c.groupSize;
    if (c.temps == 0) {
      EXPECT_THROW(cfg.chip->Registers(&cfg), CompileError) << c.registers;
      continue;
    }
    const RegisterFile file = cfg.chip->Registers(&cfg);
    EXPECT_EQ(file.temps, c.temps) << c.registers << " " << c.groupSize;
    EXPECT_EQ(file.clauseTemps, static_cast<int32_t>(c.clauseRegisters));
  }
}

}  // namespace
}  // namespace ilc
