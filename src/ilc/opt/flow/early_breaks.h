#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Of an if that leaves a loop by one path, the other one follows behind it, in SSA form:
//
//   if (x) { body } else break;    =>    if (!x) break;  body
//
// In this shape the shader compiler counts loops, and lanes that have left need no mask of their own.
void BreakFirst(CFG* cfg);

}  // namespace ilc
