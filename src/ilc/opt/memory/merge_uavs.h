#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Loads of neighbouring dwords of a raw UAV become one load of up to four, and so do stores, in SSA form.
// Nothing may stand between them but arithmetic.
void MergeUavAccesses(CFG* cfg);
// The same, and stores may leave equal gaps between their dwords, on chips that can.
void SpreadUavStores(CFG* cfg);

}  // namespace ilc
