#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Stores go on while the program does. Finds the reads of memory that may come upon one that hasn't arrived,
// so that the program has to wait before them: their `visit` is the number that this gives. On some chips the
// same goes for stores to scratch memory.
uint32_t FindWaitingReads(CFG* cfg);

// Whether an instruction reads or writes what stores can change: UAVs and scratch memory.
bool ReadsMemory(const IRInst* inst);
bool WritesMemory(const IRInst* inst);

}  // namespace ilc
