#pragma once
#include "sc/ir/cfg.h"

// Finds out which values are equal or constant, computes each of them once, and removes what can't be
// reached. How it is done stands in values/numbering.h.
namespace sc {

// For graphs with regions and dominators, as far as SCFLAG_BLOCK_VALUES, SCFLAG_VALUE_NUMBERING and
// SCFLAG_CODE_MOTION ask. An instruction that isn't needed becomes a copy, which dead-code removal takes
// away. `late` tells the run behind the expansions from the first.
void ValueNumberingAndCodeMotion(SCCFG* cfg, int unrolledLoops, bool late);

}  // namespace sc
