// The trees of dominators for the shader compiler's graph.
#include "sc/analysis/dominators.h"

#include "sc/core/compiler.h"

namespace sc {
namespace {

void FindTree(const BlockFlow& flow, Vector<SCBlock*>* postOrder) {
  for (SCBlock* block : flow.cfg->blocks) flow.Links(block) = {};
  FindDominators(&flow.cfg->compiler->passArena, flow, postOrder);
}

}  // namespace

template class DominatorTree<BlockFlow>;

void FindDominators(SCCFG* cfg, Vector<SCBlock*>* postOrder) { FindTree({cfg, false}, postOrder); }
void FindPostDominators(SCCFG* cfg) { FindTree({cfg, true}, nullptr); }

BlockDominators::BlockDominators(SCCFG* cfg, bool post)
    : DominatorTree(&cfg->compiler->passArena, {cfg, post}) {}

}  // namespace sc
