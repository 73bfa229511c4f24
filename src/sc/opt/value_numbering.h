#pragma once
#include "sc/ir/cfg.h"

// Finds out which values are equal or constant, computes each of them once, and removes what can't be
// reached. How it is done stands in values/numbering.h.
namespace sc {

// For graphs with regions and dominators, as far as SCFLAG_BLOCK_VALUES, SCFLAG_VALUE_NUMBERING and
// SCFLAG_CODE_MOTION ask. An instruction that isn't needed becomes a copy, which dead-code removal takes
// away. `late` tells the run behind the expansions from the first.
void ValueNumberingAndCodeMotion(SCCFG* cfg, int unrolledLoops, bool late);

// ---- what instructions are, for this pass and its neighbours ----

// Its first result is a vector or scalar temporary, or a lane mask.
bool DefIsTempRegister(const SCInst* inst);
// Holds one value wherever it is read.
bool IsSingleDefOperand(const SCOperand* operand);
// Hands on what its one source reads, bit for bit.
bool IsStraightMov(const SCInst* inst);
// The same for the whole of an operand.
bool IsPlainCopy(const SCInst* inst);
// Gives the low word of a product.
bool IsIntMultiply(SCOpcode opcode);
// A load from a buffer or an image, or one into scalar registers.
bool ReadMem(const SCInst* inst);
// Has to run where it stands, even if its value is there already.
bool IsNonMovable(const SCInst* inst);

}  // namespace sc
