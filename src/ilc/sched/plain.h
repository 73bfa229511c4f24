#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// The simplest schedule: each operation in a group of its own, in the program's order. The graph is in SSA
// form before and behind it. What the real scheduler makes is compared with this one.
void SchedulePlainly(CFG* cfg);

}  // namespace ilc
