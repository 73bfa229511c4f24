#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Ties each load of private or group memory to the last write that may touch its bytes, in place of the last
// write of all. Private variables at known places move into registers, stores to them that nobody reads go,
// and with the last access goes the kernel's scratch memory. True when it has left dead code.
bool RefineMemory(SCCFG* cfg);

}  // namespace sc
