#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Whether the instruction has one channel and could write another one, for all that it is itself.
bool CanMoveWrite(const IRInst* inst);
// Stores, exports and partial writes read a register's channels where they stand.
bool TakesAsItStands(const IRInst* reader, int input);
// Whether the instruction's only channel could be another one: nobody needs the result where it is.
bool InstHasAlternativeForm(const IRInst* inst);

// Lets it write another channel, and tells what it wrote before. Its readers don't know of it yet.
int MoveWrite(IRInst* inst, int channel);

// Lets every other pair of coordinates that only a sample reads stand in z and w, so that two pairs can issue
// together.
void SpreadCoordinates(CFG* cfg);

// Where a move alone reads a result of its block, the operation writes the move's channels itself. The
// operands are legal (operands.h).
void FoldMoves(CFG* cfg);

}  // namespace ilc
