#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// A sample with gradients that aren't the same for neighbouring pixels computes the level that they ask for,
// and takes that. Others stay as they are.
void SampleByLevel(IRInst* sample);

}  // namespace ilc
