// For each sum, instruction combining asks whether its terms share a bit, and whether it wraps around in
// signed and in unsigned numbers. LLVM looks for the known bits of both terms anew each time, six operations
// deep, which takes a third of the combining of ciphers and hashes. Here the answers to the first question
// serve the others. The linker hands the calls to the wrappers at the end of this file.
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Support/SaveAndRestore.h"

namespace llvm {
namespace {

using namespace PatternMatch;

// The sum that combining is visiting, and its terms, once it has asked about them. They live no longer than
// the visit, which changes and frees none of them between its questions. So nobody finds bits of values that
// have become others.
struct VisitedSum {
  const Instruction* sum;
  const Value *a = nullptr, *b = nullptr;
  KnownBits bitsOfA = {}, bitsOfB = {};
};
thread_local VisitedSum* visited = nullptr;

// Without a cache, LLVM doesn't look for assumptions about each value on its way.
AssumptionCache* unlessEmpty(AssumptionCache* assumptions) {
  return assumptions && assumptions->assumptions().empty() ? nullptr : assumptions;
}

bool areKnown(const Value* a, const Value* b, const Instruction* context) {
  return visited && visited->sum == context && visited->a == a && visited->b == b;
}

// LLVM compares the forms of such terms, not only their bits.
bool hasMaskedForm(const Value* term) {
  return match(term, m_Not(m_Value())) || match(term, m_c_And(m_Not(m_Value()), m_Value())) ||
         match(term, m_c_Xor(m_And(m_Value(), m_Value()), m_Value()));
}

ConstantRange rangeOf(const Value* term, const KnownBits& bits, bool isSigned, bool usesFlags) {
  return ConstantRange::fromKnownBits(bits, isSigned)
      .intersectWith(computeConstantRange(term, isSigned, usesFlags),
                     isSigned ? ConstantRange::Signed : ConstantRange::Unsigned);
}

OverflowResult resultOf(ConstantRange::OverflowResult result) {
  switch (result) {
    case ConstantRange::OverflowResult::AlwaysOverflowsLow:
      return OverflowResult::AlwaysOverflowsLow;
    case ConstantRange::OverflowResult::AlwaysOverflowsHigh:
      return OverflowResult::AlwaysOverflowsHigh;
    case ConstantRange::OverflowResult::MayOverflow:
      return OverflowResult::MayOverflow;
    case ConstantRange::OverflowResult::NeverOverflows:
      return OverflowResult::NeverOverflows;
  }
  llvm_unreachable("no other result");
}

}  // namespace

// The symbols' names stand in cmake/llvm.cmake, too.
#define KCL_CONTEXT "PNS_15AssumptionCacheEPKNS_11InstructionEPKNS_13DominatorTreeE"
#define KCL_VISIT "_ZN4llvm16InstCombinerImpl8visitAddERNS_14BinaryOperatorE"
#define KCL_SEPARATE_TERMS "_ZN4llvm19haveNoCommonBitsSetEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT "b"
#define KCL_UNSIGNED_SUM \
  "_ZN4llvm29computeOverflowForUnsignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT "b"
#define KCL_SIGNED_SUM "_ZN4llvm27computeOverflowForSignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT
#define KCL_REMARKS "PNS_25OptimizationRemarkEmitterEb"
#define KCL_VALUE_BITS "_ZN4llvm16computeKnownBitsEPKNS_5ValueERKNS_10DataLayoutEj" KCL_CONTEXT KCL_REMARKS
#define KCL_VALUE_BITS_INTO \
  "_ZN4llvm16computeKnownBitsEPKNS_5ValueERNS_9KnownBitsERKNS_10DataLayoutEj" KCL_CONTEXT KCL_REMARKS
using Visit = Instruction*(void* combiner, BinaryOperator&);
Visit stockVisit asm("__real_" KCL_VISIT), wrappedVisit asm("__wrap_" KCL_VISIT);
using SeparateTerms = bool(const Value*, const Value*, const DataLayout&, AssumptionCache*,
                           const Instruction*, const DominatorTree*, bool);
SeparateTerms stockSeparateTerms asm("__real_" KCL_SEPARATE_TERMS), wrappedSeparateTerms
    asm("__wrap_" KCL_SEPARATE_TERMS);
using UnsignedSum = OverflowResult(const Value*, const Value*, const DataLayout&, AssumptionCache*,
                                   const Instruction*, const DominatorTree*, bool);
UnsignedSum stockUnsignedSum asm("__real_" KCL_UNSIGNED_SUM), wrappedUnsignedSum
    asm("__wrap_" KCL_UNSIGNED_SUM);
using SignedSum = OverflowResult(const Value*, const Value*, const DataLayout&, AssumptionCache*,
                                 const Instruction*, const DominatorTree*);
SignedSum stockSignedSum asm("__real_" KCL_SIGNED_SUM), wrappedSignedSum asm("__wrap_" KCL_SIGNED_SUM);
using ValueBits = KnownBits(const Value*, const DataLayout&, unsigned, AssumptionCache*, const Instruction*,
                            const DominatorTree*, OptimizationRemarkEmitter*, bool);
ValueBits stockValueBits asm("__real_" KCL_VALUE_BITS), wrappedValueBits asm("__wrap_" KCL_VALUE_BITS);
using ValueBitsInto = void(const Value*, KnownBits&, const DataLayout&, unsigned, AssumptionCache*,
                           const Instruction*, const DominatorTree*, OptimizationRemarkEmitter*, bool);
ValueBitsInto stockValueBitsInto asm("__real_" KCL_VALUE_BITS_INTO), wrappedValueBitsInto
    asm("__wrap_" KCL_VALUE_BITS_INTO);

Instruction* wrappedVisit(void* combiner, BinaryOperator& sum) {
  VisitedSum terms{&sum};
  const SaveAndRestore<VisitedSum*> visit(visited, &terms);
  return stockVisit(combiner, sum);
}

bool wrappedSeparateTerms(const Value* a, const Value* b, const DataLayout& layout,
                          AssumptionCache* assumptions, const Instruction* context,
                          const DominatorTree* dominators, bool usesFlags) {
  assumptions = unlessEmpty(assumptions);
  if (!visited || visited->sum != context || hasMaskedForm(a) || hasMaskedForm(b))
    return stockSeparateTerms(a, b, layout, assumptions, context, dominators, usesFlags);
  const auto bitsOf = [&](const Value* term) {
    return computeKnownBits(term, layout, 0, assumptions, context, dominators, nullptr, usesFlags);
  };
  *visited = {context, a, b, bitsOf(a), bitsOf(b)};
  return KnownBits::haveNoCommonBitsSet(visited->bitsOfA, visited->bitsOfB);
}

OverflowResult wrappedSignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                AssumptionCache* assumptions, const Instruction* context,
                                const DominatorTree* dominators) {
  if (!areKnown(a, b, context)) return stockSignedSum(a, b, layout, assumptions, context, dominators);
  assumptions = unlessEmpty(assumptions);
  // The second term is the simpler one.
  const auto hasTwoSignBits = [&](const Value* term) {
    return ComputeNumSignBits(term, layout, 0, assumptions, context, dominators) > 1;
  };
  if (hasTwoSignBits(b) && hasTwoSignBits(a)) return OverflowResult::NeverOverflows;
  return resultOf(rangeOf(a, visited->bitsOfA, true, true)
                      .signedAddMayOverflow(rangeOf(b, visited->bitsOfB, true, true)));
}

