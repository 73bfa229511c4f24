#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Ifs whose condition is a constant leave the path that is taken.
void RemoveDeadBranches(CFG* cfg);

}  // namespace ilc
