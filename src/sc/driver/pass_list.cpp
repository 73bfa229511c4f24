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
void OnGraph(CompilerBase& compiler, SCPassState&) {
  Pass(compiler.cfg);
}

template <bool afterAllocation>
void CleanExec(CompilerBase& compiler, SCPassState&) {
  RemoveUnneededControlFlowExec(compiler.cfg, afterAllocation);
}

void AllocateRegisters(CompilerBase& compiler, SCPassState&) {
  compiler.regAllocator = compiler.irArena.New<SCRegAllocator>(compiler.cfg);
  compiler.regAllocator->AllocateRegisters();
  compiler.tempArena.ReleaseInternal();
}

void MoveScratchToRegisters(CompilerBase& compiler, SCPassState&) {
  if (compiler.regAllocator->UseScratch()) TransformScratch(compiler.cfg, *compiler.regAllocator);
}

// A debugger shows values that the program doesn't need any more.
void EliminateDeadCode(CompilerBase& compiler, SCPassState&) {
  if (compiler.EnableDebugSupport()) return;
  SCEliminateDeadCode(compiler.cfg);
  CompactInstructions(compiler.cfg);
}

void ConvertLoops(CompilerBase& compiler, SCPassState& state) {
  state.unrolledLoops = ConvertCountedLoops(compiler.cfg);
}

// Any of three flags asks for it.
template <bool late>
void NumberValues(CompilerBase& compiler, SCPassState& state) {
  ValueNumberingAndCodeMotion(compiler.cfg, state.unrolledLoops, late);
}

void RefineMemory(CompilerBase& compiler, SCPassState&) {
  if (SCRefineMemory(compiler.cfg)) SCEliminateDeadCode(compiler.cfg);
}

constexpr int kAlways = SCPass::kAlways;

// From a graph in SSA form to machine code. The order matters: each step relies on what the ones before it
// made sure of.
constexpr SCPass kPasses[] = {
    {"store bounds", SCFLAG_STORE_BOUNDS, OnGraph<HwBug452151StoreBoundsCheck>},
    {"strength reduction", SCFLAG_STRENGTH_REDUCTION, OnGraph<ReduceStrength>},
    {"counted loops", SCFLAG_INDUCTION, ConvertLoops},
    {"value numbering", kAlways, NumberValues<false>},
    {"loop edges", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"dead code", SCFLAG_DEAD_CODE, EliminateDeadCode},
    {"empty ifs", SCFLAG_FLATTEN_IFS, OnGraph<SCFlattenIfs>},
    {"early expansion", kAlways, OnGraph<SCExpandEarly>},
    {"memory refinement", SCFLAG_REFINE_MEMORY, RefineMemory},
    {"peephole", SCFLAG_PEEPHOLE, OnGraph<RewritePeepholePatterns>},
    {"late expansion", kAlways, OnGraph<SCExpandLate>},
    {"value numbering again", kAlways, NumberValues<true>},
    {"loop edges again", SCFLAG_LOOP_EXTRA_EDGE, OnGraph<RemoveWhileLoopExtraEdge>},
    {"dead code again", SCFLAG_DEAD_CODE, EliminateDeadCode},
    {"data share pairs", SCFLAG_DS_COMBINE, OnGraph<DsCombine>},

    {"legalization", SCFLAG_LEGALIZE, OnGraph<SCTransformForLegality>},
    {"scheduling", SCFLAG_SCHEDULE, OnGraph<SCScheduleInstructionsPreRA>},
    {"move clean-up", SCFLAG_MOVE_CLEANUP, OnGraph<SCTransformForMoveCleanup>},
    {"wave control flow", kAlways, OnGraph<GenerateWaveCF>},
    {"exec clean-up", kAlways, CleanExec<false>},
    {"large branches", kAlways, OnGraph<EstimateAndAllocateSREGForLargeBranch>},
    {"float modes", kAlways, OnGraph<InsertSetRegs>},
    {"register packing", SCFLAG_PACK_REGISTERS, OnGraph<PackRegisters>},
    {"masks in vcc", SCFLAG_ALLOCATE_VCC, OnGraph<AllocateVCC>},

    {"register allocation", kAlways, AllocateRegisters},
    {"exec clean-up again", kAlways, CleanExec<true>},
    {"scratch memory", SCFLAG_TRANSFORM_SCRATCH, MoveScratchToRegisters},
    {"branches", SCFLAG_REMOVE_BRANCHES, OnGraph<RemoveBranches>},
    {"stall slots", SCFLAG_FILL_STALLS, OnGraph<FillStallSlots>},
    {"register tracking", SCFLAG_REGISTER_TRACKING, OnGraph<SCTransformForRegisterTracking>},
    {"far branches", kAlways, OnGraph<RelayFarBranches>},

    {"assembly", kAlways, SCAssemble},
    {"output", kAlways, SCOutputShader},
};

// Debug builds name the pass that broke the graph.
void CheckGraph([[maybe_unused]] const SCPass& pass, [[maybe_unused]] const SCCFG* cfg) {
#ifndef NDEBUG
  std::string faults = VerifyCFG(*cfg);
  if (faults.empty() && !cfg->compiler->regAllocator) faults = VerifyValues(*cfg);
  if (!faults.empty()) std::fprintf(stderr, "%s broke the graph:\n%s\n", pass.name, faults.c_str());
  assert(faults.empty());
#endif
}

}  // namespace

SCPassRange GetPasses() { return {std::begin(kPasses), std::end(kPasses)}; }

void RunPass(const SCPass& pass, CompilerBase& compiler, SCPassState& state) {
  if (pass.flag != kAlways && !compiler.OptFlagIsOn(pass.flag)) return;
  pass.run(compiler, state);
  compiler.passArena.ReleaseInternal();
  CheckGraph(pass, compiler.cfg);
}

void RunPasses(CompilerBase& compiler, SCPassState& state) {
  if (!compiler.cfg) compiler.Error(SCERR_UNKNOWN);
  for (const SCPass& pass : kPasses) RunPass(pass, compiler, state);
}

}  // namespace sc
