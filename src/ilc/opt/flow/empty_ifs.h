#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Removes ifs and plain blocks that do nothing, in SSA form, with all that was computed for their conditions.
// So go loops that only count, but not from compute programs, where they may be there to wait.
void RemoveEmptyIfs(CFG* cfg);

}  // namespace ilc
