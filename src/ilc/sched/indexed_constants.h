#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Constants that an index chooses are moved to registers when operands become legal, each with an address of
// its own. Behind it, neighbours share the address, and operations read the constants where they are.
void ReadIndexedConstants(CFG* cfg);

}  // namespace ilc
