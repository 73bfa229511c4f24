#pragma once
#include <string>

#include "ilc/ir/cfg.h"

namespace ilc {

// Says what the chip can't do with a scheduled graph, in one line for each fault, which names the
// instruction. Empty when all is well:
//
//   - a slot, or a channel of a register, that is taken twice in a group; too many literals or constants;
//   registers
//     that can't all be read in three cycles; previous results that aren't;
//   - clauses that are too long, or read what they fetch; constants outside the windows; registers of a
//   clause that
//     are read in another;
//   - the address register: read in the group that loads it, or when another clause did or something else is
//   there;
//   - the queue of group memory: read when it's empty or in another order, or not empty at a clause's end;
//   - registers that the program doesn't have.
//
// Behind allocation all results must lie in registers, and with what they keep.
std::string FindFaults(CFG* cfg, const RegisterFile& file, bool isAllocated);

}  // namespace ilc
