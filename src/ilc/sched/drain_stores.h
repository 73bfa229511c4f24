#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// On some chips a barrier doesn't wait for stores to group memory that are still under way. What returns a
// result comes behind them, and is waited for. So the last access on each way to a barrier becomes one that
// returns something.
void DrainStores(CFG* cfg);

}  // namespace ilc
