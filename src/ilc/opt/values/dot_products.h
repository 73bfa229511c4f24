#pragma once
#include "ilc/ir/inst.h"

namespace ilc {

// How many products an operation adds up. 0: it does something else.
int CountProducts(Op op);
// The sum of a[i] * b[i] and `addend`, as the chip computes it. False where its order or rounding could tell.
bool Evaluate(const IRInst* inst, const uint32_t* a, const uint32_t* b, uint32_t addend, uint32_t* sum);

}  // namespace ilc
