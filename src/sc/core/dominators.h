#pragma once
#include <algorithm>
#include <utility>

#include "sc/core/tree_links.h"
#include "sc/core/vector.h"

// Which blocks lie on every path to a block: its dominators. Found for any graph of blocks, which a small
// class describes:
//
//   struct Flow {
//     using Block = ...;  // each has an `id` of its own below NumBlockIds()
//     uint32_t NumBlockIds() const;
//     // Calls visit(block) for each block where a tree begins: a program's entry, those of its subroutines.
//     template <class Visit>
//     void ForEachRoot(Visit&& visit) const;
//     const Vector<Block*>& Out(const Block* block) const;  // where its edges lead to
//     const Vector<Block*>& In(const Block* block) const;
//     TreeLinks<Block>& Links(Block* block) const;  // where its place in the tree is kept
//   };
//
//   FindDominators(arena, flow, &postOrder);  // fills the links, which must be empty before
//   DominatorTree<Flow> tree(arena, flow);
//   if (tree.Dominates(a, b)) ...
//
// With Out and In exchanged and the exits as roots, it's the tree of post-dominators.
namespace sc {

// The algorithm of Lengauer and Tarjan, with path compression. Blocks go by their number in a depth-first
// walk of the graph, from 1 on; 0 is none.
template <class Flow>
class DominatorFinder {
 public:
  using Block = typename Flow::Block;

  DominatorFinder(Arena* arena, const Flow& flow, Vector<Block*>* postOrder)
      : flow_(flow),
        numbers_(arena->NewArray<uint32_t>(flow.NumBlockIds())),
        nodes_(arena, flow.NumBlockIds() + 1),
        path_(arena, flow.NumBlockIds()) {
    nodes_.push_back({});
    flow.ForEachRoot([&](Block* root) { Walk(root, postOrder); });
  }

  void Run() {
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
    Record();
  }

 private:
  struct Node {
    Block* block;
    uint32_t parent;  // in the walk; 0 for roots
    // The smallest number from which the block is reached by a path through higher numbers only.
    uint32_t semi;
    uint32_t dominator;
    uint32_t ancestor;  // nearer to the root as paths are compressed; 0: not linked yet
    uint32_t label;     // the node of smallest `semi` on the compressed path
    // The blocks whose `semi` this is and whose dominator is still open.
    uint32_t firstOpen;
    uint32_t nextOpen;
  };
  struct Step {
    uint32_t number;
    uint32_t next;  // edge to follow
  };

  void Enter(Block* block, uint32_t parent) {
    const uint32_t number = nodes_.size();
    numbers_[block->id] = number;
    nodes_.push_back({block, parent, number, 0, 0, number, 0, 0});
    path_.push_back({number, 0});
  }

  void Walk(Block* root, Vector<Block*>* postOrder) {
    if (numbers_[root->id] == 0) Enter(root, 0);
    while (!path_.empty()) {
      Step& step = path_.back();
      Block* block = nodes_[step.number].block;
      if (step.next == flow_.Out(block).size()) {
        if (postOrder) postOrder->push_back(block);
        path_.pop_back();
        continue;
      }
      Block* next = flow_.Out(block)[step.next++];
      if (numbers_[next->id] == 0) Enter(next, step.number);
    }
  }

  void FindSemidominator(uint32_t w) {
    Node& node = nodes_[w];
    for (const Block* pred : flow_.In(node.block)) {
      const uint32_t v = numbers_[pred->id];
      if (v == 0) continue;  // unreachable
      node.semi = std::min(node.semi, nodes_[LowestAbove(v)].semi);
    }
    node.nextOpen = std::exchange(nodes_[node.semi].firstOpen, w);
  }

  void DecideBelow(uint32_t parent) {
    for (uint32_t v = std::exchange(nodes_[parent].firstOpen, 0); v != 0; v = nodes_[v].nextOpen) {
      const uint32_t lowest = LowestAbove(v);
      nodes_[v].dominator = nodes_[lowest].semi == nodes_[v].semi ? nodes_[v].semi : lowest;
    }
  }

