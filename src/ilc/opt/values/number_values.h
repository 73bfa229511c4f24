#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Computes equal values once, in SSA form: finds out which channels of which instructions are constants or
// equal, simplifies what computes the others, and lets their readers know. An instruction whose channels are
// to be computed differently is split. What nobody needs any more is left to RemoveDeadCode.
void NumberValues(CFG* cfg);

}  // namespace ilc
