#pragma once
#include "sc/ir/cfg.h"

// Replaces operations that the chip doesn't have by code that it can run: division and remainder, exact
// square roots, 64-bit multiplies, descriptors that differ between lanes. The new code may need new blocks
// and regions. Each tells whether it changed something; the dominator tree is right afterwards, that of
// post-dominators has to be computed anew.

// Divisions of single floats only. Runs before the peephole pass, which improves on their code.
bool SCExpandEarly(SCCFG* cfg);
// All the rest.
bool SCExpandLate(SCCFG* cfg);

// Built in: expander.cpp, which says what becomes of each operation; the expansions stand in
// expand_div32.cpp, expand_div32_scalar.cpp, expand_mul64.cpp, expand_div64.cpp, expand_float.cpp and
// expand_memory.cpp
