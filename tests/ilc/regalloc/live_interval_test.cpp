/*
 * Checks live intervals on their own, without a program: how ranges are merged, how two intervals
 * become one and are sorted, and how a table finds one that has moved.
 */
#include "ilc/regalloc/live_interval.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

class Intervals : public testing::Test {
 protected:
  // The graph must be declared first, since members are made in this order and both instructions
  // are made in it. They only serve to tell owners apart.
  TestGraph graph{sc::SCCHIP_LARROW};
  const IRInst* const a = NewIRInst(IrMovFloat, graph.get());
  const IRInst* const b = NewIRInst(IrMovFloat, graph.get());
};

// The start 3 comes from the constructor. Though nothing covers 8, an interval that isn't physical
// becomes one range from its first start to its last end.
TEST_F(Intervals, BecomeOneRange) {
  LiveInterval interval(a, 3);
  for (const IntervalRange& range : {IntervalRange{9, 20}, {10, 15}, {5, 7}}) interval.Add(range);
  interval.SortAndMergeRanges();
  EXPECT_EQ(interval.ranges(), (std::vector<IntervalRange>{{3, 20, a}}));
}

// 1 to 4 and 5 to 8 are neighbours of one owner and merge, while the free 9 keeps 10 to 12 apart.
// 12 and 13 touch but have different owners. The range without an instruction joins the one before
// it, across the gap.
TEST_F(Intervals, KeepTheGapsOfAssignedRegisters) {
  LiveInterval interval;
  interval.isPhysical = true;
  for (const IntervalRange& range : {IntervalRange{10, 12, a}, {1, 4, a}, {5, 8, a}, {13, 14, b}, {20, 21}})
    interval.Add(range);
  interval.SortAndMergeRanges();
  EXPECT_EQ(interval.ranges(), (std::vector<IntervalRange>{{1, 8, a}, {10, 12, a}, {13, 21, b}}));
}

TEST_F(Intervals, JoinAndAreSorted) {
  LiveInterval first(a, 12), second(b, 4), third(a, 8);
  second.Add({30, 31, b});
  // The joined interval takes the earlier start 4 and the later end 31, and both instructions. The
  // emptied one has no start, and is sorted behind those that begin at 4 and 8.
  first.Join(&second);
  EXPECT_TRUE(first.isJoined() && second.ranges().empty());
  EXPECT_EQ(first.ranges(), (std::vector<IntervalRange>{{4, 31, a}}));
  EXPECT_EQ(first.insts().size(), 2u);
  std::vector<LiveInterval*> all = {&second, &third, &first};
  SortIntervals(&all);
  EXPECT_EQ(all, (std::vector<LiveInterval*>{&first, &third, &second}));
}

TEST_F(Intervals, AreFoundWhereTheyMoved) {
  LiveInterval own(a, 1), other(b, 2);
  own.channelSlot = 5;
  other.channelSlot = 8;
  // Place 4 holds an interval whose slot is 8, so Find(4) follows the second list to place 5. A
  // number beyond the table gives null.
  const IntervalTable table = {{nullptr, nullptr, nullptr, nullptr, &other, &own}, {0, 0, 0, 0, 5}};
  EXPECT_EQ(table.Find(5), &own);
  EXPECT_EQ(table.Find(4), &own);  // its place holds another register's
  EXPECT_EQ(table.Find(100), nullptr);
}

}  // namespace
}  // namespace ilc
