#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// On the chips that issue groups an atomic operation on a UAV gives what it found there to a buffer, from which the
// program loads it. Each work-item has words of its own in that buffer. The graph is in SSA form.
void ReadReturnBuffers(CFG* cfg);

}  // namespace ilc
