#pragma once

namespace sc {

// A block's place in a tree of dominators. Children are linked by their `next`.
template <class Block>
struct TreeLinks {
  Block* parent = nullptr;  // its immediate dominator
  Block* firstChild = nullptr;
  Block* next = nullptr;
};

}  // namespace sc
