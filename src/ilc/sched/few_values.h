#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Two orders of a block's instructions in which few values are alive at once. The scheduler, which keeps near
// the order that it finds, can start from them.

// What needs the fewest registers comes last, and each value stands near those who read it. The operands are
// legal (operands.h).
void MinRegSchedule(CFG* cfg);

// Each value that is read once stands with what it's made of directly before its reader, and among an
// instruction's inputs those that need more registers come first.
void SethiUllmanSort(CFG* cfg);

}  // namespace ilc
