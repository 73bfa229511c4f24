// Finds the loops with a single exit edge, outside of the ifs in them.

#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// Goes on over empty blocks; the last one may be anything.
SCBlock* SkipEmptyBlocks(SCBlock* block, const SCBlock* end) {
  while (block && block != end && !block->HasInstructions() && block->NumSuccs() == 1 && !block->IsBreak())
    block = block->GetSuccessor(0);
  return block;
}

}  // namespace

bool CheckForSimpleSingleExitLoop(const WhileLoop* loop) {
  if (loop->HasContinue() || loop->exit->NumPreds() != 1) return false;
  const CFRegion* region = loop->exit->GetPredecessor(0)->region;
  if (!region->IsIfWithBreak() || region->parent != loop) return false;
  const SCBlock* test = region->header;
  if (!test->HasOneInst() || !IsForLanes(test->insts.Last())) return false;
  const SCBlock* stay = region->footer;
  const SCBlock* out = SkipEmptyBlocks(test->GetSuccessor(0), stay);
  return out->IsBreak() && !out->HasInstructions() && SkipEmptyBlocks(test->GetSuccessor(1), stay) == stay;
}

}  // namespace sc
