#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Reads of group memory whose addresses are known at the same time become one access. Its results leave
// the queue together. The operands are legal before and behind it.
void PairReads(CFG* cfg);

}  // namespace ilc
