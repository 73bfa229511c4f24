#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Loops that run until a counter passes a limit are left to the chip to count, in SSA form, where the number
// of iterations is known. What stands before the exit test is done once more behind the loop:
//
//   loop { a; if (i == 5) break; b; }             loop 5 times { a; b; }  a;
void CountLoops(CFG* cfg);

}  // namespace ilc
