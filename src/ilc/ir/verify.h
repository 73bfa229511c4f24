#pragma once
#include <string>

#include "ilc/ir/cfg.h"

namespace ilc {

// Says what is wrong with a graph, in one line for each fault, and nothing when all is well:
//
//   - edges are known at both ends, and regions nest in the order of the blocks;
//   - instructions know their block, phis stand first, with an input for each edge, and control flow last;
//   - in SSA form, what an instruction reads is defined on every path to it.
//
// For debug builds and tests: it makes the dominator trees anew.
std::string Verify(CFG* cfg);

}  // namespace ilc
