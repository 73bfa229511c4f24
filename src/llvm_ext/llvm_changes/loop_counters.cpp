// Counts in 32 bits where a loop's counter has 64, as in `for (size_t i = 0; i < n; ++i)`. The chip adds and
// compares 64 bits in several steps, and the scalar unit can't compare them at all.
//
// To count through most of 64 bits takes years. So nobody sees what a loop computes that ends only then.
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/llvm_changes/widths.h"
#include "llvm_ext/support/latch_test.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

using namespace PatternMatch;

constexpr unsigned kNarrow = 32, kWide = 64;
constexpr uint64_t kMost = UINT32_MAX;
// No object has 4 GB. Where each iteration accesses the word that the counter tells, that bounds it.
constexpr uint64_t kLastIndex = INT32_MAX;
// In steps up to this, a chip counts to 2^63 for years.
constexpr uint64_t kSmallStep = 256;

class Counter : LatchTest {
 public:
  Counter(const Loop& loop, const DominatorTree& dominators)
      : LatchTest(loop), dominators_(dominators), layout_(loop.getHeader()->getModule()->getDataLayout()) {}

  // Whether 32 bits without a sign hold the counter and its next value in each iteration.
  bool isSmall() {
    if (test && countsDownToZero()) {
      mostNext_ = kMost;
      return true;
    }
    if (!test || (count != next && count != counter) || next->getOpcode() != Instruction::Add ||
        !counter->getType()->isIntegerTy(kWide) ||
        (stays != ICmpInst::ICMP_ULT && stays != ICmpInst::ICMP_SLT))
      return false;
    const uint64_t first = mostOf(*start), growth = mostOf(*step);
    if (first > kMost || growth > kMost) return false;
    // `i + 1 < 256` is `i < 255` where nothing else needs the next count.
    uint64_t last = std::max(first, std::min(lastBefore(growth), 2 * kMost) + (count == next ? 0 : growth));
    isIndex_ = (last > kMost || last + growth > kMost) && isExtended(*bound) && isIndex();
    // An iteration that ends before its access has no index, but may have counted on.
    if (isIndex_) last = isBehindAccess(*next) ? kLastIndex : std::max(first, kLastIndex + growth);
    mostNext_ = last + growth;
    return last <= kMost && mostNext_ <= kMost;
  }

  void narrow() {
    IRBuilder<> builder(loop.getLoopPreheader()->getTerminator());
    Type *const narrow = builder.getInt32Ty(), *const wide = builder.getInt64Ty();
    Value *const first = builder.CreateTrunc(start, narrow), *const growth =
                                                                 builder.CreateTrunc(step, narrow);
    builder.SetInsertPoint(counter);
    PHINode* const small = builder.CreatePHI(narrow, 2, counter->getName());
    builder.SetInsertPoint(next);
    Value* const smallNext = builder.CreateAdd(small, growth, "", /*HasNUW=*/stays != ICmpInst::ICMP_NE);
    small->addIncoming(first, loop.getLoopPreheader());
    small->addIncoming(smallNext, loop.getLoopLatch());
    compareWithSigned(*smallNext);
    next->replaceAllUsesWith(builder.CreateZExt(smallNext, wide));
    builder.SetInsertPoint(counter->getParent(), counter->getParent()->getFirstInsertionPt());
    counter->replaceAllUsesWith(builder.CreateZExt(small, wide));
    next->eraseFromParent();
    counter->eraseFromParent();
  }

 private:
  // `while (n--)`. From 0, or a number that is extended from one below, that takes years.
  bool countsDownToZero() const {
    return count == next && stays == ICmpInst::ICMP_NE && match(bound, m_Zero()) &&
           next->getOpcode() == Instruction::Add && match(step, m_AllOnes()) &&
           counter->getType()->isIntegerTy(kWide) && (isExtended(*start) || mostOf(*start) <= kMost) &&
           loop.getExitingBlock() == loop.getLoopLatch();
  }

