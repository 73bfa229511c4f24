/*
 * Checks what ControlDirectivesManager concludes from the sizes and limits set on it. Each test
 * starts with a fresh object, and most questions go through Ask, which turns a bool with an output
 * parameter into an optional.
 */
#include "sc/brig/control_directives.h"

#include <gtest/gtest.h>

#include <optional>

using namespace sc;

namespace {

using Controls = ControlDirectivesManager;

// The answer to a question about a dimension, if the controls have one.
std::optional<uint32_t> Ask(const Controls& controls, bool (Controls::*question)(uint32_t, uint32_t*) const,
                            uint32_t dim) {
  uint32_t value = 0;
  if (!(controls.*question)(dim, &value)) return {};
  return value;
}

// Dimensions count from 0, so requiring two of them fixes the third at 1 and says nothing about
// the second.
TEST(ControlDirectives, MissingDimensionsHaveTheSizeOne) {
  Controls controls;
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredGridSize, 2), std::nullopt);
  controls.SetRequiredDim(2);
  for (const auto question : {&Controls::IsRequiredGridSize, &Controls::IsRequiredWorkgroupSize,
                              &Controls::IsRequiredGridGroups, &Controls::IsRequiredCurrentWorkgroupSize}) {
    EXPECT_EQ(Ask(controls, question, 1), std::nullopt);
    EXPECT_EQ(Ask(controls, question, 2), 1u);
  }
}

// A grid of 100 in groups of 64 needs two groups, the last with only 36 items, so the current size
// isn't fixed. 128 divides evenly and leaves 64.
TEST(ControlDirectives, PartialGroupsLeaveTheirSizeOpen) {
  Controls controls;
  controls.SetRequiredGridSize(100, 128, 1);
  controls.SetRequiredWorkgroupSize(64, 64, 0);
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredGridGroups, 0), 2u);
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredGridGroups, 1), 2u);
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredCurrentWorkgroupSize, 0), std::nullopt);
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredCurrentWorkgroupSize, 1), 64u);
  // No size at all.
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredGridGroups, 2), std::nullopt);
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredCurrentWorkgroupSize, 2), std::nullopt);
  controls.SetRequireNoPartialWorkgroups();
  EXPECT_EQ(Ask(controls, &Controls::IsRequiredCurrentWorkgroupSize, 0), 64u);
}

// The limit becomes 16 * 8 * 2 = 256, in place of the 1000 set before.
TEST(ControlDirectives, SizesOfAllDimensionsOutweighFlatOnes) {
  Controls controls;
  controls.SetMaxFlatWorkgroupSize(1000);
  uint32_t size = 0;
  EXPECT_TRUE(controls.IsMaxFlatWorkgroupSize(&size));
  EXPECT_EQ(size, 1000u);
  controls.SetRequiredWorkgroupSize(16, 8, 2);
  EXPECT_TRUE(controls.IsMaxFlatWorkgroupSize(&size));
  EXPECT_EQ(size, 256u);
}

}  // namespace
