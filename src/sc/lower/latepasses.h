#pragma once
#include "sc/ir/cfg.h"

// Small passes behind the scheduler.
namespace sc {

// Lets readers of an equal move share the one before it and removes the rest; puts constant buffer addresses
// into the instructions' offset fields. Runs on scheduled blocks.
int TransformForMoveCleanup(SCCFG* cfg);

// Lets compares narrow EXEC by themselves. Runs when all its changes are known.
void NarrowExecByCompares(SCCFG* cfg);

// Writes the mode register wherever the next float operation wants another rounding, denormal or IEEE mode
// than the wave is in.
int InsertSetRegs(SCCFG* cfg);

// ---- on allocated registers ----

// Makes branches go to where they lead in the end, and removes those that aren't worth their time.
void RemoveBranches(SCCFG* cfg);
// Lets all lanes have the constant that some of them get instead of a value, before that is made.
void GiveConstantsFirst(SCCFG* cfg);
// Puts vector instructions between a write of EXEC and the branch that has to wait for it.
void FillStallSlots(SCCFG* cfg);
// Follows what registers hold and removes moves that change nothing.
void TransformForRegisterTracking(SCCFG* cfg);
// Leads short branches that the code has outgrown to their targets over jumps on the way. Nothing may add
// code behind it but the assembler.
void RelayFarBranches(SCCFG* cfg);

}  // namespace sc
