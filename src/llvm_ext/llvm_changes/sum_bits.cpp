// Of each sum, instruction combining asks up to five times which bits of its terms are known. LLVM follows
// all their operands six deep for that, which takes a third of the compile of a hash or a cipher. There
// nothing can be known: one path through sums, exclusive ors and rotations to what comes from memory is
// enough to tell. The linker hands the calls to the wrappers at the end of this file, which answer as LLVM
// does.
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"

namespace llvm {
namespace {

using namespace PatternMatch;

bool isAnyNumber(const Value* value, unsigned depth);

// A function's result, or a rotation.
bool givesAnyNumber(const CallInst& call, unsigned depth) {
  if (call.getMetadata(LLVMContext::MD_range) || call.getReturnedArgOperand()) return false;
  const Intrinsic::ID id = call.getIntrinsicID();
  if (id != Intrinsic::fshl && id != Intrinsic::fshr) return id == Intrinsic::not_intrinsic;
  const Value* const turned = call.getArgOperand(0);
  return turned == call.getArgOperand(1) && isAnyNumber(turned, depth + 1);
}

// True when LLVM surely knows no bit of an integer, no range and no copy of its sign. It looks no deeper than
// `MaxAnalysisRecursionDepth`, so there nothing is known of any but constants.
bool isAnyNumber(const Value* value, unsigned depth) {
  if (isa<Constant>(value)) return false;
  if (isa<Argument>(value) || depth >= MaxAnalysisRecursionDepth) return true;
  const auto* const inst = dyn_cast<Instruction>(value);
  if (!inst) return false;
  const auto isAny = [&](unsigned operand) { return isAnyNumber(inst->getOperand(operand), depth + 1); };
  const Value* x = nullptr;
  switch (inst->getOpcode()) {
    case Instruction::Load:
      return !inst->getMetadata(LLVMContext::MD_range);
    case Instruction::Call:
      return givesAnyNumber(cast<CallInst>(*inst), depth);
    case Instruction::Add:
    case Instruction::Sub:
      return !inst->hasNoSignedWrap() && !inst->hasNoUnsignedWrap() && (isAny(1) || isAny(0));
    case Instruction::Xor:
      return isAny(1) || isAny(0);
    case Instruction::And:  // LLVM knows the last bit of x & x + 1
      return !match(inst, m_c_And(m_Value(x), m_Add(m_Deferred(x), m_Value()))) && isAny(1) && isAny(0);
    case Instruction::Or:
      return isAny(1) && isAny(0);
    default:
      return false;
  }
}

bool isAnyNumber(const Value* value, unsigned depth, AssumptionCache* assumptions) {
  return value->getType()->isIntegerTy() && !(assumptions && !assumptions->assumptions().empty()) &&
         isAnyNumber(value, depth);
}

// Whether that is all that can be said of a sum: one term is any number, and the other one isn't zero, with
// which nothing overflows.
bool isAnySum(const Value* a, const Value* b, AssumptionCache* assumptions) {
  if (isa<Constant>(a)) std::swap(a, b);
  const auto* const constant = dyn_cast<ConstantInt>(b);
  return isAnyNumber(a, 0, assumptions) && (constant ? !constant->isZero() : isAnyNumber(b, 0, assumptions));
}

// LLVM sees from some masks that two terms have no bit in common, whatever they are.
bool isMasked(const Value* value) {
  const Value *a = nullptr, *b = nullptr, *c = nullptr;
  if (match(value, m_c_Xor(m_And(m_Value(a), m_Value(b)), m_Value(c)))) return c == a || c == b;
  return match(value, m_And(m_Value(), m_Value()));
}

}  // namespace

// The symbols' names stand in cmake/llvm.cmake, too.
#define KCL_TERMS "PKNS_5ValueES2_RKNS_10DataLayoutE"
#define KCL_PLACE "PNS_15AssumptionCacheEPKNS_11InstructionEPKNS_13DominatorTreeE"
#define KCL_NO_COMMON_BITS "_ZN4llvm19haveNoCommonBitsSetE" KCL_TERMS KCL_PLACE "b"
#define KCL_SIGNED_SUM "_ZN4llvm27computeOverflowForSignedAddE" KCL_TERMS KCL_PLACE
#define KCL_UNSIGNED_SUM "_ZN4llvm29computeOverflowForUnsignedAddE" KCL_TERMS KCL_PLACE "b"
#define KCL_KNOWN_BITS                                                                  \
  "_ZN4llvm16computeKnownBitsEPKNS_5ValueERNS_9KnownBitsERKNS_10DataLayoutEj" KCL_PLACE \
  "PNS_25OptimizationRemarkEmitterEb"
using NoCommonBits = bool(const Value*, const Value*, const DataLayout&, AssumptionCache*, const Instruction*,
                          const DominatorTree*, bool);
NoCommonBits stockNoCommonBits asm("__real_" KCL_NO_COMMON_BITS), wrappedNoCommonBits
    asm("__wrap_" KCL_NO_COMMON_BITS);
using SignedSum = OverflowResult(const Value*, const Value*, const DataLayout&, AssumptionCache*,
                                 const Instruction*, const DominatorTree*);
SignedSum stockSignedSum asm("__real_" KCL_SIGNED_SUM), wrappedSignedSum asm("__wrap_" KCL_SIGNED_SUM);
using UnsignedSum = OverflowResult(const Value*, const Value*, const DataLayout&, AssumptionCache*,
                                   const Instruction*, const DominatorTree*, bool);
UnsignedSum stockUnsignedSum asm("__real_" KCL_UNSIGNED_SUM), wrappedUnsignedSum
    asm("__wrap_" KCL_UNSIGNED_SUM);
using KnownBitsOf = void(const Value*, KnownBits&, const DataLayout&, unsigned, AssumptionCache*,
                         const Instruction*, const DominatorTree*, OptimizationRemarkEmitter*, bool);
KnownBitsOf stockKnownBits asm("__real_" KCL_KNOWN_BITS), wrappedKnownBits asm("__wrap_" KCL_KNOWN_BITS);

bool wrappedNoCommonBits(const Value* a, const Value* b, const DataLayout& layout,
                         AssumptionCache* assumptions, const Instruction* at, const DominatorTree* dominators,
                         bool useFlags) {
  if (!isMasked(a) && !isMasked(b) && isAnySum(a, b, assumptions)) return false;
  return stockNoCommonBits(a, b, layout, assumptions, at, dominators, useFlags);
}

OverflowResult wrappedSignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                AssumptionCache* assumptions, const Instruction* at,
                                const DominatorTree* dominators) {
  if (isAnySum(a, b, assumptions)) return OverflowResult::MayOverflow;
  return stockSignedSum(a, b, layout, assumptions, at, dominators);
}

OverflowResult wrappedUnsignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                  AssumptionCache* assumptions, const Instruction* at,
                                  const DominatorTree* dominators, bool useFlags) {
  if (isAnySum(a, b, assumptions)) return OverflowResult::MayOverflow;
  return stockUnsignedSum(a, b, layout, assumptions, at, dominators, useFlags);
}

void wrappedKnownBits(const Value* value, KnownBits& known, const DataLayout& layout, unsigned depth,
                      AssumptionCache* assumptions, const Instruction* at, const DominatorTree* dominators,
                      OptimizationRemarkEmitter* remarks, bool useFlags) {
  if (isAnyNumber(value, depth, assumptions)) return known.resetAll();
  stockKnownBits(value, known, layout, depth, assumptions, at, dominators, remarks, useFlags);
}

}  // namespace llvm
