#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Reads of group memory whose addresses are known at the same time become one access. Its results leave
// the queue together. The operands are legal before and behind it. With many registers, results stand where
// moves to them leave slot x to the accesses.
void PairReads(CFG* cfg, bool leavesSlotX);

}  // namespace ilc
