#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Gives each result its register, once moves stand for the phis. What finds none lies in scratch memory. Ends
// the compile when a program can't do with so few.
void AllocateRegisters(CFG* cfg);  // with all that the client leaves to the program
void AllocateRegisters(CFG* cfg, const RegisterFile& file);

}  // namespace ilc
