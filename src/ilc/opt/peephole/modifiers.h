#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Leaves what a move does to a number to those who read or computed it, where they can do it by themselves.
void HandOverModifiers(CFG* cfg);

}  // namespace ilc
