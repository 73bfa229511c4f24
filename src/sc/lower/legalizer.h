#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Gives every instruction a form that the chip can encode: values go to registers where it takes no others,
// and whatever reads too many scalar values or literals gets some of them from vector registers. The moves
// that it adds for one source have SCINST_LEGALIZER_MOVE. An instruction that has no such form ends the
// compile.
//
// From here on, nobody may put a new source into an instruction without knowing that it can be encoded.
void TransformForLegality(SCCFG* cfg);

// Behind it: constants that stand in registers don't get there anew in each iteration.
void MoveConstantsOutOfLoops(SCCFG* cfg);

}  // namespace sc
