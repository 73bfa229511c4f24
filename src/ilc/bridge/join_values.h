#pragma once
#include "sc/ir/cfg.h"

namespace ilc {

// Makes every value reach its readers again, after edges were added that no lane takes, and scalars those who
// read them behind a loop. Memory tokens aren't there yet.
void JoinValues(sc::SCCFG* graph);

}  // namespace ilc
