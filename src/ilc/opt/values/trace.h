#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

// Who computed a channel, or the constant that it is: past moves and instructions that only kept it.
Value TraceValue(IRInst* def, int channel);
// What an input reads at a position, without its modifiers. -1: at the first one that it uses.
Value TraceValue(const Operand& input, int position = -1);

}  // namespace ilc
