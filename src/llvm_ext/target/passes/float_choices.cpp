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

// The smaller or larger of two values, whatever the program does about NaNs and the signs of zeros.
bool isExtreme(const SelectInst& choice) {
  const auto* const comparison = dyn_cast<FCmpInst>(choice.getCondition());
  if (!comparison || !comparison->isRelational()) return false;
  const Value *const a = choice.getTrueValue(), *const b = choice.getFalseValue();
  const Value *const x = comparison->getOperand(0), *const y = comparison->getOperand(1);
  return (a == x && b == y) || (a == y && b == x);
}

}  // namespace

bool keepFloatChoices(Function& function, const Settings& settings) {
  bool changed = false;
  for (Instruction& instruction : instructions(function)) {
    auto* const choice = dyn_cast<SelectInst>(&instruction);
    if (!choice || !choice->getType()->isFloatingPointTy()) continue;
    if (settings.noNaNs && isExtreme(*choice)) {
      auto& comparison = cast<Instruction>(*choice->getCondition());
      comparison.setHasNoNaNs(true);
      comparison.setHasNoSignedZeros(true);
      changed = true;
      continue;
    }
    if (!hasToStay(*choice)) continue;
    // It is no extreme when the condition isn't a comparison. The negation goes when instructions are chosen.
    choice->setCondition(IRBuilder<>(choice).CreateNot(choice->getCondition()));
    choice->swapValues();
    changed = true;
  }
  return changed;
}

}  // namespace llvm::HSAIL
