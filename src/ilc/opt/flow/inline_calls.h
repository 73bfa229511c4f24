#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Removes functions that nobody calls, and puts those in the place of their calls that cost least there:
// functions with one call, and short ones without control flow. Before SSA form.
//
// A program whose calls all can be replaced comes here without functions (kivil/program_reader.h).
void InlineCalls(CFG* cfg);

}  // namespace ilc
