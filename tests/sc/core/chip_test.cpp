#include "sc/core/chip.h"

#include <gtest/gtest.h>

#include <iterator>

#include "sc/client.h"

using namespace sc;

namespace {

TEST(ScChips, ComeFromFamilyAndRevision) {
  const struct {
    uint32_t family, revision, set;
  } cases[] = {{70, 9, 1},     {72, 41, 3},    {72, 61, 2},   {75, 0, 5},   {81, 20, 4},   {81, 21, 6},
               {85, 1, 6},     {95, 1, 7},     {100, 19, 9},  {100, 20, 7}, {100, 80, 9},  {105, 0, 10},
               {110, 0, 11},   {120, 0, 12},   {125, 40, 12}, {130, 1, 13}, {135, 32, 13}, {135, 33, 14},
               {135, 254, 14}, {135, 255, 13}, {136, 0, 0}};
  for (const auto& test : cases)
    EXPECT_EQ(SCGetInstructionSet(test.family, test.revision), test.set)
        << test.family << " " << test.revision;
}

TEST(ScChips, HaveARow) {
  const int chips[] = {0, 5, 6, 8, 9, 7, 10, 11, 14, 15, 16, 17, 18, 19, 20, 0};  // by instruction set
  for (uint32_t set = 0; set < std::size(chips); ++set)
    EXPECT_EQ(FactsOfInstructionSet(set).chip, chips[set]) << set;
  EXPECT_STREQ(FactsOf(SCCHIP_MOVELL).name, "Movell");
  EXPECT_STREQ(FactsOf(static_cast<TargetChip>(23)).name, "None");
  EXPECT_STREQ(FactsOf(static_cast<TargetChip>(-1)).name, "None");
}

}  // namespace
