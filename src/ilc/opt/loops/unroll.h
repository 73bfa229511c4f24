#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Short loops with a known number of iterations are written out, the inner ones first.
void UnrollLoops(CFG* cfg);

// The same for loops that were found to count. What is too long is written out in part.
void UnrollConvertedLoops(CFG* cfg);

}  // namespace ilc
