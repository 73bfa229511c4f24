#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Exports that write alpha along with other channels become two, or one for each channel. No chip asks for
// either so far.
void SplitAlphaFromExports(CFG* cfg);
void SplitExportsByChannel(CFG* cfg);

}  // namespace ilc
