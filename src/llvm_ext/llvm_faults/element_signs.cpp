// A double that came from an unsigned number has no sign, and so LLVM takes `as_int2(d) < 0` for false. But
// its lower half is any word. The linker hands the questions to the wrappers at the end of this file.
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

namespace llvm {
namespace {

using namespace PatternMatch;

constexpr unsigned kMostWays = 64;  // of a choice; LLVM asks about each of them, too

bool mayBePart(const Value* value, SmallPtrSetImpl<const Value*>& seen) {
  if (!value->getType()->isVectorTy() || !seen.insert(value).second) return false;
  if (seen.size() > kMostWays) return true;
  const auto isPart = [&](const Value* way) { return mayBePart(way, seen); };
  if (const auto* const phi = dyn_cast<PHINode>(value)) return any_of(phi->incoming_values(), isPart);
  if (const auto* const choice = dyn_cast<SelectInst>(value))
    return isPart(choice->getTrueValue()) || isPart(choice->getFalseValue());
  const auto* const cast = dyn_cast<BitCastOperator>(value);
  return cast && match(cast->getOperand(0), m_UIToFP(m_Value())) &&
         cast->getSrcTy()->getScalarSizeInBits() > cast->getDestTy()->getScalarSizeInBits();
}

bool mayCompareParts(const Value* a, const Value* b) {
  SmallPtrSet<const Value*, 8> seen;
  return mayBePart(a, seen) || mayBePart(b, seen);
}

}  // namespace

// The symbols' names stand in cmake/llvm.cmake, too.
#define KCL_COMPARE "_ZN4llvm15SimplifyCmpInstEjPNS_5ValueES1_RKNS_13SimplifyQueryE"
#define KCL_COMPARE_INTEGERS "_ZN4llvm16SimplifyICmpInstEjPNS_5ValueES1_RKNS_13SimplifyQueryE"
#define KCL_SIMPLIFY \
  "_ZN4llvm19SimplifyInstructionEPNS_11InstructionERKNS_13SimplifyQueryEPNS_25OptimizationRemarkEmitterE"
using Compare = Value*(unsigned, Value*, Value*, const SimplifyQuery&);
using Simplify = Value*(Instruction*, const SimplifyQuery&, OptimizationRemarkEmitter*);
Compare stockCompare asm("__real_" KCL_COMPARE), wrappedCompare asm("__wrap_" KCL_COMPARE);
Compare stockCompareIntegers asm("__real_" KCL_COMPARE_INTEGERS), wrappedCompareIntegers
    asm("__wrap_" KCL_COMPARE_INTEGERS);
Simplify stockSimplify asm("__real_" KCL_SIMPLIFY), wrappedSimplify asm("__wrap_" KCL_SIMPLIFY);

Value* wrappedCompare(unsigned order, Value* a, Value* b, const SimplifyQuery& query) {
  return mayCompareParts(a, b) ? nullptr : stockCompare(order, a, b, query);
}

Value* wrappedCompareIntegers(unsigned order, Value* a, Value* b, const SimplifyQuery& query) {
  return mayCompareParts(a, b) ? nullptr : stockCompareIntegers(order, a, b, query);
}

Value* wrappedSimplify(Instruction* instruction, const SimplifyQuery& query,
                       OptimizationRemarkEmitter* remarks) {
  return isa<ICmpInst>(instruction) && mayCompareParts(instruction->getOperand(0), instruction->getOperand(1))
             ? nullptr
             : stockSimplify(instruction, query, remarks);
}

}  // namespace llvm
