#pragma once
#include "sc/ir/cfg.h"

// Orders the instructions of each block so that waits for memory are hidden and registers suffice. No
// instruction leaves its block, none is made or removed.
void SCScheduleInstructionsPreRA(SCCFG* cfg);

// The order shall need few registers, whatever it costs in time: the client or an option asks for it.
bool MinRegSchedulerIsOn(const CompilerBase* compiler);

// Built in: scheduler.cpp (strategies and the search for the best order), block_dag.cpp (what has to stay in
// which order), min_reg_sequence.cpp
