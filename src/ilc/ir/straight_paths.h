#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Where one block follows another on every path, the first one's instructions go to the second, so that both
// are looked at together.
void JoinStraightPaths(CFG* cfg);

// The same, but where ifs begin and end nothing is added.
void JoinSimpleBlocks(CFG* cfg);

}  // namespace ilc
