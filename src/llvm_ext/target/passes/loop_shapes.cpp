// Gives loops the shape that suits a wave best: one block behind the loop, at which its lanes meet again, and
// branches that stay in the loop when their condition holds.
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace PatternMatch;

using Edges = SmallVector<Loop::Edge, 8>;

// None when the loop has too few or too many exits, or a block that leaves it in two ways.
Edges edgesToUnify(const Loop& loop, unsigned exitLimit) {
  Edges edges;
  loop.getExitEdges(edges);
  SmallPtrSet<BasicBlock*, 8> exiting, exits;
  for (const auto& [from, to] : edges) {
    exiting.insert(from);
    exits.insert(to);
  }
  return exits.size() >= 2 && exits.size() < exitLimit && exiting.size() == edges.size() ? edges : Edges();
}

// What the phi took from the loop's edges now comes through a phi of the unified exit.
void reroute(PHINode& phi, const Edges& edges, BasicBlock& unified) {
  PHINode* carried =
      PHINode::Create(phi.getType(), edges.size(), phi.getName() + ".loop_unified", unified.getTerminator());
  for (const auto& [from, to] : edges)
    carried->addIncoming(
        to == phi.getParent() ? phi.removeIncomingValue(from, false) : UndefValue::get(phi.getType()), from);
  phi.addIncoming(carried, &unified);
}

// The new block remembers where the taken edge led, and goes there.
void unifyLoopExits(const Edges& edges, Function& function) {
  SetVector<BasicBlock*> exits;
  for (const auto& [from, to] : edges) exits.insert(to);
  BasicBlock* unified =
      BasicBlock::Create(function.getContext(), "unified_loop_exit", &function, exits.front());
  IRBuilder<> builder(unified);
  PHINode* selector = builder.CreatePHI(builder.getInt32Ty(), edges.size());
  SwitchInst* dispatch = builder.CreateSwitch(selector, exits.front());
  for (unsigned i = 1; i < exits.size(); ++i) dispatch->addCase(builder.getInt32(i), exits[i]);
  for (const auto& [from, to] : edges) {
    selector->addIncoming(builder.getInt32(find(exits, to) - exits.begin()), from);
    from->getTerminator()->replaceSuccessorWith(to, unified);
  }
  for (BasicBlock* exit : exits)
    for (PHINode& phi : exit->phis()) reroute(phi, edges, *unified);
}

bool simplifyConditions(const Loop& loop) {
  bool changed = false;
  SmallVector<BasicBlock*, 8> exiting;
  loop.getExitingBlocks(exiting);
  for (BasicBlock* block : exiting) {
    auto* branch = dyn_cast<BranchInst>(block->getTerminator());
    if (!branch || loop.contains(branch->getSuccessor(0))) continue;
    branch->setCondition(IRBuilder<>(branch).CreateNot(branch->getCondition(), "negate_loop_exit_cond"));
    branch->swapSuccessors();
    changed = true;
  }
  return changed;
}

// LLVM often tests a loop's count as it was before the last step, which then needs a register and a copy of
// its own in every iteration. The new count would do, too. But its flags don't promise that it doesn't wrap
// around in the last round, as nobody reads it there.
class CountTest {
 public:
  explicit CountTest(const Loop& loop) : loop_(loop) {}

  bool isOfOldCount() {
    test_ = loop_.getLatchCmpInst();
    old_ = test_ ? dyn_cast<PHINode>(test_->getOperand(0)) : nullptr;
    if (!old_ || old_->getParent() != loop_.getHeader() || !loop_.getLoopPreheader()) return false;
    bound_ = test_->getOperand(1);
    next_ = dyn_cast<BinaryOperator>(old_->getIncomingValueForBlock(loop_.getLoopLatch()));
    staysOnTrue_ = loop_.getLoopLatch()->getTerminator()->getSuccessor(0) == loop_.getHeader();
    stays_ = staysOnTrue_ ? test_->getPredicate() : test_->getInversePredicate();
    return next_ && next_->getOperand(0) == old_ && match(next_->getOperand(1), m_APInt(step_)) &&
           loop_.isLoopInvariant(bound_);
  }

  bool takeNewCount() {
    if (next_->getOpcode() == Instruction::LShr ? !compareHalves() : !compareSums()) return false;
    Instruction* const branch = loop_.getLoopLatch()->getTerminator();
    branch->replaceUsesOfWith(
        test_, IRBuilder<>(branch).CreateICmp(staysOnTrue_ ? stays_ : CmpInst::getInversePredicate(stays_),
                                              next_, bound_));
    if (test_->use_empty()) test_->eraseFromParent();
    return true;
  }

