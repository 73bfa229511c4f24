/*
 * Plays failures to RetryManager and checks what it gives up before the next attempt, and when it
 * refuses another. DecideOnRetry changes the mode with each call, so the order of calls within one
 * manager matters, and each kind of failure starts with a new one.
 */
#include <gtest/gtest.h>

#include <array>

#include "ilc/compiler.h"
#include "ilc/ir/give_up.h"

namespace ilc {
namespace {

TEST(Attempts, LeaveOutWhatMayHaveFailed) {
  sc::Options options;
  options.InitTargetOptFlags(sc::SCCHIP_LARROW);
  RetryManager groups(options, true);
  // The schedule goes down one step for each failure, first to WithoutPlaces and then to Plain,
  // here even with two different errors.
  EXPECT_TRUE(groups.DecideOnRetry(sc::SCERR_OUT_OF_REGISTERS));
  EXPECT_EQ(groups.mode().schedule, CompileMode::WithoutPlaces);
  EXPECT_TRUE(groups.DecideOnRetry(sc::SCERR_INTERNAL));
  EXPECT_EQ(groups.mode().schedule, CompileMode::Plain);

  // Then the optimiser does less and less.
  options.SetOptFlagsWithDriver(std::array<uint32_t, 4>().data(), sc::SCOPTMODE_IL);
  // Both flags must be on at first, or the checks in the loop would show nothing.
  ASSERT_TRUE(options.IsOn(sc::SCFLAG_CODE_MOTION) && options.IsOn(sc::SCFLAG_SIMPLIFY));
  int attempts = 0;
  while (groups.DecideOnRetry(sc::SCERR_OUT_OF_REGISTERS)) {
    groups.Restrict(options);
    EXPECT_FALSE(options.IsOn(sc::SCFLAG_CODE_MOTION));
    // The count is raised within the check: simplifying stays on for attempts 1 to 6 and is off in
    // the 7th, after which no further attempt is granted.
    EXPECT_EQ(options.IsOn(sc::SCFLAG_SIMPLIFY), ++attempts < 7);
  }
  EXPECT_EQ(attempts, 7);

  RetryManager arrays(options, true);
  EXPECT_TRUE(arrays.DecideOnRetry(kArraysTakeRegisters));
  EXPECT_FALSE(arrays.mode().arraysInRegisters);
  // Only the arrays are given up; the schedule stays as it was.
  EXPECT_EQ(arrays.mode().schedule, CompileMode::Full);

  RetryManager unrolled(options, true);
  EXPECT_TRUE(unrolled.DecideOnRetry(kLoopsTakeRegisters));
  EXPECT_FALSE(unrolled.mode().unrollsLoops);
  // Loops can be left as they are only once, so the same failure again is final.
  EXPECT_FALSE(unrolled.DecideOnRetry(kLoopsTakeRegisters));

  RetryManager loops(options, true);
  EXPECT_TRUE(loops.DecideOnRetry(sc::SCERR_IF_NESTING));
  EXPECT_FALSE(loops.mode().countsLoops);
  // Both nesting errors share one remedy, which the first has used up.
  EXPECT_FALSE(loops.DecideOnRetry(sc::SCERR_LOOP_NESTING));

  EXPECT_FALSE(RetryManager(options, true).DecideOnRetry(sc::SCERR_BAD_PROGRAM));

  RetryManager calls(options, false);
  EXPECT_FALSE(calls.DecideOnRetry(sc::SCERR_OUT_OF_REGISTERS));
  // Without calls there is nothing to change. Once they are noted, one more attempt is granted,
  // which inlines them and may be long.
  calls.NoteCalls(true);
  EXPECT_TRUE(calls.DecideOnRetry(sc::SCERR_OUT_OF_REGISTERS));
  EXPECT_TRUE(calls.mode().inlineCalls && calls.mode().mayBeLong);
  EXPECT_FALSE(calls.DecideOnRetry(sc::SCERR_OUT_OF_REGISTERS));
}

}  // namespace
}  // namespace ilc
