#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Brings the operations of each block into groups, in an order that fills them. The graph is in SSA form before
// and behind it; values get their registers later.
void ScheduleInstructions(CFG* cfg);  // for all registers that the client leaves to the program
void ScheduleInstructions(CFG* cfg, const RegisterFile& file);

}  // namespace ilc
