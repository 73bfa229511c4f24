#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Computes before a loop what is the same in each of its rounds.
void HoistInvariants(CFG* cfg);

}  // namespace ilc
