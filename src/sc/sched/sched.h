#pragma once
#include "sc/ir/cfg.h"

// Orders the instructions of each block so that waits for memory are hidden and registers suffice. No
// instruction leaves its block, none is made or removed.
void SCScheduleInstructionsPreRA(SCCFG* cfg);

// The order shall need few registers, whatever it costs in time: the client or an option asks for it.
bool MinRegSchedulerIsOn(const CompilerBase* compiler);

// Built in: scheduler.cpp. The other files here hold its parts: what has to stay in which order
// (block_dag.h), the orders that are tried (list_schedule.h), what they cost (schedule_score.h,
// register_pressure.h), and the one for few registers (min_reg_sequence.h).
