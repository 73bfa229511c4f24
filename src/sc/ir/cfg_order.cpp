// Orders of blocks, the links of the dominator trees, and dominance frontiers.
#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"

namespace sc {

// ---- orders ----

uint32_t BuildRegionPostOrder(bool withSequencing, SCBlock* entry, SCBlock* exit, Vector<SCBlock*>* order) {
  // The walk is depth first with its own stack instead of recursion, and each Place remembers how
  // far the successors of its block have been looked at.
  struct Place {
    SCBlock* block;
    uint32_t next;  // successor to look at
  };
  // The order is appended to, so it may already hold other regions; the difference gives this
  // region's share.
  const uint32_t before = order->size();
  entry->cfg->NewVisit();
  Arena arena(entry->cfg->compiler);  // the path may hold most blocks
  Vector<Place> path(&arena, 16);
  entry->Visit();
  path.push_back({entry, 0});
  while (!path.empty()) {
    Place& place = path.back();
    const SCBlock* block = place.block;
    const uint32_t controlled = block->NumSuccs();
    // The exit counts as having no successors, which keeps the walk inside the region. Indexes
    // past the controlled successors go on into seqSuccs: with two succs and one seqSucc, i == 2
    // reads seqSuccs[0].
    const uint32_t all = block == exit ? 0 : controlled + (withSequencing ? block->seqSuccs.size() : 0);
    if (place.next == all) {
      order->push_back(path.pop_back().block);
      continue;
    }
    // Advance before the push, which may move the path's elements and leave `place` dangling.
    const uint32_t i = place.next++;
    SCBlock* succ = i < controlled ? block->succs[i] : block->seqSuccs[i - controlled];
    if (succ->VisitOnce()) path.push_back({succ, 0});
  }
  return order->size() - before;
}

uint32_t BuildPostOrder(bool withSequencing, SCCFG* cfg, Vector<SCBlock*>* order) {
  uint32_t count = 0;
  for (const FuncRegion* func : cfg->functions.Reversed())
    count += BuildRegionPostOrder(withSequencing, func->header, func->exit, order);
  return count;
}

// ---- dominator trees ----

namespace {

using Tree = TreeLinks<SCBlock> SCBlock::*;

// Appends the child behind its last sibling; a null parent makes it a root. The child must not be
// in another list still, since clearing its `next` would cut off the siblings behind it.
void AddRelation(Tree tree, SCBlock* parent, SCBlock* child) {
  (child->*tree).parent = parent;
  if (!parent) return;
  (child->*tree).next = nullptr;
  SCBlock** end = &(parent->*tree).firstChild;
  while (*end) end = &((*end)->*tree).next;
  *end = child;
}

// Walks the links rather than the blocks, so the first child needs no case of its own. A child
// that isn't in the list is left untouched.
void RemoveRelation(Tree tree, SCBlock* parent, SCBlock* child) {
  SCBlock** place = &(parent->*tree).firstChild;
  while (*place && *place != child) place = &((*place)->*tree).next;
  if (!*place) return;
  *place = (child->*tree).next;
  (child->*tree).next = nullptr;
  (child->*tree).parent = nullptr;
}

}  // namespace

void AddDomRelation(SCBlock* parent, SCBlock* child) { AddRelation(&SCBlock::dom, parent, child); }
void RemoveDomRelation(SCBlock* parent, SCBlock* child) { RemoveRelation(&SCBlock::dom, parent, child); }
void AddPostDomRelation(SCBlock* parent, SCBlock* child) { AddRelation(&SCBlock::postDom, parent, child); }
void RemovePostDomRelation(SCBlock* parent, SCBlock* child) {
  RemoveRelation(&SCBlock::postDom, parent, child);
}

// ---- frontiers ----

namespace {

// All of a join's entries in frontiers are made one after the other. So a frontier that ends with the join
// has it already, and so have those of the blocks above.
void AddToFrontiers(SCBlock* join, SCBlock* from, bool includeSelf, Vector<Vector<SCBlock*>*>* frontiers) {
  // Climbs from a predecessor up to the join's immediate dominator, which strictly dominates the
  // join and so doesn't have it in its frontier on this account.
  for (SCBlock* block = from; block && block != join->dom.parent; block = block->dom.parent) {
    // Reached when a back edge leads to a loop header. Returning loses nothing, as the next step
    // up is the dominator that ends the walk.
    if (block == join && !includeSelf) return;
    Vector<SCBlock*>*& frontier = (*frontiers)[block->id];
    if (!frontier) {
      Arena* arena = &block->cfg->compiler->passArena;
      frontier = arena->New<Vector<SCBlock*>>(arena, 2);
    }
    if (!frontier->empty() && frontier->back() == join) return;
    frontier->push_back(join);
  }
}

void AddJoin(SCBlock* join, bool withSequencing, bool includeSelf, Vector<Vector<SCBlock*>*>* frontiers) {
  for (SCBlock* pred : join->preds) AddToFrontiers(join, pred, includeSelf, frontiers);
  if (!withSequencing) return;
  for (SCBlock* pred : join->seqPreds) AddToFrontiers(join, pred, includeSelf, frontiers);
}

}  // namespace

// Passes over blocks for which NumPreds() is below two, even with sequencing;
// CalculateDominatorFrontiers looks at every block.
void BuildDominatorFrontiers(bool withSequencing, SCCFG* cfg, Vector<Vector<SCBlock*>*>* frontiers,
                             bool includeSelf) {
  for (SCBlock* join : cfg->blocks)
    if (join->NumPreds() >= 2) AddJoin(join, withSequencing, includeSelf, frontiers);
}

void CalculateDominatorFrontiers(bool withSequencing, SCCFG* cfg, Vector<Vector<SCBlock*>*>* frontiers) {
  for (SCBlock* join : cfg->blocks) AddJoin(join, withSequencing, false, frontiers);
}

}  // namespace sc
