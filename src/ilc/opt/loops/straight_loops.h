#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// A loop that always leaves at the end of its first iteration is straight code, in SSA form.
void StraightenLoops(CFG* cfg);

}  // namespace ilc
