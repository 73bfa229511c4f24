#include "llvm_ext/support/tools.h"

#include <gtest/gtest.h>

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
