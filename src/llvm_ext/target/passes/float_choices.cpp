// Selection makes extremes of x < y ? x : y and the like. Some of them would choose another zero than the
// program does, and those that hand on a NaN take many instructions. Those that the program asks for may have
// to be flushed.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/target/intrinsics.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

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
bool isExtremeChoice(const SelectInst& choice) {
  const auto* const comparison = dyn_cast<FCmpInst>(choice.getCondition());
  if (!comparison || !comparison->isRelational()) return false;
  const Value *const a = choice.getTrueValue(), *const b = choice.getFalseValue();
  const Value *const x = comparison->getOperand(0), *const y = comparison->getOperand(1);
  return (a == x && b == y) || (a == y && b == x);
}

// ---- extremes of denormal numbers ----

StringRef nameOfIntrinsic(const Value& value) {
  const auto* const call = dyn_cast<CallInst>(&value);
  if (call && call->getType()->isFloatTy() && call->getIntrinsicID() == llvm::Intrinsic::minnum)
    return "__hsail_min_f32";
  if (call && call->getType()->isFloatTy() && call->getIntrinsicID() == llvm::Intrinsic::maxnum)
    return "__hsail_max_f32";
  const Intrinsic* const called =
      call && call->getCalledFunction() ? findIntrinsic(*call->getCalledFunction()) : nullptr;
  return called ? StringRef(called->builtinName) : StringRef();
}

// The chip compares denormal floats as zeros of their signs, and then hands one on as it is. That may be the
// wrong one, unless the other is a constant that decides.
bool mayChooseWrongly(const Instruction& instruction) {
  const StringRef name = nameOfIntrinsic(instruction);
  const bool isMinimum = name == "__hsail_min_f32";
  return (isMinimum || name == "__hsail_max_f32") &&
         none_of(cast<CallInst>(instruction).args(), [&](const Use& operand) {
           const APFloat* constant;
           return match(operand.get(), PatternMatch::m_APFloat(constant)) && !constant->isDenormal() &&
                  (!constant->isZero() || constant->isNegative() == isMinimum);
         });
}

bool isExtreme(const Value& value) {
  return isOneOf(nameOfIntrinsic(value), "__hsail_min_f32", "__hsail_max_f32");
}

// It takes denormal floats for zeros.
bool isArithmetic(const Value& value) {
  return isa<BinaryOperator, FCmpInst, FPToSIInst, FPToUIInst, FPExtInst>(value) || isExtreme(value) ||
         isOneOf(nameOfIntrinsic(value), "__hsail_nfma_f32", "__hsail_ftz_f32");
}

bool hasExtremes(const Value& value) {
  return any_of(value.users(), [](const User* user) { return isExtreme(*user); });
}

// Whether it is certainly a number: arithmetic makes it, or it is compared, at least in a loop's next
// iteration. Others may hold any bits, which no flush may change.
bool isNumber(const Value& value, SmallPtrSetImpl<const Value*>& known) {
  constexpr unsigned kMostKnown = 16;
  if (const APFloat * constant; isa<Constant>(value))
    return !match(&value, PatternMatch::m_APFloat(constant)) || !constant->isDenormal();
  if (isArithmetic(value) || hasExtremes(value)) return true;
  if (!isa<PHINode, SelectInst>(value))
    return any_of(value.users(), [](const User* user) { return isa<PHINode>(user) && hasExtremes(*user); });
  return !known.insert(&value).second ||
         (known.size() < kMostKnown && all_of(cast<Instruction>(value).operands(), [&](const Use& operand) {
            return operand->getType() != value.getType() || isNumber(*operand, known);
          }));
}

// Before anything but arithmetic reads them.
bool flushExtremes(Function& function) {
  SetVector<Instruction*> extremes;  // and what hands them on
  for (Instruction& instruction : instructions(function))
    if (mayChooseWrongly(instruction)) extremes.insert(&instruction);
  bool changed = false;
  for (size_t i = 0; i < extremes.size(); ++i) {
    for (User* reader : SmallSetVector<User*, 8>(extremes[i]->user_begin(), extremes[i]->user_end())) {
      auto* const user = cast<Instruction>(reader);
      if (isArithmetic(*user)) continue;
      if (SmallPtrSet<const Value*, 16> known;
          isa<UnaryOperator>(user) || (isa<PHINode, SelectInst>(user) && isNumber(*user, known))) {
        extremes.insert(user);
        continue;
      }
      Instruction* const place = !isa<PHINode>(user)         ? user
                                 : isa<PHINode>(extremes[i]) ? extremes[i]->getParent()->getFirstNonPHI()
                                                             : extremes[i]->getNextNode();
      Function* const flush = declareIntrinsic(*function.getParent(), "__hsail_ftz_f32");
      CallInst* const flushed = CallInst::Create(flush, {extremes[i]}, "", place);
      flushed->setDoesNotAccessMemory();
      user->replaceUsesOfWith(extremes[i], flushed);
      changed = true;
    }
  }
  return changed;
}

}  // namespace

bool keepFloatChoices(Function& function, const Settings& settings) {
  bool changed = settings.qrnMinMax && !settings.unsafeMath && flushExtremes(function);
  for (Instruction& instruction : instructions(function)) {
    auto* const choice = dyn_cast<SelectInst>(&instruction);
    if (!choice || !choice->getType()->isFloatingPointTy()) continue;
    if (settings.noNaNs && isExtremeChoice(*choice)) {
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
