// What combining is told about the terms of a sum is what LLVM would find.
#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "program.h"

namespace llvm {

// The linker's names for LLVM's own functions, which others stand in front of.
#define KCL_CONTEXT "PNS_15AssumptionCacheEPKNS_11InstructionEPKNS_13DominatorTreeE"
bool stockApart(const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*,
                const DominatorTree*,
                bool) asm("__real__ZN4llvm19haveNoCommonBitsSetEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT
                          "b");
OverflowResult
stockSigned(const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*, const DominatorTree*) asm(
    "__real__ZN4llvm27computeOverflowForSignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT);
OverflowResult stockUnsigned(
    const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*, const DominatorTree*,
    bool) asm("__real__ZN4llvm29computeOverflowForUnsignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT
              "b");

}  // namespace llvm

using namespace llvm;

namespace {

constexpr char kTerms[] = R"(
declare void @llvm.assume(i1)
define i32 @program(i32 %x, i32 %y, i8 %b, i16 %s) {
  ASSUMPTION
  %byte = zext i8 %b to i32
  %short = sext i16 %s to i32
  %low = and i32 %x, 65535
  %high = shl i32 %y, 16
  %half = lshr i32 %x, 1
  %not = xor i32 %x, -1
  %rest = and i32 %not, %y
  %both = and i32 %x, %y
  %other = xor i32 %both, %y
  %negative = or i32 %x, -2147483648
  %sum = add i32 %byte, %low
  %bits = add i32 %short, %short
  %scaled = mul i32 %half, 2
  %rotated = or i32 %half, %high
  ret i32 %x
})";

class SumBits : public testing::TestWithParam<const char*> {};

TEST_P(SumBits, AreThoseThatLlvmFinds) {
  Program program(with(kTerms, "ASSUMPTION", GetParam()));
  Function& function = *program.module().getFunction("program");
  const DataLayout& layout = program.module().getDataLayout();
  AssumptionCache assumptions(function);
  const DominatorTree dominators(function);
  const Instruction* const sum = function.getEntryBlock().getTerminator();
  std::vector<const Value*> terms = {function.getArg(0), function.getArg(1),
                                     ConstantInt::get(function.getReturnType(), 5)};
  for (const Instruction& term : instructions(function))
    if (term.getType() == function.getReturnType()) terms.push_back(&term);
  std::set<int> answers;
  for (const Value* a : terms) {
    for (const Value* b : terms) {
      SCOPED_TRACE(a->getName().str() + " + " + b->getName().str());
      const bool areApart = haveNoCommonBitsSet(a, b, layout, &assumptions, sum, &dominators);
      EXPECT_EQ(areApart, stockApart(a, b, layout, &assumptions, sum, &dominators, true));
      const OverflowResult asSigned =
          computeOverflowForSignedAdd(a, b, layout, &assumptions, sum, &dominators);
      EXPECT_EQ(asSigned, stockSigned(a, b, layout, &assumptions, sum, &dominators));
      const OverflowResult asUnsigned =
          computeOverflowForUnsignedAdd(a, b, layout, &assumptions, sum, &dominators);
      EXPECT_EQ(asUnsigned, stockUnsigned(a, b, layout, &assumptions, sum, &dominators, true));
      answers.insert({areApart, 10 + static_cast<int>(asSigned), 20 + static_cast<int>(asUnsigned)});
    }
  }
  EXPECT_GE(answers.size(), 7u);  // or the terms tell too little
}

INSTANTIATE_TEST_SUITE_P(Terms, SumBits,
                         testing::Values("",
                                         "%small = icmp ult i32 %x, 100\n"
                                         "  call void @llvm.assume(i1 %small)"));

}  // namespace
