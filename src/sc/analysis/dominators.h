#pragma once
#include "sc/core/dominators.h"
#include "sc/ir/cfg.h"

// The trees of dominators and post-dominators, SCBlock::dom and SCBlock::postDom. Each function has one of
// its own, from its header or from its exit on.
//
//   FindDominators(cfg);
//   BlockDominators dominators(cfg, false);
//   if (dominators.Dominates(a, b)) ...
namespace sc {

// Compute the trees anew. A block that no entry leads to has no place in them. `postOrder` gets the others.
void FindDominators(SCCFG* cfg, Vector<SCBlock*>* postOrder = nullptr);
void FindPostDominators(SCCFG* cfg);

// The graph as core/dominators.h sees it.
struct BlockFlow {
  using Block = SCBlock;

  uint32_t NumBlockIds() const { return cfg->NumBlockIds(); }
  template <class Visit>
  void ForEachRoot(Visit&& visit) const {
    for (const FuncRegion* func : cfg->functions) visit(post ? func->exit : func->header);
  }
  const Vector<SCBlock*>& Out(const SCBlock* block) const { return post ? block->preds : block->succs; }
  const Vector<SCBlock*>& In(const SCBlock* block) const { return post ? block->succs : block->preds; }
  TreeLinks<SCBlock>& Links(SCBlock* block) const { return post ? block->postDom : block->dom; }

  SCCFG* cfg;
  bool post;  // against the edges
};

extern template class DominatorTree<BlockFlow>;

// For questions about one of them. Lies in the pass arena.
class BlockDominators : public DominatorTree<BlockFlow> {
 public:
  BlockDominators(SCCFG* cfg, bool post);
};

}  // namespace sc
