#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Floats of a word's bytes are taken right out of the word, where the chip has operations for that. It runs
// behind all rules that want to know how large such a float is.
void UnpackBytes(CFG* cfg);

}  // namespace ilc
