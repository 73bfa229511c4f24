#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Takes a scheduled graph out of SSA form: the moves that phis stand for are written out, at the end of each
// edge's source. From then on all inputs of a phi are moves to the phi's own register, or values that need
// none.
void LeaveSSA(CFG* cfg);

}  // namespace ilc
