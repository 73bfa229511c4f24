#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Two stores to neighbouring places of group memory become one instruction, in SSA form.
void PairStores(CFG* cfg);

}  // namespace ilc
