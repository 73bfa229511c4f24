#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Both paths of an if run always when they are short and only compute numbers; the condition chooses between
// their results. A branch costs these chips more.
void FlattenIfs(CFG* cfg);

}  // namespace ilc
