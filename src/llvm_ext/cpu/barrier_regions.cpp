// A barrier that every work-item passes exactly once cuts the function in two.
#include "llvm_ext/cpu/barrier_regions.h"

#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

// Gives the block in which the code then begins.
BasicBlock* isolateEntryBlock(Function& function) {
  BasicBlock& entry = function.getEntryBlock();
  BasicBlock* code = entry.splitBasicBlock(entry.begin(), "body");
  for (Instruction& instruction : make_early_inc_range(*code))
    if (auto* slot = dyn_cast<AllocaInst>(&instruction); slot && isa<ConstantInt>(slot->getArraySize()))
      slot->moveBefore(entry.getTerminator());
  entry.setName("entry");
  return code;
}

BasicBlock* isolateExitBlock(Function& function) {
  BasicBlock* joined = BasicBlock::Create(function.getContext(), "isolated.return", &function);
  for (BasicBlock& block : function) {
    if (!isa_and_nonnull<ReturnInst>(block.getTerminator())) continue;
    block.getTerminator()->eraseFromParent();
    BranchInst::Create(joined, &block);
  }
  return joined->splitBasicBlock(ReturnInst::Create(function.getContext(), joined), "exit");
}

SmallPtrSet<BasicBlock*, 8> splitAtBarriers(Function& function, const Function* barrier) {
  SmallPtrSet<BasicBlock*, 8> behindBarriers;
  if (!barrier) return behindBarriers;
  for (CallInst* call : callsOf(*barrier)) {
    if (call->getFunction() != &function) continue;
    behindBarriers.insert(
        call->getParent()->splitBasicBlock(call, call->getParent()->getName() + ".barrier"));
    call->eraseFromParent();
  }
  return behindBarriers;
}

SmallPtrSet<const BasicBlock*, 16> blocksInCycles(Function& function) {
  SmallPtrSet<const BasicBlock*, 16> blocks;
  for (auto component = scc_begin(&function); !component.isAtEnd(); ++component)
    if (component.hasCycle()) blocks.insert(component->begin(), component->end());
  return blocks;
}

}  // namespace

std::vector<BarrierRegion> calculateBarrierRegions(Function& function, const Function* barrier) {
  removeUnreachableBlocks(function);
  BasicBlock* start = isolateEntryBlock(function);
  BasicBlock* exit = isolateExitBlock(function);
  const SmallPtrSet<BasicBlock*, 8> barriers = splitAtBarriers(function, barrier);
  const SmallPtrSet<const BasicBlock*, 16> repeated = blocksInCycles(function);
  const OwnDominators dominators(function);

  // In this order a block comes behind all that dominate it.
  std::vector<BarrierRegion> regions = {{start, exit, {}}};
  for (BasicBlock* block : ReversePostOrderTraversal<Function*>(&function)) {
    if (!barriers.contains(block)) continue;
    if (dominators->isReachableFromEntry(exit) && dominators->dominates(block, exit) &&
        !repeated.contains(block)) {
      regions.back().end = block;
      regions.push_back({block, exit, {}});
    } else {
      const auto isAround = [&](const BarrierRegion& region) {
        return dominators->dominates(region.entry, block);
      };
      find_if(reverse(regions), isAround)->innerBarriers.push_back(block);
    }
  }
  return regions;
}

}  // namespace llvm
