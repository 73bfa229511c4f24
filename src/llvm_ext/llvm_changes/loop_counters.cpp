// Counts in 32 bits where a loop's counter has 64, as in `for (size_t i = 0; i < n; ++i)`. The chip adds and
// compares 64 bits in several steps, and the scalar unit can't compare them at all.
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/address_spaces.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

using namespace PatternMatch;

constexpr unsigned kNarrow = 32, kWide = 64, kWord = 4;
constexpr uint64_t kMost = UINT32_MAX;
// No object has 8 GB. Where each iteration accesses the word that the counter tells, that bounds it.
constexpr uint64_t kLastIndex = INT32_MAX;

class Counter {
 public:
  Counter(const Loop& loop, const DominatorTree& dominators, PHINode& counter)
      : loop_(loop),
        dominators_(dominators),
        counter_(counter),
        layout_(counter.getModule()->getDataLayout()) {}

  // Whether 32 bits without a sign hold the counter and its next value in each iteration.
  bool isSmall() {
    start_ = counter_.getIncomingValueForBlock(loop_.getLoopPreheader());
    next_ = dyn_cast<Instruction>(counter_.getIncomingValueForBlock(loop_.getLoopLatch()));
    Value* bound = nullptr;
    if (!next_ || !match(next_, m_c_Add(m_Specific(&counter_), m_Value(step_))) ||
        !loop_.isLoopInvariant(step_) || !(bound = findBound()))
      return false;
    const uint64_t first = mostOf(*start_), step = mostOf(*step_);
    if (first > kMost || step > kMost) return false;
    uint64_t last = std::max(first, lastBefore(*bound));
    isIndex_ = (last > kMost || last + step > kMost) && isExtended(*bound) && isIndex();
    // An iteration that ends before its access has no index, but may have counted on.
    if (isIndex_) last = isBehindAccess(*next_) ? kLastIndex : std::max(first, kLastIndex + step);
    if (last > kMost || last + step > kMost) return false;
    mostNext_ = last + step;
    return true;
  }

  void narrow() {
    IRBuilder<> builder(loop_.getLoopPreheader()->getTerminator());
    Type *const narrow = builder.getInt32Ty(), *const wide = builder.getInt64Ty();
    Value *const start = builder.CreateTrunc(start_, narrow), *const step =
                                                                  builder.CreateTrunc(step_, narrow);
    builder.SetInsertPoint(&counter_);
    PHINode* const counter = builder.CreatePHI(narrow, 2, counter_.getName());
    builder.SetInsertPoint(next_);
    Value* const next = builder.CreateNUWAdd(counter, step);
    counter->addIncoming(start, loop_.getLoopPreheader());
    counter->addIncoming(next, loop_.getLoopLatch());
    compareWithSigned(*next);
    next_->replaceAllUsesWith(builder.CreateZExt(next, wide));
    builder.SetInsertPoint(counter_.getParent(), counter_.getParent()->getFirstInsertionPt());
    counter_.replaceAllUsesWith(builder.CreateZExt(counter, wide));
    next_->eraseFromParent();
    counter_.eraseFromParent();
  }

 private:
  uint64_t mostOf(const Value& value) const {
    return computeKnownBits(&value, layout_).getMaxValue().getZExtValue();
  }

  static bool isExtended(const Value& value) {
    const Value* narrow = nullptr;
    return match(&value, m_ZExtOrSExt(m_Value(narrow))) && narrow->getType()->getIntegerBitWidth() <= kNarrow;
  }

