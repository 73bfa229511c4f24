#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Loops of more iterations than a chip counts that issues groups do so themselves, and end by a break.
void CountLongLoops(CFG* cfg);

}  // namespace ilc
