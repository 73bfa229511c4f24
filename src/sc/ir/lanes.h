#pragma once
#include "sc/ir/cfg.h"

// What instructions have to do with EXEC, the mask of the active lanes.
namespace sc {

bool WritesExec(const SCInst* inst);
// More lanes may be active behind the instruction than before it.
bool ActivatesLanes(const SCInst* inst);
// What the instruction does depends on which lanes are active.
bool ReadsExec(const SCInst* inst);
// Until registers are allocated, each path to the block ends with just those lanes active that take it.
bool KeepsLanesForPhis(const SCBlock* block);

}  // namespace sc
