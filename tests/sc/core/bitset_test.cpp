#include "sc/core/bitset.h"

#include <gtest/gtest.h>

#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(ScFirstClearRun, FindsAlignedRuns) {
  TestCompiler c;
  BitSet set(&c->passArena, 74);
  set.AddRun(0, 33);
  set.Add(35);
  set.Add(66);
  const struct {
    uint32_t from, count, alignment;
    int32_t found;
  } cases[] = {
      {0, 1, 0, 33},  {0, 2, 1, 33},  {0, 2, 2, 36},  {0, 3, 1, 36},  {34, 1, 1, 34},
      {40, 4, 4, 40}, {64, 2, 2, 64}, {64, 7, 1, 67}, {64, 8, 1, -1}, {0, 4, 64, -1},
      {73, 1, 1, 73}, {74, 1, 1, -1}, {0, 75, 1, -1},
  };
  for (const auto& test : cases)
    EXPECT_EQ(FirstClearRunAfter(set, test.from, test.count, test.alignment), test.found)
        << test.from << " " << test.count << " " << test.alignment;
}

}  // namespace
