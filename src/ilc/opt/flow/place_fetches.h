#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Of programs for pixels, in SSA form. A sample that compares its coordinates with the neighbours' leaves the
// ifs around it, as they may not come there. Other fetches go to the only path that wants them.
void PlaceFetches(CFG* cfg);

}  // namespace ilc
