#pragma once
#include "ilc/ir/cfg.h"
#include "ilc/opt/memory/location.h"

namespace ilc {

// Addresses that several constants were added to or multiplied with take one product and one sum, in SSA
// form.
void SimplifyAddresses(CFG* cfg);

// Accesses to arrays in scratch memory add a constant themselves, where the rest of the index isn't negative.
// No chip asks for it so far.
void FoldOffsetsInArrays(CFG* cfg);

// Computes where an access goes, right before `position`. What the access adds itself isn't part of it.
void WriteAddress(IRInst* access, const Location& place, IRInst* position);

}  // namespace ilc
