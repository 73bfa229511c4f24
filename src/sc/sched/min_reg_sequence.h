#pragma once
#include "sc/sched/block_dag.h"

namespace sc {

// Puts a block's instructions in an order that needs few registers, whatever the waits. False when it finds
// none.
bool OrderForFewRegisters(BlockDAGInfo& dag, InstOrder* schedule);

}  // namespace sc
