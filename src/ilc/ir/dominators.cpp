/*
 * Resets each listed block's links before the trees are built anew through BlockFlow.
 */
#include "ilc/ir/dominators.h"

namespace ilc {

void FindDominators(CFG* cfg, sc::Vector<Block*>* postOrder) {
  for (Block* block : cfg->blocks) block->dom = {};
  sc::FindDominators(&cfg->compiler->passArena, BlockFlow{cfg}, postOrder);
}

}  // namespace ilc
