#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Computes a long sum, or another chain of one operation, as a tree, whose operations can issue together.
void BalanceChains(CFG* cfg);

}  // namespace ilc
