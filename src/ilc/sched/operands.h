#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Brings a graph in SSA form to what a chip that issues groups can read and write in one instruction. Then
// each instruction fits into a group of its own:
//
//   - constants of buffers are projections, which a clause sees through its windows;
//   - memory accesses and fetches read registers, and stores take them as they stand;
//   - what group memory returns comes from its queue, by a move behind the access;
//   - what a call leaves is moved from its registers;
//   - operations of the slot t write one channel, those on doubles one pair;
//   - the numbers of work-items and groups lie where the chip puts them.
void LegaliseOperands(CFG* cfg);

}  // namespace ilc
