#pragma once
#include <string>

#include "sc/ir/cfg.h"

using namespace sc;

// Proves that registers were allocated well: on every path through the program, each instruction finds in its
// registers the values that it reads. Says what is wrong, in a line for each fault; nothing when all is well.
//
//   AllocatedRegisters(cfg).AllocateRegisters();
//   EXPECT_EQ("", CheckAllocation(*cfg));
//
// Whether these are the right values, the interpreter tells (interp.h).
std::string CheckAllocation(SCCFG& cfg);

// How many registers the code uses, by the highest.
struct RegisterUse {
  uint32_t scalars = 0;
  uint32_t vectors = 0;
};
RegisterUse CountRegisters(const SCCFG& cfg);
