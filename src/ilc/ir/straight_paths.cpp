// The blocks stay where they are, as regions and jumps know them. An empty one costs nothing.
#include "ilc/ir/straight_paths.h"

namespace ilc {
namespace {

// What the control flow does by itself, as reading a timer, stays in its block.
bool CanLeave(const Block* block) {
  const IRInst* last = block->insts.Last();
  return block->successors.size() == 1 && !block->IsCall() && !block->Is(BlockKind::SubrExit) &&
         !(last && (last->Is(InstControl) || (block->Is(BlockKind::SyncBarrier) && last == block->barrier)));
}

bool CanTake(const Block* block, bool takesIfs) {
  const bool isPlain = block->Is(BlockKind::Simple) || (takesIfs && block->HasIf());
  const IRInst* first = block->insts.First();
  return isPlain && block->predecessors.size() == 1 && !(first && first->op() == IrPhi);
}

void Join(CFG* cfg, bool takesIfs) {
  for (Block* block : cfg->ReversePostOrder()) {
    if (!CanLeave(block) || !CanTake(block->successors[0], takesIfs)) continue;
    Block* next = block->successors[0];
    IRInst* place = next->insts.First();
    for (IRInst* inst : block->insts) {
      // Loads and declarations hold everywhere, and stay together. What a call gave stands behind it.
      if (inst->op() == IrPhi || inst->op() == IrCalleeDef ||
          (inst->Is(InstNoSlot) && inst->NumInputs() == 0))
        continue;
      inst->Remove();
      place ? next->InsertBefore(place, inst) : next->Append(inst);
    }
  }
}

}  // namespace

void JoinStraightPaths(CFG* cfg) { Join(cfg, true); }
void JoinSimpleBlocks(CFG* cfg) { Join(cfg, false); }

}  // namespace ilc
