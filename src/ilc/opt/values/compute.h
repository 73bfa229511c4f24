#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

// An operation on two values, any of which may be a constant, into channel x of a new temporary. It still has
// to be placed.
IRInst* NewOperation(CFG* cfg, Op op, const Value& a, const Value& b);

// Brings values together, right before `position`, each into the channel that the mask writes. Gives the
// instruction that has them all.
IRInst* Gather(IRInst* position, const Value (&channels)[4], SwizzleOrMaskInfo mask);

}  // namespace ilc
