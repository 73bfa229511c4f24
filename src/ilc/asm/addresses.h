#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Addresses as the chips that issue groups want them: they count the words of a UAV, where programs count
// bytes, and add no offsets in group memory. The graph is in SSA form. The interpreter of the IR doesn't
// understand it any more.
void FitAddresses(CFG* cfg);

// What is added to the number of a resource, UAV or sampler goes through registers of the control flow.
void ChooseResources(CFG* cfg);

// An operation on numbers that an access needs, before it.
IRInst* InsertScalar(IRInst* before, Op op);

}  // namespace ilc
