// Operations whose result OpenCL leaves open, for one element and no more. LLVM takes a float beyond an
// integer's range for poison and a division by 0 for unreachable code; both spread to what is right, or erase
// it.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

using namespace PatternMatch;

// ---- Conversions ----

bool freezeResult(Instruction& conversion) {
  const auto isFrozen = [](const User* user) { return isa<FreezeInst>(user); };
  if (all_of(conversion.users(), isFrozen)) return false;
  auto* frozen = new FreezeInst(&conversion, conversion.getName(), conversion.getNextNode());
  frozen->setDebugLoc(conversion.getDebugLoc());
  conversion.replaceUsesWithIf(frozen, [&](const Use& use) { return !isFrozen(use.getUser()); });
  return true;
}

// ---- Divisions ----

bool isHarmless(const Constant& divisor, bool isSigned) {
  if (const auto* number = dyn_cast<ConstantInt>(&divisor))
    return !number->isZero() && !(isSigned && number->isMinusOne());
  const auto* vector = dyn_cast<FixedVectorType>(divisor.getType());
  for (unsigned lane = 0; vector && lane < vector->getNumElements(); ++lane) {
    const Constant* element = divisor.getAggregateElement(lane);
    if (!element || !isHarmless(*element, isSigned)) return false;
  }
  return vector;
}

// Of scalars. 1 stands in for 0, and for -1 under the lowest number.
Value* divide(IRBuilder<>& builder, const BinaryOperator& division, Value* dividend, Value* divisor) {
  Type* const type = dividend->getType();
  Value* harmful = builder.CreateIsNull(divisor);
  if (division.getOpcode() == Instruction::SDiv || division.getOpcode() == Instruction::SRem) {
    Constant* const lowest = ConstantInt::get(type, APInt::getSignedMinValue(type->getIntegerBitWidth()));
    Value* const overflows = builder.CreateAnd(builder.CreateICmpEQ(divisor, Constant::getAllOnesValue(type)),
                                               builder.CreateICmpEQ(dividend, lowest));
    harmful = builder.CreateOr(harmful, overflows);
  }
  return builder.CreateBinOp(division.getOpcode(), dividend,
                             builder.CreateSelect(harmful, ConstantInt::get(type, 1), divisor));
}

// One harmful element of a constant divisor is enough for LLVM to give up the whole vector. So each element
// is divided on its own.
Value* divideElements(BinaryOperator& division) {
  IRBuilder<> builder(&division);
  Value *const dividend = division.getOperand(0), *const divisor = division.getOperand(1);
  const auto* vector = dyn_cast<FixedVectorType>(division.getType());
  if (!vector) return divide(builder, division, dividend, divisor);
  Value* result = UndefValue::get(division.getType());
  for (unsigned lane = 0; lane < vector->getNumElements(); ++lane)
    result =
        builder.CreateInsertElement(result,
                                    divide(builder, division, builder.CreateExtractElement(dividend, lane),
                                           builder.CreateExtractElement(divisor, lane)),
                                    lane);
  return result;
}

bool guardDivision(BinaryOperator& division) {
  const unsigned opcode = division.getOpcode();
  const bool isSigned = opcode == Instruction::SDiv || opcode == Instruction::SRem;
  const auto* divisor = dyn_cast<Constant>(division.getOperand(1));
  if (divisor && isHarmless(*divisor, isSigned)) return false;
  Value* const result = divideElements(division);
  if (isa<Instruction>(result)) result->takeName(&division);
  division.replaceAllUsesWith(result);
  division.eraseFromParent();
  return true;
}

// ---- Calls ----

// clang promises that whatever is handed on has a value. In OpenCL a variable needn't have one until it
// matters.
template <class FunctionOrCall>
void allowUndefined(FunctionOrCall& value) {
  value.removeRetAttr(Attribute::NoUndef);
  for (unsigned i = 0; i < value.arg_size(); ++i) value.removeParamAttr(i, Attribute::NoUndef);
}

bool settleOpenResults(Module& module) {
  for (Function& function : module) {
    allowUndefined(function);
    for (Instruction& instruction : make_early_inc_range(instructions(function))) {
      if (isa<FPToSIInst, FPToUIInst>(instruction))
        freezeResult(instruction);
      else if (instruction.isIntDivRem())
        guardDivision(cast<BinaryOperator>(instruction));
      else if (auto* call = dyn_cast<CallInst>(&instruction))
        allowUndefined(*call);
    }
  }
  return true;
}

}  // namespace

Pass* createKIVSettleOpenResultsPass() {
  return makeModulePass(PassId::SettleOpenResults, preservesCFG, settleOpenResults);
}

}  // namespace llvm
