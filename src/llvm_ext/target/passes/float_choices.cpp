// Selection makes extremes of x < y ? x : y and the like. Some of them would choose another zero than the
// program does, and those that hand on a NaN take many instructions.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {
namespace {

// Of two zeros the larger one is +0. The program takes the second value where both are equal.
bool choosesOtherZero(const SelectInst& choice, bool isMaximum) {
  const auto isZero = [](const Value* value) { return match(value, PatternMatch::m_AnyZeroFP()); };
  const bool isSecond = isZero(choice.getFalseValue());
  if (!isSecond && !isZero(choice.getTrueValue())) return false;
  const Value* const zero = isSecond ? choice.getFalseValue() : choice.getTrueValue();
  const bool isPositive = match(zero, PatternMatch::m_PosZeroFP());
  return (isMaximum == isPositive) != isSecond;
}

bool hasToStay(SelectInst& choice) {
  Value *a, *b;
  const SelectPatternResult found = matchSelectPattern(&choice, a, b);
  if (found.Flavor != SPF_FMINNUM && found.Flavor != SPF_FMAXNUM) return false;
  return found.NaNBehavior == SPNB_RETURNS_NAN || choosesOtherZero(choice, found.Flavor == SPF_FMAXNUM);
}

}  // namespace

bool keepFloatChoices(Function& function, const Settings&) {
  bool changed = false;
  for (Instruction& instruction : instructions(function)) {
    auto* const choice = dyn_cast<SelectInst>(&instruction);
    if (!choice || !choice->getType()->isFloatingPointTy() || !hasToStay(*choice)) continue;
    // It is no extreme when the condition isn't a comparison. The negation goes when instructions are chosen.
    choice->setCondition(IRBuilder<>(choice).CreateNot(choice->getCondition()));
    choice->swapValues();
    changed = true;
  }
  return changed;
}

}  // namespace llvm::HSAIL
