#pragma once
#include "ilc/groups/clause.h"

namespace ilc {

// Results of a scheduled graph that are wanted only in the next group, or in the next few of the clause, get
// places that cost no register: they are read as previous results, or lie in registers that the clause loses.
void FindPlacesInClauses(CFG* cfg, const RegisterFile& file);

}  // namespace ilc
