#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Instructions write the channels that somebody needs, and read past those that wrote none of these, in SSA
// form. Loads fetch less. What is left without readers goes with the dead code.
void RemoveUnreadChannels(CFG* cfg);

}  // namespace ilc
