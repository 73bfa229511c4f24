/*
 * Checks that runGuarded returns false when its body faults or overflows the stack, returns true
 * when the body ends, and lets exceptions through. The later tests install SIGSEGV handlers of
 * their own and check that a guarded call leaves them in force afterwards.
 */
#include "support/fault_guard.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <cstdint>
#include <stdexcept>

namespace {

volatile int* const nowhere = reinterpret_cast<int*>(4096);  // no memory lies there
volatile sig_atomic_t signalsOfHost = 0;

// Deeper than any stack.
int recurse(uint64_t depth) {
  volatile char frame[4096] = {};
  // The frame is read after the inner call returns, so the recursion can't become a loop that uses
  // no stack.
  return depth == 0 ? 0 : recurse(depth - 1) + frame[0];
}

}  // namespace

TEST(FaultGuard, LeavesABodyThatReadsWhereNothingIs) {
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(kcl::runGuarded([] { *nowhere = 1; }));
  bool isInnerLeft = false;
  EXPECT_TRUE(kcl::runGuarded([&] { isInnerLeft = !kcl::runGuarded([] { *nowhere = 1; }); }));
  EXPECT_TRUE(isInnerLeft);
  EXPECT_THROW(kcl::runGuarded([] { throw std::runtime_error("passes"); }), std::runtime_error);
}

TEST(FaultGuard, LeavesARecursionWithoutEnd) {
  EXPECT_FALSE(kcl::runGuarded([] { recurse(UINT64_MAX); }));
}

TEST(FaultGuard, KeepsTheHandlersOfTheHost) {
  struct sigaction own = {}, before, after;
  own.sa_handler = [](int) { signalsOfHost = signalsOfHost + 1; };
  sigaction(SIGSEGV, &own, &before);
  EXPECT_TRUE(kcl::runGuarded([] { raise(SIGSEGV); }));
  EXPECT_EQ(signalsOfHost, 1);
  EXPECT_FALSE(kcl::runGuarded([] { *nowhere = 1; }));
  EXPECT_EQ(signalsOfHost, 1);
  sigaction(SIGSEGV, &before, &after);
  EXPECT_EQ(after.sa_handler, own.sa_handler);
  // Runs in a child process: once the guard is left, the default action must be back, so the last
  // write kills the child.
  EXPECT_EXIT((signal(SIGSEGV, SIG_DFL), kcl::runGuarded([] { *nowhere = 1; }), *nowhere = 1),
              testing::KilledBySignal(SIGSEGV), "");
}

TEST(FaultGuard, CallsAHandlerOnceThatAsksForIt) {
  const auto faultTwice = [] {
    struct sigaction once = {};
    once.sa_handler = [](int) { signalsOfHost = signalsOfHost + 1; };
    once.sa_flags = SA_RESETHAND;
    sigaction(SIGSEGV, &once, nullptr);
    kcl::runGuarded([] {
      // SA_RESETHAND restores the default action at the first signal, so the second one must kill.
      for (int i = 0; i < 2; ++i) raise(SIGSEGV);
    });
  };
  EXPECT_EXIT(faultTwice(), testing::KilledBySignal(SIGSEGV), "");
}
