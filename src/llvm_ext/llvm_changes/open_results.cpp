// Operations whose result OpenCL leaves open, for one element and no more. LLVM takes a float beyond an
// integer's range for poison and a division by 0 for unreachable code; both spread to what is right, or erase
// it.
#include <map>

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/own_analyses.h"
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

// ---- Remainders ----

bool isEqual(Value* condition, Value* value, const APInt& number) {
  ICmpInst::Predicate predicate;
  return match(condition, m_ICmp(predicate, m_Specific(value), m_SpecificInt(number))) &&
         predicate == ICmpInst::ICMP_EQ;
}

// The lowest number by -1 leaves 0, whether or not `guardDivision` has put 1 in the divisor's place.
Value* withoutOverflow(IRBuilder<>& builder, Value* dividend, Value* divisor) {
  const unsigned width = divisor->getType()->getScalarSizeInBits();
  Value *a = nullptr, *b = nullptr, *c = nullptr, *d = nullptr, *number = nullptr;
  const auto overflows = [&](Value* ofDivisor, Value* ofDividend) {
    return isEqual(ofDivisor, number, APInt::getAllOnes(width)) &&
           isEqual(ofDividend, dividend, APInt::getSignedMinValue(width));
  };
  if (!match(divisor, m_Select(m_LogicalOr(m_Value(a), m_Value(b)), m_One(), m_Value(number))))
    return divisor;
  for (const auto& [isZero, overflow] : {std::pair(a, b), {b, a}})
    if (isEqual(isZero, number, APInt::getZero(width)) &&
        match(overflow, m_LogicalAnd(m_Value(c), m_Value(d))) && (overflows(c, d) || overflows(d, c)))
      return builder.CreateSelect(isZero, ConstantInt::get(number->getType(), 1), number);
  return divisor;
}

bool takeFromQuotients(Function& function) {
  std::map<std::tuple<bool, const Value*, const Value*>, SmallVector<BinaryOperator*, 2>> quotients;
  SmallVector<BinaryOperator*, 4> remainders;
  for (Instruction& instruction : instructions(function)) {
    if (!instruction.isIntDivRem()) continue;
    auto* const division = cast<BinaryOperator>(&instruction);
    const unsigned opcode = division->getOpcode();
    if (opcode == Instruction::SRem || opcode == Instruction::URem)
      remainders.push_back(division);
    else
      quotients[{opcode == Instruction::SDiv, division->getOperand(0), division->getOperand(1)}].push_back(
          division);
  }
  if (remainders.empty() || quotients.empty()) return false;
  const OwnDominators dominators(function);
  SmallVector<BinaryOperator*, 4> replaced;  // erased at the end, as the quotients are found by addresses
  for (BinaryOperator* remainder : remainders) {
    Value *const dividend = remainder->getOperand(0), *const divisor = remainder->getOperand(1);
    for (BinaryOperator* quotient :
         quotients[{remainder->getOpcode() == Instruction::SRem, dividend, divisor}]) {
      const bool comesLater = dominators->dominates(remainder, quotient);
      if (!comesLater && !dominators->dominates(quotient, remainder)) continue;
      if (comesLater) quotient->moveBefore(remainder);
      quotient->dropPoisonGeneratingFlags();
      IRBuilder<> builder(remainder);
      remainder->replaceAllUsesWith(builder.CreateSub(
          dividend, builder.CreateMul(quotient, withoutOverflow(builder, dividend, divisor))));
      replaced.push_back(remainder);
      break;
    }
  }
  for (BinaryOperator* remainder : replaced) remainder->eraseFromParent();
  return !replaced.empty();
}

// ---- Reads ----

// `for (i = 0; i <= 9; ++i) sum += w[i]` where `w` has 9 elements. Once the loop is unrolled, LLVM takes the
// last one for poison, and nothing is left of the sum.
bool readNothingBeyond(Function& function) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  bool changed = false;
  for (Instruction& instruction : instructions(function)) {
    auto* const load = dyn_cast<LoadInst>(&instruction);
    if (!load || load->isVolatile()) continue;
    APInt offset(layout.getIndexTypeSizeInBits(load->getPointerOperandType()), 0);
    const auto* const variable =
        dyn_cast<AllocaInst>(load->getPointerOperand()->stripAndAccumulateConstantOffsets(
            layout, offset, /*AllowNonInbounds=*/true));
    if (!variable || variable->isArrayAllocation() ||
        offset.ult(layout.getTypeAllocSize(variable->getAllocatedType())))
      continue;
    load->replaceAllUsesWith(Constant::getNullValue(load->getType()));
    changed = true;
  }
  return changed;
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

Pass* createKIVRemaindersPass() {
  return makeFunctionPass(PassId::Remainders, preservesCFG, takeFromQuotients);
}

Pass* createKIVReadsBeyondPass() {
  return makeFunctionPass(PassId::ReadsBeyond, preservesCFG, readNothingBeyond);
}

Pass* createKIVSettleOpenResultsPass() {
  return makeModulePass(PassId::SettleOpenResults, preservesCFG, settleOpenResults);
}

}  // namespace llvm
