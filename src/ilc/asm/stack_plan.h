#pragma once
#include <vector>

#include "ilc/ir/cfg.h"

namespace ilc {

// Where the chip's stack of execution masks suffices. Ifs and loops that don't fit any more keep the lanes
// that they switched off in a register, and so does all within them but loops whose turns are counted.
struct StackPlan {
  std::vector<int32_t> bases;    // of each subroutine: the units in use when it is called
  std::vector<bool> inRegister;  // by block, of headers
};

// Ends the compile where neither helps.
StackPlan PlanStack(const CFG* cfg);

}  // namespace ilc
