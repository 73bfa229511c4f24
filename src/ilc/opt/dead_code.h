#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Removes what no root needs, in SSA form. Atomics whose old value nobody reads no longer return it.
void RemoveDeadCode(CFG* cfg);

// Whether an instruction stays without readers: others can see what it does.
bool HasEffect(const IRInst* inst);

// Whether it computes numbers from its inputs alone, so that it may run wherever they are known.
bool IsPure(const IRInst* inst);

// Whether it reads a constant of the client's that no index chooses. On the older chips operations name these
// by themselves, so that the read costs nothing.
bool ReadsKnownConstant(const IRInst* inst);

// From Vessa on: what the shader compiler makes of an operation, an instruction for each channel or many.
int CountInstructions(const IRInst* inst);

}  // namespace ilc
