#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Registers that waves share are read and written by operations themselves. Where a single one can change
// such a register it does, so that no other wave comes between. The graph is in SSA form.
void FitSharedRegisters(CFG* cfg);

}  // namespace ilc
