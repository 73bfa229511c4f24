#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Moves that came behind the schedule stand alone. Where the group before one has room, they issue together.
void JoinMoves(CFG* cfg);

}  // namespace ilc
