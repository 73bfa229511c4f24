/*
 * Takes ifs and loops that do nothing out of the graph, for at most eight rounds. RemoveRegions
 * walks the blocks in order with a stack of open regions; whatever does something marks the
 * innermost one, which passes the mark outwards when it closes. Dead code is cleared after each
 * round that removed something, as this can empty further regions. Last, empty plain blocks are
 * spliced out and the region data is brought up to date.
 */
#include "ilc/opt/flow/empty_ifs.h"

#include "ilc/opt/dead_code.h"
#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/iterations.h"

namespace ilc {
namespace {

// Everything between header and footer goes.
void RemoveIf(IfRegion* region, CFG* cfg) {
  Block* const header = region->header;
  RemoveBlocks(header->Next(), region->footer->Prev());
  cfg->MakeEdge(header, region->footer);
  DissolveIf(region);
}

// Whether the loop only counts to its end, and nobody asks for the count. A compute program may wait that
// way, so its loops stay.
bool OnlyCounts(const LoopRegion* loop) {
  // The start is the only instruction in the header, so no phi carries a value from one turn to
  // the next.
  return loop->header->cfg->shaderType != ShaderType::Compute && loop->start->op() == IrLoopStart &&
         loop->header->insts.HasOneNode() && loop->header->predecessors.size() == 2;
}

bool RemoveRegions(CFG* cfg) {
  struct Open {
    IfRegion* region;  // null: a loop
    bool isEmpty;
  };
  sc::Vector<Open> open(&cfg->compiler->passArena, 16);
  const auto fill = [&open] {
    if (!open.empty()) open.back().isEmpty = false;
  };
  bool changed = false;
  for (Block* block : cfg->blocks) {
    if (block->IsIfHeader()) {
      // What is computed before the condition belongs to the region around this if, so that one is
      // marked before the push.
      if (!block->insts.HasOneNode()) fill();
      open.push_back({block->ifRegion, true});
    } else if (block->IsIfFooter()) {
      // A phi here chooses between the paths, so it marks this if, which is still on the stack.
      if (!block->insts.IsEmpty()) fill();
      const Open closed = open.pop_back();
      if (!closed.isEmpty) {
        fill();
        continue;
      }
      RemoveIf(closed.region, cfg);
      changed = true;
    } else if (block->IsLoopHeader()) {
      open.push_back({nullptr, OnlyCounts(block->loop)});
    } else if (block->Is(BlockKind::PostLoopFooter)) {
      if (!open.pop_back().isEmpty || !block->insts.IsEmpty()) {
        fill();
        continue;
      }
      RemoveLoop(block->loop);
      changed = true;
    } else if ((!block->Is(BlockKind::Simple) && !block->Is(BlockKind::LoopFooter)) ||
               !block->insts.IsEmpty()) {
      fill();
    }
  }
  return changed;
}

bool IsPlain(const Block* block, BlockKind end) { return block->Is(BlockKind::Simple) || block->Is(end); }

void SpliceEmptyBlocks(CFG* cfg) {
  // An empty block between an if's header and its footer stays, since neither neighbour is plain.
  for (Block* block : cfg->blocks)
    if (block->Is(BlockKind::Simple) && block->insts.IsEmpty() && block->predecessors.size() == 1 &&
        block->successors.size() == 1 && IsPlain(block->predecessors[0], BlockKind::Entry) &&
        IsPlain(block->successors[0], BlockKind::Exit))
      cfg->Splice(block);
}

}  // namespace

void RemoveEmptyIfs(CFG* cfg) {
  // A condition may have been all that an earlier if was for.
  constexpr int kMostRounds = 8;
  bool changed = false;
  for (int round = 0; round < kMostRounds && RemoveRegions(cfg); ++round) {
    RemoveDeadCode(cfg);
    changed = true;
  }
  SpliceEmptyBlocks(cfg);
  if (changed) UpdateRegions(cfg);
}

}  // namespace ilc
