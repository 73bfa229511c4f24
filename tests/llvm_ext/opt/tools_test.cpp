#include "llvm_ext/support/tools.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <future>
#include <thread>

#include "llvm/IR/LLVMContext.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/options.h"

namespace {

struct Probe : llvm::Tool {
  using Plan = int;
  explicit Probe(int plan) : plan(plan), number(++made) {}
  const int plan;
  const int number;
  static inline int made = 0;
};

int numberFor(llvm::LLVMContext& context, int plan) {
  llvm::Module module("m", context);
  return llvm::useTool<Probe>(module, plan, [](Probe& probe) { return probe.number; });
}

}  // namespace

TEST(Tools, ServeTheirContextAndThenTheNext) {
  llvm::OwnedContext first = llvm::createContext();
  const llvm::OwnedContext other = llvm::createContext();
  const int number = numberFor(*first, 1);
  EXPECT_EQ(numberFor(*first, 1), number);
  EXPECT_NE(numberFor(*first, 2), number);
  EXPECT_NE(numberFor(*other, 1), number);
  first.reset();
  EXPECT_EQ(numberFor(*llvm::createContext(), 1), number);
}

TEST(Tools, AreNotSharedWhileOptionsAreChanged) {
  const llvm::OwnedContext context = llvm::createContext();
  const int number = numberFor(*context, 3);
  {
    const llvm::OptionScope scope({"-disable-inlining"});
    EXPECT_NE(numberFor(*context, 3), number);
  }
  EXPECT_EQ(numberFor(*context, 3), number);
}

// It has only the thread that forked it.
TEST(Tools, ServeAChildThatIsForkedWhileAnotherThreadTakesOne) {
  numberFor(*llvm::createContext(), 4);
  std::promise<void> looks;
  std::thread other([&] {
    llvm::takeIdleTool(*llvm::createContext(), [&](const llvm::Tool&) {
      looks.set_value();
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      return true;
    });
  });
  looks.get_future().wait();
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    numberFor(*llvm::createContext(), 4);
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  other.join();
}
