#include "ilc/opt/flow/empty_ifs.h"

#include "ilc/opt/dead_code.h"
#include "ilc/opt/flow/regions.h"

namespace ilc {
namespace {

// Everything between header and footer goes.
void RemoveIf(IfRegion* region, CFG* cfg) {
  Block* const header = region->header;
  RemoveBlocks(header->Next(), region->footer->Prev());
  cfg->MakeEdge(header, region->footer);
  DissolveIf(region);
}

bool RemoveIfs(CFG* cfg) {
  struct Open {
    IfRegion* region;
    bool isEmpty;
  };
  sc::Vector<Open> open(&cfg->compiler->passArena, 16);
  const auto fill = [&open] {
    if (!open.empty()) open.back().isEmpty = false;
  };
  bool changed = false;
  for (Block* block : cfg->blocks) {
    if (block->IsIfHeader()) {
      if (!block->insts.HasOneNode()) fill();
      open.push_back({block->ifRegion, true});
    } else if (block->IsIfFooter()) {
      if (!block->insts.IsEmpty()) fill();
      const Open closed = open.pop_back();
      if (!closed.isEmpty) {
        fill();
        continue;
      }
      RemoveIf(closed.region, cfg);
      changed = true;
    } else if (!block->Is(BlockKind::Simple) || !block->insts.IsEmpty()) {
      fill();
    }
  }
  return changed;
}

bool IsPlain(const Block* block, BlockKind end) { return block->Is(BlockKind::Simple) || block->Is(end); }

void SpliceEmptyBlocks(CFG* cfg) {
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
  for (int round = 0; round < kMostRounds && RemoveIfs(cfg); ++round) {
    RemoveDeadCode(cfg);
    changed = true;
  }
  SpliceEmptyBlocks(cfg);
  if (changed) UpdateRegions(cfg);
}

}  // namespace ilc