 private:
  // `old < 4` becomes `(old >> 1) < 2`.
  bool compareHalves() {
    const APInt* bound;
    if (!match(bound_, m_APInt(bound)) || !isOneOf(stays_, ICmpInst::ICMP_ULT, ICmpInst::ICMP_UGE) ||
        next_->isExact() || step_->ugt(bound->countTrailingZeros()))
      return false;
    bound_ = ConstantInt::get(old_->getType(), bound->lshr(*step_));
    return true;
  }

  // `old < 4` becomes `old + 1 < 5` where neither sum wraps around, and `old != n` becomes `old + 1 != n +
  // 1`.
  bool compareSums() {
    if (next_->getOpcode() != Instruction::Add) return false;
    if (!sumsNeverWrap()) {
      if (endsAtBound()) stays_ = ICmpInst::ICMP_NE;
      if (!ICmpInst::isEquality(stays_)) return false;
      // The test now reads the sum also when the loop ends: at the bound, or anywhere else.
      const bool leavesAtBound = stays_ == ICmpInst::ICMP_NE;
      next_->setHasNoSignedWrap(leavesAtBound && next_->hasNoSignedWrap() &&
                                addsExactly(rangeOf(*bound_, true), true));
      next_->setHasNoUnsignedWrap(leavesAtBound && next_->hasNoUnsignedWrap() &&
                                  addsExactly(rangeOf(*bound_, false), false));
    }
    bound_ = IRBuilder<>(loop_.getLoopPreheader()->getTerminator()).CreateAdd(bound_, next_->getOperand(1));
    return true;
  }

  // The old count is the first one, or one step behind another with which the loop went on.
  bool sumsNeverWrap() const {
    const APInt* bound;
    if (!match(bound_, m_APInt(bound))) return false;
    const bool isSigned = ICmpInst::isSigned(stays_);
    const ConstantRange goesOn = ConstantRange::makeExactICmpRegion(stays_, *bound);
    return addsExactly(*bound, isSigned) && addsExactly(goesOn, isSigned) &&
           addsExactly(goesOn.add(*step_), isSigned) && addsExactly(rangeOf(*first(), isSigned), isSigned);
  }
  bool addsExactly(const ConstantRange& range, bool isSigned) const {
    return (isSigned ? range.signedAddMayOverflow(*step_) : range.unsignedAddMayOverflow(*step_)) ==
           ConstantRange::OverflowResult::NeverOverflows;
  }

  // Whether the count goes in steps of 1 from one side of the bound until it is there.
  bool endsAtBound() const {
    const bool goesUp = step_->isOne() && isOneOf(stays_, ICmpInst::ICMP_ULT, ICmpInst::ICMP_SLT);
    const bool goesDown = step_->isAllOnes() && isOneOf(stays_, ICmpInst::ICMP_UGT, ICmpInst::ICMP_SGT);
    if (!goesUp && !goesDown) return false;
    const CmpInst::Predicate orEqual = CmpInst::getNonStrictPredicate(stays_);
    const bool isSigned = ICmpInst::isSigned(stays_);
    return rangeOf(*first(), isSigned).icmp(orEqual, rangeOf(*bound_, isSigned)) ||
           isKnownBefore(orEqual, first(), bound_);
  }

  // Whether a branch on the way to the loop says so.
  bool isKnownBefore(CmpInst::Predicate predicate, const Value* a, const Value* b) const {
    constexpr unsigned kFarthest = 4;
    if (isa<Constant>(a)) std::swap(a, b), predicate = CmpInst::getSwappedPredicate(predicate);
    const BasicBlock* block = loop_.getLoopPreheader();
    for (unsigned n = 0; n < kFarthest; ++n) {
      const BasicBlock* const from = block->getSinglePredecessor();
      if (!from) return false;
      const auto* branch = dyn_cast<BranchInst>(from->getTerminator());
      if (branch && branch->isConditional() && branch->getSuccessor(0) != branch->getSuccessor(1) &&
          isImpliedCondition(branch->getCondition(), predicate, a, b, layout(),
                             branch->getSuccessor(0) == block) == true)
        return true;
      block = from;
    }
    return false;
  }

  const Value* first() const { return old_->getIncomingValueForBlock(loop_.getLoopPreheader()); }
  const DataLayout& layout() const { return old_->getModule()->getDataLayout(); }
  ConstantRange rangeOf(const Value& value, bool isSigned) const {
    return ConstantRange::fromKnownBits(computeKnownBits(&value, layout()), isSigned);
  }

