#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// A product of a loop's counter and a number that the loop doesn't change is a counter of its own, in SSA
// form: it takes larger steps. So is a sum that is the address of a memory access.
void ReduceStrength(CFG* cfg);

}  // namespace ilc
