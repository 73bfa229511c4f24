#pragma once
#include <vector>

#include "ilc/ir/cfg.h"

namespace ilc {

// Gives the inputs of a pixel their places. Some chips interpolate them in the program, from parameters of the
// triangle's corners: there each gets a slot among these (type LDS_PARAM). On the others they come in registers.
void PlacePixelInputs(CFG* cfg);

// What the channels of an input mean to the stage before, for the client's record: one for all that mean the same.
struct InputMeaning {
  uint8_t usage = UsageGeneric;
  int32_t usageIndex = 0;
  uint8_t channels = 0;  // bit 0: x
};
std::vector<InputMeaning> MeaningsOf(const IRInst* input);

}  // namespace ilc
