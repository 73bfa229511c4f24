#pragma once
#include "sc/ir/cfg.h"

namespace sc {

class AllocatedRegisters;

// Moves small private arrays from scratch memory into the vector registers that the allocator left free,
// unless loops over the lanes' own indices would cost more. When no access to scratch memory remains, its
// set-up goes, too. True when something changed.
bool TransformScratch(SCCFG* cfg, AllocatedRegisters& allocator);

}  // namespace sc
