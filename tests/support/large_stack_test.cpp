/*
 * Checks which thread work runs on, and that results and exceptions cross between threads.
 * threadOf hands a runner a callback that records the thread it runs on, and the tests compare
 * those ids. The callbacks write to locals of their caller, so a runner must have finished its
 * callback before it returns.
 */
#include "support/large_stack.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

namespace {

std::thread::id threadOf(void (*runner)(const std::function<void()>&)) {
  std::thread::id id;
  runner([&] { id = std::this_thread::get_id(); });
  return id;
}

// Deeper than any host's stack.
int recurse(int depth) {
  volatile char frame[1024] = {};
  // Each level adds 1, so the result equals the depth only if every level came back.
  return depth == 0 ? 0 : recurse(depth - 1) + frame[0] + 1;
}

}  // namespace

TEST(LargeStack, HoldsDeepRecursionAndHandsWorkBack) {
  const std::thread::id own = std::this_thread::get_id();
  std::thread::id callback, nested;
  int depth = 0;
  kcl::runOnLargeStack([&] {
    // 20480 frames of at least 1 KiB each need 20 MiB or more.
    depth = recurse(20 << 10);
    // Callbacks nested through a further thread must still end up on the outermost caller's
    // thread.
    kcl::runOnNewThread(
        [&] { kcl::runOnCallersThread([&] { callback = threadOf(kcl::runOnCallersThread); }); });
    nested = threadOf(kcl::runOnLargeStack);
    EXPECT_EQ(nested, std::this_thread::get_id());
  });
  EXPECT_EQ(depth, 20 << 10);
  EXPECT_EQ(callback, own);
  EXPECT_NE(nested, own);
}

TEST(LargeStack, IsSharedWithinAScope) {
  const kcl::LargeStackScope scope;
  const std::thread::id first = threadOf(kcl::runOnLargeStack);
  EXPECT_EQ(threadOf(kcl::runOnLargeStack), first);
  kcl::runOnLargeStack([&] {
    EXPECT_NE(threadOf(kcl::runOnNewThread), first);
    // The thread is at work, so a callback's own calls get another.
    kcl::runOnCallersThread([&] { EXPECT_NE(threadOf(kcl::runOnLargeStack), first); });
  });
}

TEST(LargeStack, PassesExceptionsOnInBothDirections) {
  const kcl::LargeStackScope scope;
  const auto fail = [] { throw std::runtime_error("reason"); };
  EXPECT_THROW(kcl::runOnLargeStack(fail), std::runtime_error);
  bool caught = false;
  kcl::runOnLargeStack([&] {
    try {
      kcl::runOnCallersThread(fail);
    } catch (const std::runtime_error&) {
      caught = true;
    }
  });
  EXPECT_TRUE(caught);
}
