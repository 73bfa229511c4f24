#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// One chip computes floats and doubles best with different treatment of denormals. This decides which of the
// two the program begins with, and in which blocks operations ask for their own.
void ChooseDenormals(CFG* cfg);

}  // namespace ilc
