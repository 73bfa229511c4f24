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

// Optimises a program, schedules it and gives it registers; in the end the chip must take it. `inGroups`
// fills its groups. `check(step, isScheduled)` looks at it behind each step.
template <class Check>
void CompileForGroups(KivilProgram& program, const RegisterFile& file, bool inGroups, Check&& check) {
  CFG* cfg = program.graph.get();
  ASSERT_EQ(program.error, 0);
  const auto step = [&](const char* name, bool isScheduled, auto&& run) {
    if (testing::Test::HasFatalFailure()) return;
    run(cfg);
    cfg->compiler->passArena.ReleaseInternal();
    CheckGraph(name, cfg);
    check(name, isScheduled);
  };
  try {
    step("the optimiser", false, [](CFG* cfg) { RunOptimiser(cfg); });
    step("the schedule", false, SchedulePlainly);
    if (inGroups) {
      PackGroups(cfg);
      UseClauseRegisters(cfg, file);
    }
    step("moves for phis", true, LeaveSSA);
    step("registers", true, [&file](CFG* cfg) { AllocateRegisters(cfg, file); });
    MarkClauses(cfg);
    ASSERT_EQ(FindFaults(cfg, file, true), "") << ToText(*cfg);
  } catch (const std::exception& failure) {
    FAIL() << failure.what();
  } catch (const sc::CompileError& failure) {
    FAIL() << "error " << failure.code;
  }
}

// Behind each step the program must compute what it did, whatever lies in registers that nobody wrote.
inline void CompileAndCompare(KivilProgram& program, const RegisterFile& file, bool inGroups,
                              const std::function<void(Interp&)>& setUp) {
  std::map<int, std::vector<uint8_t>> expected;
  CompileForGroups(program, file, inGroups, [&](const char* step, bool isScheduled) {
    for (const uint32_t garbage : {0xDEADBEEFu, 0x7F800001u}) {
      Interp interp(program.graph.get());
      interp.isScheduled = isScheduled;
      interp.garbage = garbage;
      setUp(interp);
      interp.Run({});
      if (expected.empty()) expected = interp.uavs;
      ASSERT_TRUE(interp.uavs == expected) << "behind " << step << "\n" << ToText(*program.graph.get());
    }
  });
}

}  // namespace ilc