  // The node of smallest `semi` on the linked path above a node, itself included.
  uint32_t LowestAbove(uint32_t v) {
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

  // Each block lists the ones below it in the order of the walk.
  void Record() {
    for (uint32_t w = nodes_.size() - 1; w > 0; --w) {
      Block* above = nodes_[nodes_[w].dominator].block;
      if (!above) continue;
      TreeLinks<Block>& links = flow_.Links(nodes_[w].block);
      links.parent = above;
      links.next = std::exchange(flow_.Links(above).firstChild, nodes_[w].block);
    }
  }

  const Flow flow_;
  uint32_t* numbers_;  // by block id
  Vector<Node> nodes_;
  Vector<Step> path_;  // empty between the functions that use it
};

// A block that no root leads to has no place in the tree. `postOrder`, unless it's null, gets all others,
// each behind those that it leads to but for the back edges.
template <class Flow>
void FindDominators(Arena* arena, const Flow& flow, Vector<typename Flow::Block*>* postOrder = nullptr) {
  DominatorFinder<Flow>(arena, flow, postOrder).Run();
}

// Answers questions about a tree that was found, in constant time or, FindLCA, in the logarithm of its depth.
template <class Flow>
class DominatorTree {
 public:
  using Block = typename Flow::Block;

  // Numbers the tree that the blocks' links hold now.
  DominatorTree(Arena* arena, const Flow& flow) : flow_(flow), places_(arena, flow.NumBlockIds()) {
    Renumber();
  }
  // The same again, after it changed.
  void Renumber();

  // True for a block and itself. False between trees and for blocks outside them.
  bool Dominates(const Block* a, const Block* b) const {
    const Place& above = places_[a->id];
    const uint32_t below = places_[b->id].first;
    return a == b || (above.first != 0 && above.first <= below && below <= above.last);
  }
  uint32_t DepthOf(const Block* block) const { return places_[block->id].depth; }  // 0 for a root
  // The lowest common ancestor, which is the nearest block that dominates both; null when none does. Without
  // `a` it is b, so that a fold over many blocks can begin with null.
  Block* FindLCA(Block* a, Block* b) const;

 private:
  struct Place {
    uint32_t first;  // number in a walk of the tree that visits parents first; 0: not in the tree
    uint32_t last;   // highest number below it
    uint32_t depth;
    Block* jump;  // a block above it, the farther the deeper it lies; a root's is itself
  };

  void Enter(Block* block, uint32_t number);

  const Flow flow_;
  Vector<Place> places_;  // by block id
};

template <class Flow>
void DominatorTree<Flow>::Renumber() {
  places_.clear();
  Vector<Block*> order(places_.arena(), flow_.NumBlockIds());
  Vector<Block*> open(places_.arena(), 64);
  flow_.ForEachRoot([&](Block* root) { open.push_back(root); });
  while (!open.empty()) {
    Block* block = open.pop_back();
    order.push_back(block);
    Enter(block, order.size());
    for (Block* child = flow_.Links(block).firstChild; child; child = flow_.Links(child).next)
      open.push_back(child);
  }
  for (uint32_t i = order.size(); i-- > 0;) {
    const Block* parent = flow_.Links(order[i]).parent;
    if (parent) places_[parent->id].last = std::max(places_[parent->id].last, places_[order[i]->id].last);
  }
}

// Jumps have the lengths of a skew-binary number, so that a walk up by jumps and single steps is short.
template <class Flow>
void DominatorTree<Flow>::Enter(Block* block, uint32_t number) {
  Block* parent = flow_.Links(block).parent;
  if (!parent) {
    places_[block->id] = {number, number, 0, block};
    return;
  }
  const Place above = places_[parent->id];
  const Place jumped = places_[above.jump->id];
  const bool equalJumps = above.depth - jumped.depth == jumped.depth - places_[jumped.jump->id].depth;
  places_[block->id] = {number, number, above.depth + 1, equalJumps ? jumped.jump : parent};
}

template <class Flow>
typename Flow::Block* DominatorTree<Flow>::FindLCA(Block* a, Block* b) const {
  if (!a) return b;
  while (!Dominates(a, b)) {
    const Place place = places_[a->id];
    if (place.depth == 0) return nullptr;
    a = Dominates(place.jump, b) ? flow_.Links(a).parent : place.jump;
  }
  return a;
}

}  // namespace sc
