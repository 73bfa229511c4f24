// Where each way to a block has computed the same, optimisers hand it on by a phi. So a loop whose body also
// asks for the next count has no counter that ours would find. Here the block computes it anew.
#include "llvm/IR/InstIterator.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// What all ways hand on; null if they don't agree. Its operands are there on each way, and so in the block.
const Instruction* repeatedValue(const PHINode& phi) {
  const auto* first = dyn_cast<Instruction>(phi.getIncomingValue(0));
  const bool isCheap =
      first && (isa<CastInst>(first) || (isa<BinaryOperator>(first) && !first->isIntDivRem()));
  return isCheap && !is_contained(first->operand_values(), &phi) &&
                 all_of(phi.incoming_values(),
                        [&](const Value* value) {
                          const auto* other = dyn_cast<Instruction>(value);
                          return other && other->isIdenticalToWhenDefined(first);
                        })
             ? first
             : nullptr;
}

}  // namespace

void repeatValues(Module& module) {
  SmallVector<PHINode*, 8> phis;
  for (Function& function : module)
    for (Instruction& instruction : instructions(function))
      if (auto* phi = dyn_cast<PHINode>(&instruction); phi && phi->getNumIncomingValues() > 0)
        phis.push_back(phi);
  for (PHINode* phi : phis) {
    const Instruction* value = repeatedValue(*phi);
    if (!value) continue;
    Instruction* copy = value->clone();
    for (const Value* other : phi->incoming_values()) copy->andIRFlags(other);
    copy->insertBefore(&*phi->getParent()->getFirstInsertionPt());
    phi->replaceAllUsesWith(copy);
    phi->eraseFromParent();
  }
}

}  // namespace KivSpir
