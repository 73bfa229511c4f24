// What combining is told about the terms of a sum is what LLVM would find.
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/ValueSymbolTable.h"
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
declare void @use(i32)
define void @program(i32 %x, i32 %y, i8 %b, i16 %s) {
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
  %bits = add i32 %short, %short
  %scaled = mul i32 %half, 2
  %rotated = or i32 %half, %high
  SUMS
  ret void
})";

class SumBits : public testing::TestWithParam<const char*> {};

TEST_P(SumBits, AreThoseThatLlvmFinds) {
  const char* const terms[] = {"x",    "y",    "byte",  "short",    "low",  "high",   "half",   "not",
                               "rest", "both", "other", "negative", "bits", "scaled", "rotated"};
  std::string sums;
  for (const std::string a : terms)
    for (const std::string b : terms)
      sums += "%" + a + "." + b + " = add i32 %" + a + ", %" + b + "\n" + "call void @use(i32 %" + a + "." +
              b + ")\n";
  Program program(with(with(kTerms, "ASSUMPTION", GetParam()), "SUMS", sums));
  program.run("instcombine");
  Function& function = *program.module().getFunction("program");
  const DataLayout& layout = program.module().getDataLayout();
  AssumptionCache assumptions(function);
  const DominatorTree dominators(function);
  std::set<int> answers;
  for (const Instruction& instruction : instructions(function)) {
    const auto* const sum = dyn_cast<AddOperator>(&instruction);
    if (!sum) continue;
    SCOPED_TRACE(sum->getName().str());
    const Value *const a = sum->getOperand(0), *const b = sum->getOperand(1);
    EXPECT_FALSE(stockApart(a, b, layout, &assumptions, &instruction, &dominators, true));
    EXPECT_EQ(sum->hasNoSignedWrap(), stockSigned(a, b, layout, &assumptions, &instruction, &dominators) ==
                                          OverflowResult::NeverOverflows);
    EXPECT_EQ(sum->hasNoUnsignedWrap(), stockUnsigned(a, b, layout, &assumptions, &instruction, &dominators,
                                                      true) == OverflowResult::NeverOverflows);
    answers.insert(sum->hasNoSignedWrap() << 1 | sum->hasNoUnsignedWrap());
  }
  EXPECT_GE(answers.size(), 3u);  // or the terms tell too little
}

INSTANTIATE_TEST_SUITE_P(Terms, SumBits,
                         testing::Values("",
                                         "%small = icmp ult i32 %x, 100\n"
                                         "  call void @llvm.assume(i1 %small)"));

// The same addresses may be those of other values when the next one asks.
TEST(SumBits, AreForgottenWithTheQuestion) {
  Program program(with(with(kTerms, "ASSUMPTION", ""), "SUMS", ""));
  Function& function = *program.module().getFunction("program");
  const DataLayout& layout = program.module().getDataLayout();
  const Instruction* const end = function.getEntryBlock().getTerminator();
  auto& low = cast<Instruction>(*function.getValueSymbolTable()->lookup("low"));
  EXPECT_FALSE(haveNoCommonBitsSet(&low, &low, layout, nullptr, end));
  low.setOperand(1, ConstantInt::getSigned(low.getType(), -1));
  EXPECT_EQ(computeOverflowForSignedAdd(&low, &low, layout, nullptr, end, nullptr),
            OverflowResult::MayOverflow);
}

}  // namespace
