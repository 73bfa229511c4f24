#pragma once
#include "sc/opt/memory/reaching_stores.h"

namespace sc {

// Keeps locations of private memory in registers where that pays, and removes the stores that nobody reads
// then. True when it changed something.
bool PromoteScratchMemory(SCCFG* cfg, ReachingStores& stores);

}  // namespace sc
