#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Hands a finished program, in SSA form, over to the shader compiler, for the chips from Vessa on. The
// compiler gets a graph, the facts of its chip and the shader's description; the steps of
// sc/driver/pass_list.h make the code. What the chip has no code for ends the compile.
//
//   compiler.options.SetOptFlagsWithDriver(options, SCOPTMODE_IL);
//   TranslateToSC(cfg);
//   sc::PassState state;
//   sc::RunPasses(compiler, state);
void TranslateToSC(CFG* cfg);

}  // namespace ilc
