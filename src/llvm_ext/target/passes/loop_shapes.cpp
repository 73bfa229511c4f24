// Gives loops the shape that suits a wave best: one block behind the loop, at which its lanes meet again, and
// branches that stay in the loop when their condition holds.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm_ext/support/latch_test.h"
#include "llvm_ext/support/own_analyses.h"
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
class CountTest : public LatchTest {
 public:
  using LatchTest::LatchTest;

  bool takeNewCount() {
    if (!test || count != counter || next->getOperand(0) != counter || !match(step, m_APInt(step_)) ||
        !loop.isLoopInvariant(bound) ||
        (next->getOpcode() == Instruction::LShr ? !compareHalves() : !compareSums()))
      return false;
    count = next;
    replace();
    return true;
  }

 private:
  // `old < 4` becomes `(old >> 1) < 2`.
  bool compareHalves() {
    const APInt* number;
    if (!match(bound, m_APInt(number)) || !isOneOf(stays, ICmpInst::ICMP_ULT, ICmpInst::ICMP_UGE) ||
        next->isExact() || step_->ugt(number->countTrailingZeros()))
      return false;
    bound = ConstantInt::get(counter->getType(), number->lshr(*step_));
    return true;
  }

  // `old < 4` becomes `old + 1 < 5` where neither sum wraps around, and `old != n` becomes `old + 1 != n +
  // 1`.
  bool compareSums() {
    if (next->getOpcode() != Instruction::Add) return false;
    if (!sumsNeverWrap()) {
      if (endsAtBound()) stays = ICmpInst::ICMP_NE;
      if (!ICmpInst::isEquality(stays)) return false;
      // The test now reads the sum also when the loop ends: at the bound, or anywhere else.
      const bool leavesAtBound = stays == ICmpInst::ICMP_NE;
      next->setHasNoSignedWrap(leavesAtBound && next->hasNoSignedWrap() &&
                               addsExactly(rangeOf(*bound, true), true));
      next->setHasNoUnsignedWrap(leavesAtBound && next->hasNoUnsignedWrap() &&
                                 addsExactly(rangeOf(*bound, false), false));
    }
    bound = IRBuilder<>(loop.getLoopPreheader()->getTerminator()).CreateAdd(bound, next->getOperand(1));
    return true;
  }

  // The old count is the first one, or one step behind another with which the loop went on.
  bool sumsNeverWrap() const {
    const APInt* number;
    if (!match(bound, m_APInt(number)))
      return step_->isOne() && stays == ICmpInst::ICMP_SLT && addsExactly(rangeOf(*start, true), true) &&
             addsExactly(rangeOf(*bound, true), true);
    const bool isSigned = ICmpInst::isSigned(stays);
    const ConstantRange goesOn = ConstantRange::makeExactICmpRegion(stays, *number);
    return addsExactly(*number, isSigned) && addsExactly(goesOn, isSigned) &&
           addsExactly(goesOn.add(*step_), isSigned) && addsExactly(rangeOf(*start, isSigned), isSigned);
  }
  bool addsExactly(const ConstantRange& range, bool isSigned) const {
    return (isSigned ? range.signedAddMayOverflow(*step_) : range.unsignedAddMayOverflow(*step_)) ==
           ConstantRange::OverflowResult::NeverOverflows;
  }

  // Whether the count goes in steps of 1 from one side of the bound until it is there.
  bool endsAtBound() const {
    const bool goesUp = step_->isOne() && isOneOf(stays, ICmpInst::ICMP_ULT, ICmpInst::ICMP_SLT);
    const bool goesDown = step_->isAllOnes() && isOneOf(stays, ICmpInst::ICMP_UGT, ICmpInst::ICMP_SGT);
    if (!goesUp && !goesDown) return false;
    const CmpInst::Predicate orEqual = CmpInst::getNonStrictPredicate(stays);
    const bool isSigned = ICmpInst::isSigned(stays);
    return rangeOf(*start, isSigned).icmp(orEqual, rangeOf(*bound, isSigned)) ||
           isKnownBefore(orEqual, start, bound);
  }

