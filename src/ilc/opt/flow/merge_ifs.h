#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Of two ifs that ask for the same, one behind the other, the later one computes what the paths of the
// earlier one did, in SSA form. That one is left empty.
void MergeIfs(CFG* cfg);

}  // namespace ilc
