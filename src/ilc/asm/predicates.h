#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

class MachineAssembler;

// Puts in place of a block's comparison the operation that switches off the lanes where it is false, or, with
// `isInverted`, where it is true.
void InsertPredicate(const MachineAssembler& a, IRInst* compare, bool isInverted);

// The same without a predicate: the x of the register is zero where the comparison is false.
void InsertComparison(IRInst* compare, int32_t number);

}  // namespace ilc