  // Whether a branch on the way to the loop says so. What holds in front of the loops around it still does.
  bool isKnownBefore(CmpInst::Predicate predicate, const Value* a, const Value* b) const {
    constexpr unsigned kFarthest = 4;
    if (isa<Constant>(a)) std::swap(a, b), predicate = CmpInst::getSwappedPredicate(predicate);
    const BasicBlock* block = loop.getLoopPreheader();
    const Loop* outer = loop.getParentLoop();
    for (unsigned n = 0; n < kFarthest; ++n) {
      const BasicBlock* from = block->getSinglePredecessor();
      if (outer && block == outer->getHeader())
        from = outer->getLoopPreheader(), outer = outer->getParentLoop();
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

  const DataLayout& layout() const { return next->getModule()->getDataLayout(); }
  ConstantRange rangeOf(const Value& value, bool isSigned) const {
    const ConstantRange range = ConstantRange::fromKnownBits(computeKnownBits(&value, layout()), isSigned);
    if (!isSigned) return range;
    // Known bits don't tell that a half has one bit less, as the r of a loop from -r to r. Its signs do.
    const unsigned width = range.getBitWidth();
    if (const Value * negated; match(&value, m_Neg(m_Value(negated))))
      return ConstantRange(APInt(width, 0)).sub(rangeOf(*negated, true));
    const APInt end = APInt::getOneBitSet(width, width - ComputeNumSignBits(&value, layout()));
    return range.intersectWith(ConstantRange::getNonEmpty(-end, end), ConstantRange::Signed);
  }

  const APInt* step_ = nullptr;
};

// The last of a loop's copies tests its own count, as in `(old | 7) < 255`. Where all numbers are known, the
// new count is one that tells the end: `old + 8 != 256`.
bool testNewCount(const Loop& loop) {
  LatchTest latch(loop);
  const APInt *copy = nullptr, *bound = nullptr, *first = nullptr, *step = nullptr;
  if (!latch.test || latch.count == latch.next ||
      !isOneOf(latch.stays, ICmpInst::ICMP_ULT, ICmpInst::ICMP_SLT) ||
      !match(latch.next, m_Add(m_Value(), m_APInt(step))) || !match(latch.start, m_APInt(first)) ||
      !match(latch.bound, m_APInt(bound)) ||
      !match(latch.count, m_CombineOr(m_Add(m_Value(), m_APInt(copy)), m_Or(m_Value(), m_APInt(copy)))))
    return false;
  auto* const operation = cast<BinaryOperator>(latch.count);
  if (operation->getOpcode() == Instruction::Or && !isJoinedSum(*operation)) return false;

  // None of these sums wraps around, with or without a sign.
  constexpr uint64_t kLargest = INT32_MAX / 4;
  for (const APInt* number : {first, step, copy, bound})
    if (number->ugt(kLargest)) return false;
  if (latch.counter->getType()->getIntegerBitWidth() < 32 || step->isZero()) return false;
  const uint64_t start = first->getZExtValue() + copy->getZExtValue(), end = bound->getZExtValue();
  const uint64_t returns = start < end ? divideCeil(end - start, step->getZExtValue()) : 0;
  const uint64_t last = first->getZExtValue() + (returns + 1) * step->getZExtValue();
  latch.count = latch.next;
  latch.stays = ICmpInst::ICMP_NE;
  latch.bound = ConstantInt::get(latch.counter->getType(), last);
  latch.replace();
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
  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  bool changed =
      settings.loopExitUnification && unifyExits(function, *loops, *dominators, settings.maxLoopExitsToUnify);
  if (settings.loopConditionSimplification)
    for (const Loop* loop : loops->getLoopsInPreorder()) {
      changed |= CountTest(*loop).takeNewCount();
      changed |= testNewCount(*loop);
      changed |= simplifyConditions(*loop);
    }
  return changed;
}

}  // namespace llvm::HSAIL
