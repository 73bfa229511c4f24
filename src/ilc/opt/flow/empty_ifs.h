#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Removes ifs and plain blocks that do nothing, in SSA form, with all that was computed for their conditions.
// Loops stay: they may be there to wait.
void RemoveEmptyIfs(CFG* cfg);

}  // namespace ilc
