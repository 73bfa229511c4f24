#pragma once
#include <gtest/gtest.h>

#include "../groups/faults.h"
#include "../groups/pack.h"
#include "../il2ir/run.h"
#include "../steps.h"
#include "ilc/groups/clause.h"
#include "ilc/regalloc/allocate.h"
#include "ilc/sched/plain.h"
#include "ilc/ssa/leave_ssa.h"

namespace ilc {

// Schedules a program and gives it registers. Behind each step it must still compute the same, whatever lies
// in registers that nobody wrote, and in the end the chip must take it.
inline void CompileForGroups(KivilProgram& program, const RegisterFile& file,
                             const std::function<void(Interp&)>& setUp, bool inGroups = false) {
  CFG* cfg = program.graph.get();
  ASSERT_EQ(program.error, 0);
  const auto run = [&](bool isScheduled, uint32_t garbage = 0xDEADBEEF) {
    Interp interp(cfg);
    interp.isScheduled = isScheduled;
    interp.garbage = garbage;
    setUp(interp);
    interp.Run({});
    return interp.uavs;
  };
  const auto step = [cfg](const char* name, auto&& run) {
    run(cfg);
    cfg->compiler->passArena.ReleaseInternal();
    CheckGraph(name, cfg);
  };
  try {
    RunOptimiser(cfg);
    const auto expected = run(false);
    step("the schedule", SchedulePlainly);
    ASSERT_EQ(run(false), expected) << "scheduled";
    if (inGroups) PackGroups(cfg);
    UseClauseRegisters(cfg, file);
    step("moves for phis", LeaveSSA);
    ASSERT_EQ(run(true), expected) << "with moves for phis";
    step("registers", [&file](CFG* cfg) { AllocateRegisters(cfg, file); });
    ASSERT_EQ(run(true), expected) << "with registers\n" << ToText(*cfg);
    ASSERT_EQ(run(true, 0x7F800001), expected) << "with other garbage\n" << ToText(*cfg);
    step("clauses", MarkClauses);
    ASSERT_EQ(FindFaults(cfg, file, true), "") << ToText(*cfg);
  } catch (const std::exception& failure) {
    FAIL() << failure.what();
  } catch (const sc::CompileError& failure) {
    FAIL() << "error " << failure.code << "\n" << ToText(*cfg);
  }
}

}  // namespace ilc
