#pragma once
#include "sc/ir/cfg.h"

// What instructions are, for value numbering and code motion.
namespace sc {

// True if the first result is a vector or scalar temporary, or a lane mask.
bool DefIsTempRegister(const SCInst* inst);
// Holds one value wherever it is read.
bool IsSingleDefOperand(const SCOperand* operand);
// Hands on what its one source reads, bit for bit.
bool IsStraightMov(const SCInst* inst);
// Gives the low word of a product.
bool IsIntMultiply(SCOpcode opcode);
// A load from a buffer or an image, or one into scalar registers.
bool ReadMem(const SCInst* inst);
// Has to run where it stands, even if its value is there already.
bool IsNonMovable(const SCInst* inst);

}  // namespace sc
