#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// An if that asks for the result of a comparison compares by itself.
void CompareInConditions(CFG* cfg);

}  // namespace ilc
