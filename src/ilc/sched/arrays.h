#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Arrays move from scratch memory to registers, as many as leave some to the program. Their accesses become
// moves: groups/place.h tells how these name the elements. The graph is in SSA form.
void PutArraysInRegisters(CFG* cfg);  // where the client leaves registers to the program
void PutArraysInRegisters(CFG* cfg, int32_t registers);

// Loads the address register with the index of a load or store, before it. Or gives the index of a loop that
// the chip counts, if it is that one, and adds to `element` what comes on top.
IRInst* LoadAddress(IRInst* access, int32_t* element);
IRInst* FindLoopIndex(const Operand& address, int32_t* element);  // null: it is another one

}  // namespace ilc
