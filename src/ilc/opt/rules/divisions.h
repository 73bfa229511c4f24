#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Quotients and remainders of unsigned numbers by constants take a product and shifts, in SSA form. For other
// divisors that older chips have no operation for, the instruction reads what was computed in its place.
void ReplaceDivisions(CFG* cfg);

}  // namespace ilc
