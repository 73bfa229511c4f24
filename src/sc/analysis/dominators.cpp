// Finds the dominator trees, and numbers them for fast questions.
#include "sc/analysis/dominators.h"

#include <algorithm>
#include <utility>

#include "sc/core/compiler.h"

namespace sc {
namespace {

SCBlock::TreeLinks& Links(SCBlock* block, bool post) { return post ? block->postDom : block->dom; }
SCBlock* Root(const FuncRegion* func, bool post) { return post ? func->exit : func->header; }

// The algorithm of Lengauer and Tarjan, with path compression. Blocks go by their number in a depth-first
// walk of the graph, from 1 on; 0 is none.
class DominatorBase {
 public:
  DominatorBase(Arena* arena, SCCFG* cfg, bool post, Vector<SCBlock*>* postOrder)
      : post_(post),
        numbers_(arena->NewArray<uint32_t>(cfg->NumBlockIds())),
        nodes_(arena, cfg->NumBlockIds() + 1),
        path_(arena, cfg->NumBlockIds()) {
    nodes_.push_back({});
    for (const FuncRegion* func : cfg->functions) BuildDFSTree(Root(func, post), postOrder);
  }

  void FindDominators() {
    for (uint32_t w = nodes_.size() - 1; w > 0; --w) {
      const uint32_t parent = nodes_[w].parent;
      if (parent == 0) continue;
      FindSemidominator(w);
      nodes_[w].ancestor = parent;
      DecideBelow(parent);
    }
    for (uint32_t w = 1; w < nodes_.size(); ++w) {
      Node& node = nodes_[w];
      if (node.dominator != node.semi) node.dominator = nodes_[node.dominator].dominator;
    }
  }

  // Each block lists the ones below it in the order of the walk.
  void Record() {
    for (uint32_t w = nodes_.size() - 1; w > 0; --w) {
      SCBlock* above = nodes_[nodes_[w].dominator].block;
      if (!above) continue;
      SCBlock::TreeLinks& links = Links(nodes_[w].block, post_);
      links.parent = above;
      links.next = std::exchange(Links(above, post_).firstChild, nodes_[w].block);
    }
  }

 private:
  struct Node {
    SCBlock* block;
    uint32_t parent;  // in the walk; 0 for roots
    // The smallest number from which the block is reached by a way through higher numbers only.
    uint32_t semi;
    uint32_t dominator;
    uint32_t ancestor;  // nearer to the root as paths are compressed; 0: not linked yet
    uint32_t label;     // the node of smallest `semi` on the compressed path
    // The blocks whose `semi` this is and whose dominator is still open.
    uint32_t firstOpen;
    uint32_t nextOpen;
  };

  const Vector<SCBlock*>& Out(const SCBlock* block) const { return post_ ? block->preds : block->succs; }
  const Vector<SCBlock*>& In(const SCBlock* block) const { return post_ ? block->succs : block->preds; }

  void Enter(SCBlock* block, uint32_t parent) {
    const uint32_t number = nodes_.size();
    numbers_[block->id] = number;
    nodes_.push_back({block, parent, number, 0, 0, number, 0, 0});
    path_.push_back({number, 0});
  }

  void BuildDFSTree(SCBlock* root, Vector<SCBlock*>* postOrder) {
    if (numbers_[root->id] == 0) Enter(root, 0);
    while (!path_.empty()) {
      Place& place = path_.back();
      SCBlock* block = nodes_[place.number].block;
      if (place.next == Out(block).size()) {
        postOrder->push_back(block);
        path_.pop_back();
        continue;
      }
      SCBlock* next = Out(block)[place.next++];
      if (numbers_[next->id] == 0) Enter(next, place.number);
    }
  }

  void FindSemidominator(uint32_t w) {
    Node& node = nodes_[w];
    for (const SCBlock* pred : In(node.block)) {
      const uint32_t v = numbers_[pred->id];
      if (v == 0) continue;  // unreachable
      node.semi = std::min(node.semi, nodes_[EVAL(v)].semi);
    }
    node.nextOpen = std::exchange(nodes_[node.semi].firstOpen, w);
  }

