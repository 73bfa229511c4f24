#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Where (a + b) + c and (c + a) + d are both wanted, a + c is computed once, in SSA form. So with products.
// Sums are grouped anew only where the program doesn't mind.
void SharePairs(CFG* cfg);

}  // namespace ilc
