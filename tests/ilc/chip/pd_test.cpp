#include <gtest/gtest.h>

#include "../graph.h"

namespace ilc {
namespace {

TEST(PdTarget, ShiftsAndClampsWhatItCan) {
  constexpr uint32_t kNoOptions[4] = {};
  TestGraph graph;
  graph.compiler->options.SetOptFlagsWithDriver(kNoOptions, SCOPTMODE_IL);
  const HwLimits& chip = *graph->chip;
  const struct {
    Op op;
    int shift;
    bool shifts, clamps;
  } kCases[] = {
      {IrMulFloat, 2, true, true},    {IrMulFloat, -1, true, true}, {IrMulFloat, 3, false, true},
      {IrMulFloat, -2, false, true},  {IrFMA, 1, false, true},      {IrAddInt, 1, false, false},
      {IrAddInt, 0, true, false},     {IrAddFlt64, 1, false, true}, {IrFREXP64, 1, false, false},
      {IrInterpXY, -1, false, false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(chip.IsLegalResultShift(c.shift, c.op), c.shifts) << c.op << " " << c.shift;
    EXPECT_EQ(chip.IsLegalResultClamp(c.op), c.clamps) << c.op;
  }
  EXPECT_TRUE(chip.IsLegalResultShift(1, IrMulAddFloat));
  const uint32_t fused[4] = {0, 0, 1u << (SCOption_USE_FMA_FOR_MAD - 64), 0};
  graph.compiler->options.SetOptFlagsWithDriver(fused, SCOPTMODE_IL);
  EXPECT_FALSE(chip.IsLegalResultShift(1, IrMulAddFloat));
}

}  // namespace
}  // namespace ilc
