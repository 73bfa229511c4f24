#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Reads of group memory whose results nobody wants before the second one become one access. Its results leave
// the queue together. The operands are legal before and behind it.
void PairReads(CFG* cfg);

}  // namespace ilc
