#include "llvm_ext/support/latch_test.h"

#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"

namespace llvm {

LatchTest::LatchTest(const Loop& loop)
    : loop(loop), test(loop.getLoopPreheader() ? loop.getLatchCmpInst() : nullptr) {
  if (!test) return;
  branch_ = loop.getLoopLatch()->getTerminator();
  staysOnTrue_ = branch_->getSuccessor(0) == loop.getHeader();
  stays = staysOnTrue_ ? test->getPredicate() : test->getInversePredicate();
  count = test->getOperand(0), bound = test->getOperand(1);
  if (loop.isLoopInvariant(count)) std::swap(count, bound), stays = CmpInst::getSwappedPredicate(stays);

  const auto* const operation = dyn_cast<BinaryOperator>(count);
  for (PHINode& phi : loop.getHeader()->phis())
    if (count == &phi || (operation && is_contained(operation->operand_values(), &phi))) counter = &phi;
  next = counter ? dyn_cast<BinaryOperator>(counter->getIncomingValueForBlock(loop.getLoopLatch())) : nullptr;
  if (next) step = next->getOperand(next->getOperand(0) == counter);
  if (next && is_contained(next->operand_values(), counter) && loop.isLoopInvariant(step))
    start = counter->getIncomingValueForBlock(loop.getLoopPreheader());
  else
    test = nullptr;
}

void LatchTest::replace() {
  const CmpInst::Predicate predicate = staysOnTrue_ ? stays : CmpInst::getInversePredicate(stays);
  branch_->replaceUsesOfWith(test, IRBuilder<>(branch_).CreateICmp(predicate, count, bound));
  if (test->use_empty()) test->eraseFromParent();
}

bool accessesAlways(const User& instruction, const Value& address, const Loop& loop,
                    const DominatorTree& dominators) {
  const BasicBlock* const block = cast<Instruction>(instruction).getParent();
  return getLoadStorePointerOperand(&instruction) == &address && loop.contains(block) &&
         dominators.dominates(block, loop.getLoopLatch());
}

}  // namespace llvm
