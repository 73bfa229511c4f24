#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

// Operations that compute each channel from one channel of each input, and from nothing else.
bool IsFunctionOfChannels(Op op);
// Whether it gives a float, which the chip may multiply and clamp on its way out.
bool GivesFloat(Op op);
// Whether the first two inputs may change places.
bool Commutes(Op op);

// Where such an operation looks at input i when it computes a channel.
int PositionRead(const IRInst* inst, int i, int channel);

// What the instruction computes, with its terms still to be filled in.
Expression OperationOf(const IRInst* inst);

// What the chip computes from constants. False where that isn't sure: NaNs and denormal numbers are left to
// it.
bool Evaluate(const Expression& expression, uint32_t* result);

}  // namespace ilc
