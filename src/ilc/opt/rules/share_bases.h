#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Of (x + 12 * a) << 2, (x + 20 * b) << 2 and so on, x << 2 is computed once, in SSA form: the products take
// larger factors.
void ShareScaledBases(CFG* cfg);

}  // namespace ilc
