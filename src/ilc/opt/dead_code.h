#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Removes what no root needs, in SSA form. Atomics whose old value nobody reads no longer return it.
void RemoveDeadCode(CFG* cfg);

}  // namespace ilc
