#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Programs that draw the same triangles must place them alike to the last bit, whatever else they compute. So
// what positions are made of, and what decides about that, is marked as precise.
void MarkInvariants(CFG* cfg);

}  // namespace ilc
