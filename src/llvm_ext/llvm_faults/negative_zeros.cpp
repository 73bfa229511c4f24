// `x / y < 0` is never true for LLVM where neither x nor y is below zero. But 1 / -0.0 is -INFINITY.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

namespace llvm {
namespace {

// A sum is -0 only if both numbers are, and a square never is.
bool mayBeNegativeZero(const Value* value, const TargetLibraryInfo* library, unsigned depth = 0) {
  if (CannotBeNegativeZero(value, library)) return false;
  const auto* const operation = dyn_cast<Instruction>(value);
  if (!operation || depth == MaxAnalysisRecursionDepth) return true;
  if (operation->getOpcode() == Instruction::FAdd)
    return mayBeNegativeZero(operation->getOperand(0), library, depth + 1) &&
           mayBeNegativeZero(operation->getOperand(1), library, depth + 1);
  return operation->getOpcode() != Instruction::FMul || operation->getOperand(0) != operation->getOperand(1);
}

// Whether it has a quotient by a zero that may have a sign. The question goes no deeper than LLVM's.
bool dividesByNegativeZero(const Value* value, const TargetLibraryInfo* library, unsigned depth = 0) {
  const auto* const operation = dyn_cast<Operator>(value);
  if (!operation || isa<PHINode>(operation) || depth == MaxAnalysisRecursionDepth) return false;
  const auto* const quotient = dyn_cast<FPMathOperator>(operation);
  if (quotient && quotient->getOpcode() == Instruction::FDiv && !quotient->hasNoSignedZeros() &&
      !quotient->hasNoInfs() && mayBeNegativeZero(quotient->getOperand(1), library))
    return true;
  return any_of(operation->operands(), [&](const Value* part) {
    return part->getType()->isFPOrFPVectorTy() && dividesByNegativeZero(part, library, depth + 1);
  });
}

}  // namespace

// The symbol's name stands in cmake/llvm.cmake, too.
#define KCL_NOT_NEGATIVE "_ZN4llvm27CannotBeOrderedLessThanZeroEPKNS_5ValueEPKNS_17TargetLibraryInfoE"
using NotNegative = bool(const Value*, const TargetLibraryInfo*);
NotNegative stockNotNegative asm("__real_" KCL_NOT_NEGATIVE), notNegative asm("__wrap_" KCL_NOT_NEGATIVE);

bool notNegative(const Value* value, const TargetLibraryInfo* library) {
  return stockNotNegative(value, library) && !dividesByNegativeZero(value, library);
}

}  // namespace llvm