OverflowResult wrappedUnsignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                  AssumptionCache* assumptions, const Instruction* context,
                                  const DominatorTree* dominators, bool usesFlags) {
  if (!areKnown(a, b, context))
    return stockUnsignedSum(a, b, layout, assumptions, context, dominators, usesFlags);
  return resultOf(rangeOf(a, visited->bitsOfA, false, usesFlags)
                      .unsignedAddMayOverflow(rangeOf(b, visited->bitsOfB, false, usesFlags)));
}

KnownBits wrappedValueBits(const Value* value, const DataLayout& layout, unsigned depth,
                           AssumptionCache* assumptions, const Instruction* context,
                           const DominatorTree* dominators, OptimizationRemarkEmitter* remarks,
                           bool usesFlags) {
  return stockValueBits(value, layout, depth, unlessEmpty(assumptions), context, dominators, remarks,
                        usesFlags);
}

void wrappedValueBitsInto(const Value* value, KnownBits& bits, const DataLayout& layout, unsigned depth,
                          AssumptionCache* assumptions, const Instruction* context,
                          const DominatorTree* dominators, OptimizationRemarkEmitter* remarks,
                          bool usesFlags) {
  stockValueBitsInto(value, bits, layout, depth, unlessEmpty(assumptions), context, dominators, remarks,
                     usesFlags);
}

}  // namespace llvm