  bool isIndex() const {
    const auto isAccess = [&](const User* user, const Value* address) {
      return getLoadStorePointerOperand(user) == address &&
             dominators_.dominates(cast<Instruction>(user)->getParent(), loop_.getLoopLatch()) &&
             loop_.contains(cast<Instruction>(user));
    };
    return any_of(counter_.users(), [&](const User* user) {
      const auto* address = dyn_cast<GetElementPtrInst>(user);
      return address && address->getNumIndices() == 1 &&
             (address->getAddressSpace() == kGlobalSpace || address->getAddressSpace() == kConstantSpace) &&
             layout_.getTypeAllocSize(address->getSourceElementType()) >= kWord &&
             any_of(address->users(), [&](const User* access) { return isAccess(access, address); });
    });
  }

  // Of an iteration that accesses the word which the counter tells.
  bool isBehindAccess(const Instruction& instruction) const {
    return instruction.getParent() == loop_.getLoopLatch();
  }

  // What the next value has to be below for another iteration.
  Value* findBound() {
    const auto* branch = dyn_cast<BranchInst>(loop_.getLoopLatch()->getTerminator());
    Value* bound = nullptr;
    if (!branch || !branch->isConditional() ||
        !match(branch->getCondition(), m_c_ICmp(stays_, m_Specific(next_), m_Value(bound))))
      return nullptr;
    if (branch->getSuccessor(0) != loop_.getHeader()) stays_ = ICmpInst::getInversePredicate(stays_);
    return stays_ == ICmpInst::ICMP_ULT || stays_ == ICmpInst::ICMP_SLT ? bound : nullptr;
  }

  // The largest count with which another iteration begins. The first one isn't negative, and nor are the
  // others.
  uint64_t lastBefore(const Value& bound) const {
    const KnownBits bits = computeKnownBits(&bound, layout_);
    if (stays_ == ICmpInst::ICMP_ULT) return std::max<uint64_t>(bits.getMaxValue().getZExtValue(), 1) - 1;
    return isExtended(bound) && isa<SExtInst>(bound) ? uint64_t{INT32_MAX} - 1
                                                     : bits.getSignedMaxValue().getZExtValue();
  }

  // A negative bound is beyond all counts when it has no sign, in 64 bits as in 32.
  void compareWithSigned(Value& next) const {
    for (User* user : make_early_inc_range(next_->users())) {
      ICmpInst::Predicate predicate;
      Value* bound = nullptr;
      auto* const test = cast<Instruction>(user);
      if (!match(test, m_c_ICmp(predicate, m_Specific(next_), m_SExt(m_Value(bound)))) ||
          !bound->getType()->isIntegerTy(kNarrow))
        continue;
      const bool followsIndex = isIndex_ && (isBehindAccess(*next_) || isBehindAccess(*test));
      if (mostNext_ > INT32_MAX && (!followsIndex || ICmpInst::isSigned(predicate))) continue;
      test->replaceAllUsesWith(IRBuilder<>(test).CreateICmp(predicate, &next, bound));
    }
  }

  const Loop& loop_;
  const DominatorTree& dominators_;
  PHINode& counter_;
  const DataLayout& layout_;
  Value *start_ = nullptr, *step_ = nullptr;
  Instruction* next_ = nullptr;
  ICmpInst::Predicate stays_ = ICmpInst::BAD_ICMP_PREDICATE;
  bool isIndex_ = false;  // wherever an iteration leads to another one
  uint64_t mostNext_ = 0;
};

bool narrowCounters(Function& function) {
  const DominatorTree dominators(function);
  const LoopInfo loops(dominators);
  bool changed = false;
  for (const Loop* loop : loops.getLoopsInPreorder()) {
    if (!loop->getLoopPreheader() || !loop->getLoopLatch()) continue;
    for (PHINode& phi : make_early_inc_range(loop->getHeader()->phis()))
      if (Counter counter(*loop, dominators, phi); phi.getType()->isIntegerTy(kWide) && counter.isSmall()) {
        counter.narrow();
        changed = true;
      }
  }
  return changed;
}

}  // namespace

Pass* createKIVNarrowCountersPass() {
  return makeFunctionPass(PassId::NarrowCounters, preservesCFG, narrowCounters);
}

}  // namespace llvm
