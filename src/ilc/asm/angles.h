#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Sines and cosines take their angle in turns, but on Dovr in radians, from -pi to pi.
void FitAngles(CFG* cfg);

}  // namespace ilc
