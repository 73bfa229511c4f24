// For each sum, instruction combining asks whether its terms share a bit, and whether it wraps around in
// signed and in unsigned numbers. LLVM looks for the known bits of both terms anew each time, six operations
// deep, which takes a third of the combining of ciphers and hashes. Here the answers to the first question
// serve the others. The linker hands the calls to the wrappers at the end of this file.
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"

namespace llvm {
namespace {

using namespace PatternMatch;

// The terms about which combining asked last, at their sum. It changes nothing between its questions.
struct KnownTerms {
  const Value *a = nullptr, *b = nullptr;
  const Instruction* sum = nullptr;
  KnownBits bitsOfA, bitsOfB;
};
thread_local KnownTerms known;

// Without a cache, LLVM doesn't look for assumptions about each value on its way.
AssumptionCache* unlessEmpty(AssumptionCache* assumptions) {
  return assumptions && assumptions->assumptions().empty() ? nullptr : assumptions;
}

bool areKnown(const Value* a, const Value* b, const Instruction* sum) {
  return sum && known.sum == sum && known.a == a && known.b == b;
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
#define KCL_SEPARATE_TERMS "_ZN4llvm19haveNoCommonBitsSetEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT "b"
#define KCL_UNSIGNED_SUM \
  "_ZN4llvm29computeOverflowForUnsignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT "b"
#define KCL_SIGNED_SUM "_ZN4llvm27computeOverflowForSignedAddEPKNS_5ValueES2_RKNS_10DataLayoutE" KCL_CONTEXT
#define KCL_VALUE_BITS                                                     \
  "_ZN4llvm16computeKnownBitsEPKNS_5ValueERKNS_10DataLayoutEj" KCL_CONTEXT \
  "PNS_"                                                                   \
  "25OptimizationRemarkEmitterEb"
#define KCL_VALUE_BITS_INTO                                                               \
  "_ZN4llvm16computeKnownBitsEPKNS_5ValueERNS_9KnownBitsERKNS_10DataLayoutEj" KCL_CONTEXT \
  "PNS_25OptimizationRemarkEmitterEb"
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

bool wrappedSeparateTerms(const Value* a, const Value* b, const DataLayout& layout,
                          AssumptionCache* assumptions, const Instruction* sum,
                          const DominatorTree* dominators, bool usesFlags) {
  known.sum = nullptr;
  assumptions = unlessEmpty(assumptions);
  if (hasMaskedForm(a) || hasMaskedForm(b))
    return stockSeparateTerms(a, b, layout, assumptions, sum, dominators, usesFlags);
  const auto bitsOf = [&](const Value* term) {
    return computeKnownBits(term, layout, 0, assumptions, sum, dominators, nullptr, usesFlags);
  };
  known = {a, b, sum, bitsOf(a), bitsOf(b)};
  return KnownBits::haveNoCommonBitsSet(known.bitsOfA, known.bitsOfB);
}

OverflowResult wrappedSignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                AssumptionCache* assumptions, const Instruction* sum,
                                const DominatorTree* dominators) {
  if (!areKnown(a, b, sum)) return stockSignedSum(a, b, layout, assumptions, sum, dominators);
  assumptions = unlessEmpty(assumptions);
  // The second term is the simpler one.
  const auto hasTwoSignBits = [&](const Value* term) {
    return ComputeNumSignBits(term, layout, 0, assumptions, sum, dominators) > 1;
  };
  if (hasTwoSignBits(b) && hasTwoSignBits(a)) return OverflowResult::NeverOverflows;
  return resultOf(
      rangeOf(a, known.bitsOfA, true, true).signedAddMayOverflow(rangeOf(b, known.bitsOfB, true, true)));
}

OverflowResult wrappedUnsignedSum(const Value* a, const Value* b, const DataLayout& layout,
                                  AssumptionCache* assumptions, const Instruction* sum,
                                  const DominatorTree* dominators, bool usesFlags) {
  if (!areKnown(a, b, sum)) return stockUnsignedSum(a, b, layout, assumptions, sum, dominators, usesFlags);
  known.sum = nullptr;  // this was the last question
  return resultOf(rangeOf(a, known.bitsOfA, false, usesFlags)
                      .unsignedAddMayOverflow(rangeOf(b, known.bitsOfB, false, usesFlags)));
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
