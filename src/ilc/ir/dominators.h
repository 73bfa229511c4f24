#pragma once
#include "ilc/ir/cfg.h"
#include "sc/core/dominators.h"

namespace ilc {

// The graph as sc/core/dominators.h sees it. The program and each subroutine have a tree of their own.
struct BlockFlow {
  using Block = ilc::Block;

  uint32_t NumBlockIds() const { return cfg->numBlocks; }
  template <class Visit>
  void ForEachRoot(Visit&& visit) const {
    visit(cfg->entry);
    for (const Subroutine* subroutine : cfg->subroutines) visit(subroutine->entry);
  }
  const sc::Vector<Block*>& Out(const Block* block) const { return block->successors; }
  const sc::Vector<Block*>& In(const Block* block) const { return block->predecessors; }
  sc::TreeLinks<Block>& Links(Block* block) const { return block->dom; }

  CFG* cfg;
};

// Makes the trees anew. `postOrder` gets the reachable blocks.
void FindDominators(CFG* cfg, sc::Vector<Block*>* postOrder = nullptr);

// For questions, until the graph changes.
class Dominators : public sc::DominatorTree<BlockFlow> {
 public:
  explicit Dominators(CFG* cfg) : sc::DominatorTree<BlockFlow>(&cfg->compiler->passArena, {cfg}) {}
  using sc::DominatorTree<BlockFlow>::Dominates;
  bool Dominates(const IRInst* a, const IRInst* b) const {
    return a->block == b->block ? a == b || a->block->Precedes(a, b) : Dominates(a->block, b->block);
  }
};

}  // namespace ilc
