#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Brings a graph on registers into SSA form: each input reads the instruction that defines its value, phis
// join values where paths meet, and an instruction that writes some channels reads the value that has the
// others.
//
// A subroutine is renamed once. What it needs from outside comes through phis at its entry, with an input for
// each caller; what it leaves behind, through an IrCalleeDef behind each call.
void BuildSSA(CFG* cfg);

// A phi that joins one value with itself is that value.
void RemoveUselessPhis(CFG* cfg);

}  // namespace ilc
