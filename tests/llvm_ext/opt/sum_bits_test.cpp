// What the library answers at once about sums is what LLVM finds out.
#include <gtest/gtest.h>

#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/KnownBits.h"
#include "program.h"

namespace llvm {

// LLVM's own functions, behind the library's.
#define KCL_PLACE "PNS_15AssumptionCacheEPKNS_11InstructionEPKNS_13DominatorTreeE"
#define KCL_TERMS "PKNS_5ValueES2_RKNS_10DataLayoutE"
bool stockNoCommonBits(const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*,
                       const DominatorTree*,
                       bool) asm("__real__ZN4llvm19haveNoCommonBitsSetE" KCL_TERMS KCL_PLACE "b");
OverflowResult stockSignedSum(
    const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*,
    const DominatorTree*) asm("__real__ZN4llvm27computeOverflowForSignedAddE" KCL_TERMS KCL_PLACE);
OverflowResult stockUnsignedSum(
    const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*, const DominatorTree*,
    bool) asm("__real__ZN4llvm29computeOverflowForUnsignedAddE" KCL_TERMS KCL_PLACE "b");
void stockKnownBits(
    const Value*, KnownBits&, const DataLayout&, unsigned, AssumptionCache*, const Instruction*,
    const DominatorTree*, OptimizationRemarkEmitter*,
    bool) asm("__real__ZN4llvm16computeKnownBitsEPKNS_5ValueERNS_9KnownBitsERKNS_10DataLayoutEj" KCL_PLACE
              "PNS_25OptimizationRemarkEmitterEb");

}  // namespace llvm

namespace {

// Little is known of some of these, and LLVM finds out more of others than meets the eye.
constexpr char kSource[] = R"(
declare i32 @any(i32)
declare i32 @same(i32 returned)
declare i32 @llvm.fshl.i32(i32, i32, i32)
declare void @llvm.assume(i1)
define void @program(i32 %x, i32 %y, i32* %p) {
  %loaded = load i32, i32* %p
  %small = load i32, i32* %p, !range !0
  %sum = add i32 %x, %loaded
  %next = add i32 %x, 1
  %signed = add nsw i32 %small, 1
  %above = add nuw i32 %x, 100
  %difference = sub i32 %small, %y
  %even = shl i32 %x, 1
  %both = and i32 %x, %y
  %last = and i32 %x, %next
  %rest = xor i32 %both, %y
  %not = xor i32 %x, -1
  %others = and i32 %y, %not
  %odd = or i32 %even, 1
  %either = or i32 %x, %y
  %neither = xor i32 %either, -1
  %bit = and i32 %x, 1
  %zero = lshr i32 %bit, 1
  %turned = call i32 @llvm.fshl.i32(i32 %sum, i32 %sum, i32 7)
  %joined = call i32 @llvm.fshl.i32(i32 %bit, i32 %x, i32 8)
  %far = call i32 @any(i32 %x)
  %near = call i32 @same(i32 %bit)
  %s1 = xor i32 %odd, %bit
  %s2 = add i32 %s1, %even
  %s3 = xor i32 %s2, %zero
  %s4 = add i32 %s3, 4
  %s5 = xor i32 %s4, %even
  %s6 = sub i32 %s5, %s4
  %s7 = and i32 %s6, %s5
  %s8 = or i32 %s7, %s3
  ret void
}
!0 = !{i32 0, i32 10})";

void compareAll(const std::string& source) {
  using namespace llvm;
  Program program(source);
  Function& function = *program.module().getFunction("program");
  const DataLayout& layout = program.module().getDataLayout();
  const DominatorTree dominators(function);
  AssumptionCache assumptions(function);
  const Instruction* const end = function.back().getTerminator();
  std::vector<const Value*> values;
  for (int constant : {0, 1, -4})
    values.push_back(ConstantInt::get(end->getContext(), APInt(32, constant, true)));
  for (const Argument& argument : function.args()) values.push_back(&argument);
  for (const Instruction& inst : instructions(function)) values.push_back(&inst);
  for (const Value* a : values) {
    if (!a->getType()->isIntegerTy(32)) continue;
    KnownBits known(32), stock(32);
    computeKnownBits(a, known, layout, 0, &assumptions, end, &dominators);
    stockKnownBits(a, stock, layout, 0, &assumptions, end, &dominators, nullptr, true);
    EXPECT_TRUE(known.Zero == stock.Zero && known.One == stock.One) << a->getName().str();
    for (const Value* b : values) {
      if (!b->getType()->isIntegerTy(32)) continue;
      const std::string names = a->getName().str() + " " + b->getName().str();
      EXPECT_EQ(haveNoCommonBitsSet(a, b, layout, &assumptions, end, &dominators),
                stockNoCommonBits(a, b, layout, &assumptions, end, &dominators, true))
          << names;
      EXPECT_EQ(computeOverflowForSignedAdd(a, b, layout, &assumptions, end, &dominators),
                stockSignedSum(a, b, layout, &assumptions, end, &dominators))
          << names;
      EXPECT_EQ(computeOverflowForUnsignedAdd(a, b, layout, &assumptions, end, &dominators),
                stockUnsignedSum(a, b, layout, &assumptions, end, &dominators, true))
          << names;
    }
  }
}

TEST(SumBits, AreThoseThatLlvmFinds) {
  compareAll(kSource);
  compareAll(with(kSource, "ret void",
                  "%test = icmp ult i32 %x, 8\n  call void @llvm.assume(i1 %test)\n  ret void"));
}

}  // namespace
