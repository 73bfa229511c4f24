#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Arrays and group memory, in SSA form: loads of what was stored or loaded before read the value itself, and
// stores go that are overwritten before anybody looks. Stores to the channels of one element become one.
void ForwardStores(CFG* cfg);

// A store writes channels of an earlier one, too. False where it can't.
bool AddChannels(IRInst* store, const IRInst* earlier, SwizzleOrMaskInfo channels);

}  // namespace ilc
