#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Gives the inputs of a pixel their places. Some chips interpolate them in the program, from parameters of
// the triangle's corners: there each gets a slot among these (type LDS_PARAM). On the others they come in
// registers.
void PlacePixelInputs(CFG* cfg);

}  // namespace ilc
