#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Channels that were written one after the other by the same operation, from the same values, are written by
// one instruction, in SSA form.
void JoinPartialWrites(CFG* cfg);

}  // namespace ilc
