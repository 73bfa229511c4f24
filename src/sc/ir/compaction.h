#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Copies the program's instructions into fresh memory and gives back what they and all removed ones took, if
// that is much more than the program needs. Call it between steps: whoever else knows an instruction or an
// operand loses it.
void CompactInstructions(SCCFG* cfg);

}  // namespace sc
