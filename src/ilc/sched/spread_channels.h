#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Numbers that live across blocks, one channel each, mostly stand in x. Where others are written in the same
// blocks, they move to another channel with all that their phis join, so that they can issue together.
void SpreadChannels(CFG* cfg);

}  // namespace ilc
