// For a block that is a loop by itself, LLVM's fast register allocator looks for each value from the block's
// start on. So a long one gets a block of its own for the way back.
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {

bool separateBackEdges(Function& function, const Settings&) {
  constexpr size_t kLongBlock = 500;
  SmallVector<BasicBlock*, 8> loops;
  for (BasicBlock& block : function)
    if (is_contained(successors(&block), &block) && block.size() > kLongBlock) loops.push_back(&block);
  bool changed = false;
  for (BasicBlock* loop : loops) {
    Instruction* const branch = loop->getTerminator();
    for (unsigned i = 0; i < branch->getNumSuccessors(); ++i)
      if (branch->getSuccessor(i) == loop) changed |= SplitCriticalEdge(branch, i) != nullptr;
  }
  return changed;
}

}  // namespace llvm::HSAIL