  uint64_t mostOf(const Value& value) const {
    return computeKnownBits(&value, layout_).getMaxValue().getZExtValue();
  }

  static bool isExtended(const Value& value) {
    const Value* narrow = nullptr;
    return match(&value, m_ZExtOrSExt(m_Value(narrow))) && narrow->getType()->getIntegerBitWidth() <= kNarrow;
  }

  bool isIndex() const {
    return any_of(counter->users(), [&](const User* user) {
      const auto* address = dyn_cast<GetElementPtrInst>(user);
      return address && address->getNumIndices() == 1 && countsWords(*address) &&
             any_of(address->users(),
                    [&](const User* access) { return accessesAlways(*access, *address, loop, dominators_); });
    });
  }

  // Of an iteration that accesses the word which the counter tells.
  bool isBehindAccess(const Instruction& instruction) const {
    return instruction.getParent() == loop.getLoopLatch();
  }

  // The largest count that the test lets pass. The first one isn't negative, and nor are the others.
  uint64_t lastBefore(uint64_t growth) const {
    const bool isUnsigned = stays == ICmpInst::ICMP_ULT;
    if (isa<SExtInst>(bound) && isExtended(*bound) && (!isUnsigned || isEndlessBelowZero(growth)))
      return uint64_t{INT32_MAX} - 1;
    const KnownBits bits = computeKnownBits(bound, layout_);
    return isUnsigned ? std::max<uint64_t>(bits.getMaxValue().getZExtValue(), 1) - 1
                      : bits.getSignedMaxValue().getZExtValue();
  }

  // A negative bound is one beyond 2^63 here. Where nothing else ends the loop, nobody ever sees what it has
  // counted.
  bool isEndlessBelowZero(uint64_t growth) const {
    return growth <= kSmallStep && loop.getExitingBlock() == loop.getLoopLatch() &&
           loop.isLoopInvariant(bound);
  }

  // A negative bound is beyond all counts when it has no sign, in 64 bits as in 32.
  void compareWithSigned(Value& smallNext) const {
    for (User* user : make_early_inc_range(next->users())) {
      ICmpInst::Predicate predicate;
      Value* narrow = nullptr;
      auto* const comparison = cast<Instruction>(user);
      if (!match(comparison, m_c_ICmp(predicate, m_Specific(next), m_SExt(m_Value(narrow)))) ||
          !narrow->getType()->isIntegerTy(kNarrow))
        continue;
      const bool followsIndex = isIndex_ && (isBehindAccess(*next) || isBehindAccess(*comparison));
      if (mostNext_ > INT32_MAX && (!followsIndex || ICmpInst::isSigned(predicate))) continue;
      comparison->replaceAllUsesWith(IRBuilder<>(comparison).CreateICmp(predicate, &smallNext, narrow));
    }
  }

  const DominatorTree& dominators_;
  const DataLayout& layout_;
  bool isIndex_ = false;  // wherever an iteration leads to another one
  uint64_t mostNext_ = 0;
};

bool narrowCounters(Function& function, Pass& pass) {
  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  auto* const evolution = pass.getAnalysisIfAvailable<ScalarEvolutionWrapperPass>();
  bool changed = false;
  for (const Loop* loop : loops->getLoopsInPreorder())
    if (Counter counter(*loop, *dominators); counter.isSmall()) {
      // Nobody asks it again until all counters are changed.
      if (evolution && !changed) evolution->getSE().forgetAllLoops();
      counter.narrow();
      changed = true;
    }
  return changed;
}

}  // namespace

Pass* createKIVNarrowCountersPass() {
  // How often a loop runs was found before its tests were rewritten, and often isn't found again.
  const auto usage = [](AnalysisUsage& usage) {
    usage.addPreserved<ScalarEvolutionWrapperPass>();
    usage.setPreservesCFG();
  };
  return makeFunctionPass(PassId::NarrowCounters, usage, narrowCounters);
}

}  // namespace llvm