  const Loop& loop_;
  ICmpInst* test_ = nullptr;
  PHINode* old_ = nullptr;
  BinaryOperator* next_ = nullptr;
  const APInt* step_ = nullptr;
  Value* bound_ = nullptr;
  CmpInst::Predicate stays_ = CmpInst::BAD_ICMP_PREDICATE;  // the loop goes on when it holds
  bool staysOnTrue_ = false;
};

// The last of a loop's copies tests its own count, as in `(old | 7) < 255`. Where all numbers are known, the
// new count is one that tells the end: `old + 8 != 256`.
bool testNewCount(const Loop& loop) {
  ICmpInst* const test = loop.getLatchCmpInst();
  BasicBlock* const latch = loop.getLoopLatch();
  Value* counter = nullptr;
  const APInt *copy = nullptr, *bound = nullptr, *first = nullptr, *step = nullptr;
  if (!test || !loop.getLoopPreheader() || !match(test->getOperand(1), m_APInt(bound)) ||
      !match(test->getOperand(0),
             m_CombineOr(m_Add(m_Value(counter), m_APInt(copy)), m_Or(m_Value(counter), m_APInt(copy)))))
    return false;
  const bool staysOnTrue = latch->getTerminator()->getSuccessor(0) == loop.getHeader();
  const CmpInst::Predicate stays = staysOnTrue ? test->getPredicate() : test->getInversePredicate();
  auto* const old = dyn_cast<PHINode>(counter);
  if (!isOneOf(stays, ICmpInst::ICMP_ULT, ICmpInst::ICMP_SLT) || !old ||
      old->getParent() != loop.getHeader() ||
      !match(old->getIncomingValueForBlock(loop.getLoopPreheader()), m_APInt(first)))
    return false;
  auto* const next = dyn_cast<BinaryOperator>(old->getIncomingValueForBlock(latch));
  const DataLayout& layout = old->getModule()->getDataLayout();
  if (!next || next == test->getOperand(0) || !match(next, m_Add(m_Specific(old), m_APInt(step))) ||
      (match(test->getOperand(0), m_Or(m_Value(), m_Value())) &&
       !haveNoCommonBitsSet(old, ConstantInt::get(old->getType(), *copy), layout)))
    return false;

  // None of these sums wraps around, with or without a sign.
  constexpr uint64_t kLargest = INT32_MAX / 4;
  for (const APInt* number : {first, step, copy, bound})
    if (number->ugt(kLargest)) return false;
  if (old->getType()->getIntegerBitWidth() < 32 || step->isZero()) return false;
  const uint64_t start = first->getZExtValue() + copy->getZExtValue(), end = bound->getZExtValue();
  const uint64_t returns = start < end ? divideCeil(end - start, step->getZExtValue()) : 0;
  const uint64_t last = first->getZExtValue() + (returns + 1) * step->getZExtValue();
  Instruction* const branch = latch->getTerminator();
  IRBuilder<> builder(branch);
  branch->replaceUsesOfWith(test, builder.CreateICmp(staysOnTrue ? ICmpInst::ICMP_NE : ICmpInst::ICMP_EQ,
                                                     next, ConstantInt::get(old->getType(), last)));
  if (test->use_empty()) test->eraseFromParent();
  return true;
}

// A loop's exit may be entered from elsewhere, too, and so from another loop's unified exit. The blocks of
// loops stay as they are, so the loops remain known. Values that were defined on the way to one exit only
// would no longer dominate their uses; phis at the exits carry them.
bool unifyExits(Function& function, const LoopInfo& loops, const DominatorTree& dominators,
                unsigned exitLimit) {
  std::vector<Loop*> chosen;
  for (Loop* loop : loops)
    if (!edgesToUnify(*loop, exitLimit).empty()) chosen.push_back(loop);
  for (Loop* loop : chosen) formLCSSARecursively(*loop, dominators, &loops, nullptr);
  for (Loop* loop : chosen) unifyLoopExits(edgesToUnify(*loop, exitLimit), function);
  return !chosen.empty();
}

}  // namespace

bool shapeLoops(Function& function, const Settings& settings) {
  if (function.size() == 1) return false;
  const DominatorTree dominators(function);
  const LoopInfo loops(dominators);
  bool changed =
      settings.loopExitUnification && unifyExits(function, loops, dominators, settings.maxLoopExitsToUnify);
  if (settings.loopConditionSimplification)
    for (const Loop* loop : loops.getLoopsInPreorder()) {
      if (CountTest test(*loop); test.isOfOldCount()) changed |= test.takeNewCount();
      changed |= testNewCount(*loop);
      changed |= simplifyConditions(*loop);
    }
  return changed;
}

}  // namespace llvm::HSAIL
