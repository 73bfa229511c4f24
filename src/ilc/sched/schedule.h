#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Brings the operations of each block into groups, in an order that fills them. The graph is in SSA form
// before and behind it; values get their registers later.
void ScheduleInstructions(CFG* cfg);  // for all registers that the client leaves to the program
// `reorder` brings the instructions into the order from which the schedule starts, once their operands are
// legal.
void ScheduleInstructions(CFG* cfg, const RegisterFile& file, void (*reorder)(CFG*) = nullptr);

}  // namespace ilc
