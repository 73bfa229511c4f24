/*
 * Pins down three estimates with tables of figures and expected answers: the groups that a mix of
 * operations fills, whether a shader is likely bound by its exports, and whether a block is likely
 * to need many registers. Several rows differ in a single figure, so that they enclose a
 * threshold.
 */
#include "ilc/sched/metrics.h"

#include <gtest/gtest.h>

namespace ilc {
namespace {

TEST(SlotUse, TellsHowManyGroupsAreFilled) {
  // The heights fit four slots for each of the first figure and one for each of the next two,
  // divided by five slots, or four with false, and rounded down: (10 * 4 + 2 + 20) / 5 = 12. The
  // first two figures are lower bounds, as in {2, 3, 3}, where 14 / 5 gives 2 but the answer is 3.
  constexpr struct {
    SlotUse use;
    int height;
  } kCases[] = {{{10, 2, 3}, 10}, {{10, 2, 20}, 12},       {{2, 3, 3}, 3},
                {{0, 0, 10}, 2},  {{10, 0, 3, false}, 10}, {{3, 0, 10, false}, 5}};
  for (const auto& c : kCases) EXPECT_EQ(c.use.ComputeResourceHeight(), c.height) << c.use.vectors;
}

TEST(ExportBound, IsWhatDoesLittleElse) {
  // Raising the first figure from 25 to 40 is enough to turn the answer.
  EXPECT_TRUE(LikelyExportBound(25, 3, 2));
  EXPECT_FALSE(LikelyExportBound(40, 3, 2));
  EXPECT_FALSE(LikelyExportBound(10, 8, 2));
  EXPECT_TRUE(LikelyExportBound(150, 0, 12));
  EXPECT_FALSE(LikelyExportBound(1, 0, 0));
}

TEST(RegisterPressure, IsGuessedFromABlocksFigures) {
  const struct {
    const char* name;
    ShaderType type;
    int registers;
    BlockFigures block;  // fetches at once, path, slots, inputs, fetches
    bool isHigh;
  } kCases[] = {
      {"a long block", ShaderType::Compute, 124, {0, 10, 95, 0, 0}, true},
      {"that isn't long without t", ShaderType::Compute, 124, {0, 10, 95, 0, 0, false}, false},
      {"many fetches and inputs", ShaderType::Compute, 124, {9, 10, 50, 9, 9}, true},
      {"one less", ShaderType::Compute, 124, {8, 10, 50, 9, 9}, false},
      {"fetches between few operations", ShaderType::Pixel, 124, {0, 50, 40, 0, 20}, true},
      {"an empty block", ShaderType::Pixel, 80, {}, false},
      {"wide blocks of pixels", ShaderType::Pixel, 80, {20, 4, 200, 10, 1}, true},
      {"short paths", ShaderType::Geometry, 124, {2, 15, 200, 0, 2}, false},
      {"operations beside a path", ShaderType::Geometry, 124, {2, 16, 200, 0, 2}, true},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(LikelyHighRegisterPressure(c.block, c.type, c.registers), c.isHigh) << c.name;
}

}  // namespace
}  // namespace ilc
