// The steps of a compile, in their order.
#include "sc/driver/pass_list.h"

#include <cassert>
#include <cstdio>
#include <iterator>

#include "sc/core/compiler.h"
#include "sc/emit/assembler.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/compaction.h"
#include "sc/ir/structure.h"
#include "sc/ir/verify.h"
#include "sc/lower/expander.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/legalizer.h"
#include "sc/lower/wavecf.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/induction_vars.h"
#include "sc/opt/refine_memory.h"
#include "sc/opt/value_numbering.h"
#include "sc/peephole/peephole.h"
#include "sc/regalloc/packing.h"
#include "sc/regalloc/regalloc.h"
#include "sc/regalloc/scratch.h"
#include "sc/sched/sched.h"

namespace sc {
namespace {

// A pass that is a function of the graph alone.
template <auto Pass>
void OnGraph(CompilerBase& compiler, PassState&) {
  // Pass is the template's argument here, not the struct of that name. Each instantiation becomes
  // a plain function with the signature that the table's run field needs, and a result that the
  // step returns is dropped.
  Pass(compiler.cfg);
}

// The flag is a template argument because a table entry can't carry one of its own. The false form
// runs before register allocation, the true form after it.
template <bool afterAllocation>
void CleanExec(CompilerBase& compiler, PassState&) {
  RemoveUnneededControlFlowExec(compiler.cfg, afterAllocation);
}

// Besides allocating, this step changes how later steps are checked: once
// compiler.allocatedRegisters is set, CheckGraph no longer calls VerifyValues.
void AllocateRegisters(CompilerBase& compiler, PassState&) {
  // The object comes from the arena of the graph, not from the pass arena, since later steps still
  // read it after RunPass has emptied the latter.
  compiler.allocatedRegisters = compiler.irArena.New<AllocatedRegisters>(compiler.cfg);
  compiler.allocatedRegisters->AllocateRegisters();
  // RunPass releases the pass arena alone, so the temporary one is released by hand. Nothing that
  // later steps need may still live in it.
  compiler.tempArena.ReleaseInternal();
}

// Dereferences allocatedRegisters without a test, so it has to stay behind the register allocation
// entry, which runs under any flags.
void MoveScratchToRegisters(CompilerBase& compiler, PassState&) {
  if (compiler.allocatedRegisters->UseScratch()) TransformScratch(compiler.cfg, *compiler.allocatedRegisters);
}

// A debugger shows values that the program doesn't need any more.
void EliminateDeadCode(CompilerBase& compiler, PassState&) {
  if (compiler.EnableDebugSupport()) return;
  // The argument's type picks the overload that works on a graph, so this isn't a recursion.
  EliminateDeadCode(compiler.cfg);
  CompactInstructions(compiler.cfg);
}

// Leaves its result in the state for both runs of value numbering. With the induction flag off
// this step is skipped, and they read what the caller of RunPass put there.
void ConvertLoops(CompilerBase& compiler, PassState& state) {
  state.unrolledLoops = ConvertCountedLoops(compiler.cfg);
}

// Any of three flags asks for it.
template <bool late>
void NumberValues(CompilerBase& compiler, PassState& state) {
  ValueNumberingAndCodeMotion(compiler.cfg, state.unrolledLoops, late);
}

// The clean-up follows only when the refinement returns true. It calls the overload for graphs,
// which has neither the debug test nor the compaction of the step above.
void RefineMemory(CompilerBase& compiler, PassState&) {
  if (RefineMemory(compiler.cfg)) EliminateDeadCode(compiler.cfg);
}

// Unlike RefineMemory, this passes the compiler on, so a debug build of the program keeps its dead
// values here and the instructions get compacted otherwise.
void CountAddresses(CompilerBase& compiler, PassState& state) {
  if (CountGroupAddresses(compiler.cfg)) EliminateDeadCode(compiler, state);
}

// A shorthand for the table. RunPass compares with it before it asks for a flag, so this negative
// number is never looked up as one.
constexpr int kAlways = Pass::kAlways;

// From a graph in SSA form to machine code. The order matters: each step relies on what the ones before it
// made sure of.
constexpr Pass kPasses[] = {
    {"store bounds", SCFLAG_STORE_BOUNDS, OnGraph<HwBug452151StoreBoundsCheck>},
    {"strength reduction", SCFLAG_STRENGTH_REDUCTION, OnGraph<ReduceStrength>},
    {"counted loops", SCFLAG_INDUCTION, ConvertLoops},
    {"value numbering", kAlways, NumberValues<false>},
    {"loop edges", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"dead code", SCFLAG_DEAD_CODE, EliminateDeadCode},
    {"empty ifs", SCFLAG_FLATTEN_IFS, OnGraph<FlattenIfs>},
    {"early expansion", kAlways, OnGraph<ExpandEarly>},
    {"memory refinement", SCFLAG_REFINE_MEMORY, RefineMemory},
    {"peephole", SCFLAG_PEEPHOLE, OnGraph<RewritePeepholePatterns>},
    {"array bounds", kAlways, OnGraph<MarkAccessesInBounds>},
    {"late expansion", kAlways, OnGraph<ExpandLate>},
    {"value numbering again", kAlways, NumberValues<true>},
    {"empty ifs again", SCFLAG_FLATTEN_IFS, OnGraph<FlattenIfs>},
    {"arguments first", kAlways, OnGraph<LoadArgumentsFirst>},
    {"sample scales first", kAlways, OnGraph<ComputeSampleScalesFirst>},
    {"wave bases", kAlways, OnGraph<MoveBasesToDescriptors>},
    {"scalar addresses", kAlways, OnGraph<ComputeScalarAddresses>},
    {"loop edges again", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"argument groups", kAlways, OnGraph<JoinArgumentLoads>},
    {"dead code again", SCFLAG_DEAD_CODE, EliminateDeadCode},
    {"group addresses", SCFLAG_STRENGTH_REDUCTION, CountAddresses},
    {"data share pairs", SCFLAG_DS_COMBINE, OnGraph<DsCombine>},

    {"legalization", SCFLAG_LEGALIZE, OnGraph<TransformForLegality>},
    {"loop constants", SCFLAG_MOVE_CLEANUP, OnGraph<MoveConstantsOutOfLoops>},
    {"scheduling", SCFLAG_SCHEDULE, OnGraph<ScheduleInstructionsPreRA>},
    {"early reads of phis", SCFLAG_SCHEDULE, OnGraph<ReadPhisEarly>},
    {"move clean-up", SCFLAG_MOVE_CLEANUP, OnGraph<TransformForMoveCleanup>},
    {"wave control flow", kAlways, OnGraph<GenerateWaveCF>},
    {"exec clean-up", kAlways, CleanExec<false>},
    {"compares for exec", SCFLAG_MOVE_CLEANUP, OnGraph<NarrowExecByCompares>},
    {"large branches", kAlways, OnGraph<EstimateAndAllocateSREGForLargeBranch>},
    {"float modes", kAlways, OnGraph<InsertSetRegs>},
    {"register packing", SCFLAG_PACK_REGISTERS, OnGraph<PackRegisters>},
    {"masks in vcc", SCFLAG_ALLOCATE_VCC, OnGraph<AllocateVCC>},

    {"register allocation", kAlways, AllocateRegisters},
    {"exec clean-up again", kAlways, CleanExec<true>},
    {"scratch memory", SCFLAG_TRANSFORM_SCRATCH, MoveScratchToRegisters},
    {"branches", SCFLAG_REMOVE_BRANCHES, OnGraph<RemoveBranches>},
    {"constants first", SCFLAG_REMOVE_BRANCHES, OnGraph<GiveConstantsFirst>},
    {"stall slots", SCFLAG_FILL_STALLS, OnGraph<FillStallSlots>},
    {"register tracking", SCFLAG_REGISTER_TRACKING, OnGraph<TransformForRegisterTracking>},
    {"far branches", kAlways, OnGraph<RelayFarBranches>},

    {"assembly", kAlways, Assemble},
    {"output", kAlways, OutputShader},
};

// Debug builds name the pass that broke the graph.
void CheckGraph([[maybe_unused]] const Pass& pass, [[maybe_unused]] const SCCFG* cfg) {
#ifndef NDEBUG
  // An empty text means that no fault was found.
  std::string faults = VerifyCFG(*cfg);
  // Values are checked just while there is no register allocation, and not on a graph that has
  // already failed, whose first message would be overwritten.
  if (faults.empty() && !cfg->compiler->allocatedRegisters) faults = VerifyValues(*cfg);
  // Printed ahead of the assertion, which ends the program and wouldn't show the text itself.
  if (!faults.empty()) std::fprintf(stderr, "%s broke the graph:\n%s\n", pass.name, faults.c_str());
  assert(faults.empty());
#endif
}

}  // namespace

// The pointers lead into a constant table, so the range stays valid as long as the program runs.
PassRange GetPasses() { return {std::begin(kPasses), std::end(kPasses)}; }

void RunPass(const Pass& pass, CompilerBase& compiler, PassState& state) {
  // A step that is switched off also skips the release and the check below, as it has changed
  // nothing.
  if (pass.flag != kAlways && !compiler.OptFlagIsOn(pass.flag)) return;
  pass.run(compiler, state);
  // The release comes before the check on purpose of order: whatever a step leaves in the graph
  // must not point into this arena, or CheckGraph and the next step would read released memory.
  compiler.passArena.ReleaseInternal();
  CheckGraph(pass, compiler.cfg);
}

void RunPasses(CompilerBase& compiler, PassState& state) {
  // The steps use the graph without testing it. Callers who go through GetPasses and RunPass don't
  // get this test and must have a graph themselves.
  if (!compiler.cfg) compiler.Error(SCERR_UNKNOWN);
  for (const Pass& pass : kPasses) RunPass(pass, compiler, state);
}

}  // namespace sc