  void DecideBelow(uint32_t parent) {
    for (uint32_t v = std::exchange(nodes_[parent].firstOpen, 0); v != 0; v = nodes_[v].nextOpen) {
      const uint32_t lowest = EVAL(v);
      nodes_[v].dominator = nodes_[lowest].semi == nodes_[v].semi ? nodes_[v].semi : lowest;
    }
  }

  // The node of smallest `semi` on the linked path above a node, itself included.
  uint32_t EVAL(uint32_t v) {
    if (nodes_[v].ancestor == 0) return v;
    Compress(v);
    return nodes_[v].label;
  }

  // Links a node and those above it straight to the top of their path.
  void Compress(uint32_t v) {
    for (uint32_t x = v; nodes_[nodes_[x].ancestor].ancestor != 0; x = nodes_[x].ancestor)
      path_.push_back({x, 0});
    while (!path_.empty()) {
      Node& node = nodes_[path_.pop_back().number];
      const Node& above = nodes_[node.ancestor];
      if (nodes_[above.label].semi < nodes_[node.label].semi) node.label = above.label;
      node.ancestor = above.ancestor;
    }
  }

  struct Place {
    uint32_t number;
    uint32_t next;  // edge to follow
  };

  bool post_;
  uint32_t* numbers_;  // by block id
  Vector<Node> nodes_;
  Vector<Place> path_;  // empty between the functions that use it
};

}  // namespace

SCDominator::SCDominator(SCCFG* cfg, bool post)
    : cfg_(cfg), post_(post), postOrder_(&cfg->compiler->passArena) {}

void SCDominator::CalcDom() {
  for (SCBlock* block : cfg_->blocks) Links(block, post_) = {};
  postOrder_.clear();
  postOrder_.Reserve(cfg_->NumBlockIds());
  DominatorBase tree(&cfg_->compiler->passArena, cfg_, post_, &postOrder_);
  tree.FindDominators();
  tree.Record();
}

SCDomInquirer::SCDomInquirer(SCCFG* cfg, bool post)
    : cfg_(cfg), post_(post), places_(&cfg->compiler->passArena, cfg->NumBlockIds()) {
  DFSDomTree();
}

void SCDomInquirer::DFSDomTree() {
  places_.clear();
  Vector<SCBlock*> order(places_.arena(), cfg_->NumBlockIds());
  Vector<SCBlock*> open(places_.arena(), 64);
  for (const FuncRegion* func : cfg_->functions) open.push_back(Root(func, post_));
  while (!open.empty()) {
    SCBlock* block = open.pop_back();
    order.push_back(block);
    Enter(block, order.size());
    for (SCBlock* child = Links(block, post_).firstChild; child; child = Links(child, post_).next)
      open.push_back(child);
  }
  for (uint32_t i = order.size(); i-- > 0;) {
    const SCBlock* parent = Links(order[i], post_).parent;
    if (parent) places_[parent->id].last = std::max(places_[parent->id].last, places_[order[i]->id].last);
  }
}

// Jumps have the lengths of a skew-binary number, so that a walk up by jumps and single steps is short.
void SCDomInquirer::Enter(SCBlock* block, uint32_t number) {
  SCBlock* parent = Links(block, post_).parent;
  if (!parent) {
    places_[block->id] = {number, number, 0, block};
    return;
  }
  const Place above = places_[parent->id];
  const Place jumped = places_[above.jump->id];
  const bool equalJumps = above.depth - jumped.depth == jumped.depth - places_[jumped.jump->id].depth;
  places_[block->id] = {number, number, above.depth + 1, equalJumps ? jumped.jump : parent};
}

bool SCDomInquirer::DominatesFast(const SCBlock* a, const SCBlock* b) const {
  const Place above = places_[a->id];
  const uint32_t below = places_[b->id].first;
  return a == b || (above.first != 0 && above.first <= below && below <= above.last);
}

uint32_t SCDomInquirer::DomDepth(const SCBlock* block) const { return places_[block->id].depth; }

SCBlock* SCDomInquirer::FindLCA(SCBlock* a, SCBlock* b) const {
  if (!a) return b;
  while (!DominatesFast(a, b)) {
    const Place place = places_[a->id];
    if (place.depth == 0) return nullptr;
    a = DominatesFast(place.jump, b) ? Links(a, post_).parent : place.jump;
  }
  return a;
}

}  // namespace sc
