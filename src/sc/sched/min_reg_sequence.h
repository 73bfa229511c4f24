#pragma once
#include "sc/sched/list_schedule.h"

// Puts a block's instructions in an order that needs few registers, whatever the waits. False when it finds
// none.
bool SequenceForFewRegisters(SCBlockDAG& dag, SCSchedule* schedule);

// Built in: min_reg_sequence.cpp
