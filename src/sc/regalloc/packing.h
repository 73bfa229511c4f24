#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Puts values of one or two bytes together into one vector register, on chips whose instructions can write
// and read parts of a register. A value that is packed reads the one that it joins as its last source, and
// keeps that one's bytes. Runs before registers are allocated. True when something changed.
bool PackRegisters(SCCFG* cfg);

}  // namespace sc
