#pragma once
#include <type_traits>

#include "sc/core/vector.h"

namespace sc {

// Goes through the blocks that `root` dominates, each behind the one above it in the tree. `enter(block)`
// tells what held before the block; `leave` gets it when all below the block are through.
template <class Block, class Enter, class Leave>
void WalkDominated(Block* root, Arena* arena, Enter&& enter, Leave&& leave) {
  struct Step {
    Block* next;  // the child to enter
    std::invoke_result_t<Enter, Block*> before;
  };
  Vector<Step> path(arena, 64);
  path.push_back({root->dom.firstChild, enter(root)});
  while (!path.empty()) {
    Step& step = path.back();
    if (Block* child = step.next) {
      step.next = child->dom.next;
      path.push_back({child->dom.firstChild, enter(child)});
    } else {
      leave(step.before);
      path.pop_back();
    }
  }
}

}  // namespace sc
