#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Where one block follows another on every path, the first one's instructions go to the second, so that both
// are scheduled together.
void JoinStraightPaths(CFG* cfg);

}  // namespace ilc
