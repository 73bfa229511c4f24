// The blocks stay where they are, as regions and jumps know them. An empty one costs nothing.
#include "ilc/sched/straight_paths.h"

namespace ilc {
namespace {

bool CanLeave(const Block* block) {
  const IRInst* last = block->insts.Last();
  return block->successors.size() == 1 && !block->IsCall() && !block->Is(BlockKind::SubrExit) &&
         !(last && last->Is(InstControl));
}

bool CanTake(const Block* block) {
  const bool isPlain = block->Is(BlockKind::Simple) || block->HasIf();
  const IRInst* first = block->insts.First();
  return isPlain && block->predecessors.size() == 1 && !(first && first->op() == IrPhi);
}

}  // namespace

void JoinStraightPaths(CFG* cfg) {
  for (Block* block : cfg->ReversePostOrder()) {
    if (!CanLeave(block) || !CanTake(block->successors[0])) continue;
    Block* next = block->successors[0];
    IRInst* place = next->insts.First();
    for (IRInst* inst : block->insts) {
      // Loads and declarations hold everywhere, and stay together.
      if (inst->op() == IrPhi || (inst->Is(InstNoSlot) && inst->NumInputs() == 0)) continue;
      inst->Remove();
      place ? next->InsertBefore(place, inst) : next->Append(inst);
    }
  }
}

}  // namespace ilc
