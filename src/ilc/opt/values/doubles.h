#pragma once
#include "ilc/ir/inst.h"

namespace ilc {

// Operations on doubles, which lie in pairs of channels, x or z with the low half.
struct DoubleOperation;
const DoubleOperation* FindDoubleOperation(Op op);
// Whether its input has 32 bits, and so lies in the pair's first channel.
bool IsNarrow(const DoubleOperation& operation);

// What the chip computes for a pair of channels. False where that isn't sure: NaNs and denormal numbers are
// left to it.
bool Evaluate(const DoubleOperation& operation, const IRInst* inst, const uint64_t (&in)[3],
              uint64_t* result);

}  // namespace ilc
