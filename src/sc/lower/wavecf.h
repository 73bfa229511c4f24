#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Until here the program speaks of one work-item. Behind GenerateWaveCF it speaks of a wave, whose lanes
// share one program counter: EXEC holds the lanes that take part.
//
//   if_th_bit1 b1  ->  b2 = s_and_saveexec_b64 b1; s_cbranch_execz B5 ... exec = s_mov_b64 b2
//
// Blocks end in machine branches, or in `break` and `continue`, which take lanes out of a loop. Sequencing
// edges tell where a wave goes on from one side of an if to the other. Graphs without regions keep the chip's
// fork and join.
void GenerateWaveCF(SCCFG* cfg);

// Removes changes of EXEC and branches that nothing needs. Runs before registers are allocated and again
// afterwards.
void RemoveUnneededControlFlowExec(SCCFG* cfg, bool afterAllocation);

// Gives branches that may not reach their target an 8-byte scalar register as destination 0. The assembler
// then writes a jump through that register. True when there was such a branch.
bool EstimateAndAllocateSREGForLargeBranch(SCCFG* cfg);

}  // namespace sc
