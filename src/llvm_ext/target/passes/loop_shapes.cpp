// Gives loops the shape that suits a wave best: one block behind the loop, at which its lanes meet again, and
// branches that stay in the loop when their condition holds.
#include <optional>

#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {
namespace {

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

struct CountTest {
  CmpInst::Predicate predicate;
  APInt bound;
};

// `old < 4` becomes `(old >> 1) < 2`.
std::optional<CountTest> testHalves(const CountTest& test, const APInt& shift) {
  if (test.predicate != ICmpInst::ICMP_ULT || shift.ugt(test.bound.countTrailingZeros())) return std::nullopt;
  return CountTest{test.predicate, test.bound.lshr(shift)};
}

// `old < 4` becomes `old + 1 < 5`.
std::optional<CountTest> testSum(const CountTest& test, const BinaryOperator& sum, const APInt& step) {
  const bool isSigned = CmpInst::isSigned(test.predicate);
  bool wraps = false;
  const APInt bound = isSigned ? test.bound.sadd_ov(step, wraps) : test.bound.uadd_ov(step, wraps);
  if (ICmpInst::isEquality(test.predicate)) return CountTest{test.predicate, bound};
  if (wraps || !(isSigned ? sum.hasNoSignedWrap() : sum.hasNoUnsignedWrap())) return std::nullopt;
  return CountTest{test.predicate, bound};
}

// `old < n` becomes `old + 1 <= n`.
CmpInst::Predicate withOneMore(CmpInst::Predicate predicate, const BinaryOperator& sum) {
  switch (predicate) {
    case ICmpInst::ICMP_SLT:
    case ICmpInst::ICMP_SGE:
      return sum.hasNoSignedWrap() ? CmpInst::getFlippedStrictnessPredicate(predicate)
                                   : CmpInst::BAD_ICMP_PREDICATE;
    case ICmpInst::ICMP_ULT:
    case ICmpInst::ICMP_UGE:
      return sum.hasNoUnsignedWrap() ? CmpInst::getFlippedStrictnessPredicate(predicate)
                                     : CmpInst::BAD_ICMP_PREDICATE;
    default:
      return CmpInst::BAD_ICMP_PREDICATE;
  }
}

// LLVM often tests a loop's count as it was before the last step, which then needs a register and a copy of
// its own in every iteration.
bool testNewCount(const Loop& loop) {
  using namespace PatternMatch;
  ICmpInst* const test = loop.getLatchCmpInst();
  auto* const old = test ? dyn_cast<PHINode>(test->getOperand(0)) : nullptr;
  if (!old || old->getParent() != loop.getHeader()) return false;
  auto* const next = dyn_cast<BinaryOperator>(old->getIncomingValueForBlock(loop.getLoopLatch()));
  const APInt* step;
  if (!next || next->getOperand(0) != old || !match(next->getOperand(1), m_APInt(step))) return false;

  Value* bound = test->getOperand(1);
  CmpInst::Predicate predicate = CmpInst::BAD_ICMP_PREDICATE;
  const bool isSum = next->getOpcode() == Instruction::Add;
  if (const APInt * constant; match(bound, m_APInt(constant))) {
    const CountTest before{test->getPredicate(), *constant};
    const auto after = isSum ? testSum(before, *next, *step)
                       : next->getOpcode() == Instruction::LShr && !next->isExact()
                           ? testHalves(before, *step)
                           : std::nullopt;
    if (after) {
      predicate = after->predicate;
      bound = ConstantInt::get(old->getType(), after->bound);
    }
  } else if (isSum && step->isOne() && loop.isLoopInvariant(bound)) {
    predicate = withOneMore(test->getPredicate(), *next);
  }
  if (predicate == CmpInst::BAD_ICMP_PREDICATE) return false;
  Instruction* const branch = loop.getLoopLatch()->getTerminator();
  branch->replaceUsesOfWith(test, IRBuilder<>(branch).CreateICmp(predicate, next, bound));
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
      changed |= testNewCount(*loop);
      changed |= simplifyConditions(*loop);
    }
  return changed;
}

}  // namespace llvm::HSAIL
