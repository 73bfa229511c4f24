#pragma once
#include <gtest/gtest.h>

#include "../groups/faults.h"
#include "../groups/pack.h"
#include "../il2ir/run.h"
#include "../steps.h"
#include "ilc/groups/clause.h"
#include "ilc/ir/give_up.h"
#include "ilc/regalloc/allocate.h"
#include "ilc/sched/arrays.h"
#include "ilc/sched/few_values.h"
#include "ilc/sched/plain.h"
#include "ilc/sched/schedule.h"
#include "ilc/ssa/leave_ssa.h"

namespace ilc {

// How the groups are made: one for each instruction; of neighbours, as many as fit; as programs get them; or
// so from an order in which few values are alive.
enum class Groups { Plain, Packed, Scheduled, FromFewValues, FromTrees };

// Optimises a program, schedules it and gives it registers; in the end the chip must take it.
// `check(step, isScheduled)` looks at it behind each step.
template <class Check>
void CompileForGroups(KivilProgram& program, const RegisterFile& file, Groups groups, Check&& check,
                      bool hasArrays = true) {
  constexpr int32_t kMostRegisters = 128;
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
    if (hasArrays)
      step("arrays in registers", false, [](CFG* cfg) { PutArraysInRegisters(cfg, kMostRegisters); });
    // Values may move to memory all the same.
    cfg->compiler->ResetOptFlag(sc::SCFLAG_TRANSFORM_SCRATCH);
    cfg->hasUnrolledLoops = false;
    step("the schedule", false, [&](CFG* cfg) {
      if (groups < Groups::Scheduled) return SchedulePlainly(cfg);
      ScheduleInstructions(cfg, file,
                           groups == Groups::FromFewValues ? MinRegSchedule
                           : groups == Groups::FromTrees   ? SethiUllmanSort
                                                           : nullptr);
    });
    if (groups == Groups::Packed) {
      PackGroups(cfg);
      UseClauseRegisters(cfg, file);
    }
    step("moves for phis", true, LeaveSSA);
    step("registers", true, [&file](CFG* cfg) { AllocateRegisters(cfg, file); });
    MarkClauses(cfg);
    ASSERT_EQ(FindFaults(cfg, file, true), "") << ToText(*cfg);
  } catch (const std::exception& failure) {
    FAIL() << failure.what();
  } catch (const AttemptError& failure) {
    FAIL() << failure.reason;
  } catch (const sc::CompileError& failure) {
    FAIL() << "error " << failure.code;
  }
}

// Behind each step the program must compute what it did, whatever lies in registers that nobody wrote.
inline void CompileAndCompare(KivilProgram& program, const RegisterFile& file, Groups groups,
                              const std::function<void(Interp&)>& setUp,
                              const std::function<void(CFG*)>& lookAtSchedule = {}) {
  std::map<int, std::vector<uint8_t>> expected;
  CompileForGroups(program, file, groups, [&](const char* step, bool isScheduled) {
    if (lookAtSchedule && step == std::string("the schedule")) lookAtSchedule(program.graph.get());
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
