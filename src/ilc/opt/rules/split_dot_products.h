#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Computes dot products by multiplies and multiply-adds of one channel each, as chips do that have no
// operation across channels.
void SplitDotProducts(CFG* cfg);

}  // namespace ilc
