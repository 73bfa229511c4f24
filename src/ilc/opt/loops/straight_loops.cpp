#include "ilc/opt/loops/straight_loops.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/iterations.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

// The one break, which all come to. Null: there are several, or some that stand in ifs.
Block* OnlyWayOut(const LoopRegion* loop) {
  if (!loop->footer->predecessors.empty() || loop->numBreaks != 1 || (!loop->isWhile && CountOf(loop) <= 0))
    return nullptr;
  for (Block* end : loop->postFooter->predecessors)
    if (end->Is(BlockKind::Break)) return end->ifDepth == 0 ? end : nullptr;
  return nullptr;
}

void Straighten(LoopRegion* loop, Block* end) {
  end->kind = BlockKind::Simple;
  end->loop = nullptr;
  // Where a loop that counts would have gone in the end.
  if (!loop->isWhile) RemoveBlocks(loop->header->successors[1], loop->header->successors[1]);
  RemoveBlocks(loop->footer, loop->footer);
  DissolveLoop(loop);
}

}  // namespace

void StraightenLoops(CFG* cfg) {
  UpdateRegions(cfg);
  bool changed = false;
  for (Block* block : cfg->blocks) {
    if (!block->IsLoopHeader()) continue;
    LoopRegion* loop = block->loop;
    Block* end = OnlyWayOut(loop);
    if (!end) continue;
    Straighten(loop, end);
    changed = true;
  }
  if (!changed) return;
  UpdateRegions(cfg);
  RemoveUselessPhis(cfg);
}

}  // namespace ilc
