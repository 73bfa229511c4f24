#include "sc/regalloc/regalloc.h"

#include <algorithm>

#include "sc/emit/shader_info.h"
#include "sc/regalloc/spill.h"
#include "sc/target/target_info.h"

// ---- the result ----

SCRegAllocator::SCRegAllocator(SCCFG* cfg)
    : cfg(cfg),
      assigned{BitSet(&cfg->compiler->irArena, GetNumRegs(cfg->compiler, SCREGS_SCALAR)),
               BitSet(&cfg->compiler->irArena, GetNumRegs(cfg->compiler, SCREGS_VECTOR))} {}

void SCRegAllocator::AllocateRegisters() { SCRegAlloc(this).AllocateRegisters(); }

uint32_t SCRegAllocator::GetHighestAssignedReg(SCRegGroups group) const {
  uint32_t reg = assigned[group].size();
  while (reg > 0 && !assigned[group].Has(reg - 1)) --reg;
  return reg > 0 ? reg - 1 : 0;
}

// ---- set-up ----

namespace {

enum RegAllocStrategy : uint32_t { kTightStrategy = 2, kAllRegistersStrategy = 3 };

}  // namespace

SCRegAlloc::SCRegAlloc(SCRegAllocator* result)
    : cfg(result->cfg),
      compiler(cfg->compiler),
      result(result),
      arena(&compiler->passArena),
      livenessArena(&compiler->tempArena),
      functions(arena),
      available(compiler),
      ranges{RangeInfo(arena), RangeInfo(arena)},
      laneRegs{BitSet(arena, GetNumRegs(compiler, SCREGS_VECTOR)),
               BitSet(arena, GetNumRegs(compiler, SCREGS_VECTOR))},
      relativeRegs{BitSet(arena, GetNumRegs(compiler, SCREGS_SCALAR)),
                   BitSet(arena, GetNumRegs(compiler, SCREGS_VECTOR))},
      validMaskWriters(arena),
      moveHints(compiler->OptFlagIsOn(SCFLAG_ALLOC_MOVE_HINTS)),
      scalarSpillsToScratch(compiler->OptFlagIsOn(SCFLAG_SPILL_SCALARS_TO_SCRATCH) &&
                            compiler->target->OpcodeIsSupported(op::s_buffer_store_dword)) {
  const uint32_t strategy = compiler->clientState->regAllocStrategy;
  if (strategy == kTightStrategy) {
    moveHints = false;
    budget = Budget::Tight;
  } else if (strategy == kAllRegistersStrategy) {
    budget = Budget::All;
  }
}

// ---- the whole program ----

void SCRegAlloc::AllocateRegisters() {
  SplitEdgesToPhis(cfg);
  InitAllocator();
  if (!CarriesM0Inputs()) RematerializeM0();
  Preprocess();
  if (!AllocateFunctionBoundaries()) compiler->Error(SCERR_OUT_OF_REGISTERS);
  ReserveScalars();
  for (SCRegContext* function : functions) AllocateFunction(*function);
  AssignScratchForSpill();
  AssignVMask();
  Postprocess();
  CleanUp();
  if (CarriesM0Inputs()) RematerializeM0();
  result->spilledToScratch = spilled[SCREGS_VECTOR] || (spilled[SCREGS_SCALAR] && scalarSpillsToScratch);
  for (SCBlock* block : cfg->blocks) {
    block->phaseData = nullptr;
    for (SCInst* inst : block->insts) inst->phaseData = nullptr;
  }
  livenessArena->ReleaseInternal();
}

// The copy of the scratch set-up and the valid mask get their registers last.
void SCRegAlloc::ReserveScalars() {
  uint32_t count = validMaskWriters.empty() ? 0 : 2;
  if (const SCInst* setup = result->scratchSetup)
    for (const SCOperand* dst : setup->Dsts()) count += dst->DwordSize();
  available.reservedScalars = (count + 3) & ~3u;
}

namespace {

// A move between equal registers.
bool MovesNothing(const SCInst* inst) {
  if (!inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::v_mov_b64)) return false;
  if (InstHasSrcModifiers(inst, 0) || WritesPartOfRegister(inst)) return false;
  const SCOperand* source = inst->GetSrcOperand(0);
  return GroupOf(source->kind) != SCREGS_NONE && source->kind == inst->Dst()->kind &&
         source->num + inst->GetSrcSubLoc(0) / 4 == inst->Dst()->num;
}

}  // namespace

void SCRegAlloc::CleanUp() {
  if (result->scratchSetup && result->scratchSetup->Has(SCINST_REMOVED)) result->scratchSetup = nullptr;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (inst->Has(SCINST_REMOVED) && !inst->Is(op::init_opnd))
        block->Remove(inst);
      else if (MovesNothing(inst))
        inst->Set(SCINST_NO_CODE);
    }
}

// ---- one function ----

void SCRegAlloc::AllocateFunction(SCRegContext& function) {
  context = &function;
  ConnectCallsInFuncReg(function);
  Renumber();
  bool colored[2];
  for (SCRegGroups of : {SCREGS_SCALAR, SCREGS_VECTOR}) {
    group = of;
    colored[of] = ColorGroup();
    if (!colored[of])
      AssignRegisterFromSpill(of);
    else if (CanCoalesce())
      Coalesce();
  }
  if (compiler->OptFlagIsOn(SCFLAG_ALLOC_COMPACT_SPILLS)) ReallocateSpills();
  if (function.func->isMain) SettleScratch();
  for (SCRegGroups of : {SCREGS_SCALAR, SCREGS_VECTOR})
    if (colored[of]) AssignRegister(of);
  laneRegs.ofCallees.AddAll(laneRegs.ofFunction);
  laneRegs.ofFunction.Clear();
}

bool SCRegAlloc::CanCoalesce() const {
  return compiler->OptFlagIsOn(SCFLAG_ALLOC_COALESCE) && context->rangeCount[group] <= kMaxCoalescedRanges;
}

void SCRegAlloc::AnalyzeRanges(PrepareFlags flags) {
  AllocateRangeInfoStorage(true, true);
  BuildLiveness();
  RemoveDeadInstsPrepareForColor(flags);
  if (group == SCREGS_VECTOR && (context->spilled[SCREGS_SCALAR] || laneRegs.ofCallees.Count() > 0))
    PlaceLanes();
}

// False when the spiller's registers have to be taken.
bool SCRegAlloc::ColorGroup() {
  AnalyzeRanges({true, true, false});
  if (Color(false)) return true;
  if (group == SCREGS_SCALAR && compiler->OptFlagIsOn(SCFLAG_ALLOC_REMATERIALIZE)) {
    SCRegSpill(*this).Rematerialize();
    RenumberCurrentGroup();
    AnalyzeRanges({true, true, false});
    if (Color(false)) return true;
  }
  if (!compiler->OptFlagIsOn(SCFLAG_SPILL)) compiler->Error(SCERR_OUT_OF_REGISTERS);
  SpillGroup();
  RenumberCurrentGroup();
  AnalyzeRanges({true, false, true});
  if (!compiler->OptFlagIsOn(SCFLAG_ALLOC_RECOLOR)) return false;
  return Color(false) || (group == SCREGS_VECTOR && CanCoalesce() && Color(true));
}

void SCRegAlloc::SpillGroup() {
  PrepareForSpill();
  InsertCalleeSaveCode();
  RenumberCurrentGroup();
  AnalyzeRanges({true, false, true});
  SCRegSpill(*this).Spill();
  context->spilled[group] = true;
  if (group == SCREGS_SCALAR)
    for (SCBlock* block : cfg->blocks) SetWqmRegion(block);
}

// Makes the scratch buffer of the spills as large as the program needs it, or removes what leads there.
void SCRegAlloc::SettleScratch() {
  const bool spills = spilled[SCREGS_VECTOR] || (spilled[SCREGS_SCALAR] && scalarSpillsToScratch);
  SCShaderInfo* info = compiler->shaderInfo;
  const bool debugger = compiler->EnableDebugSupport() && info && info->GetTotalScratchSize() != 0;
  if (spills)
    info->scratchBuffers[static_cast<uint32_t>(spillArea.buffer)].count =
        static_cast<uint32_t>(context->Subr()->spillEnd);
  else if (compiler->OptFlagIsOn(SCFLAG_SPILL) && !debugger)
    result->RemoveUnusedScratchInit(result->programUsesScratch, false);
}

uint32_t SCRegAlloc::NumberOfRegistersToUse() const {
  const uint32_t used = result->GetHighestAssignedReg(group) + 1;
  const uint32_t most = available.ColoringRegAvail(group, *context);
  const uint32_t least = std::min(used, most);
  if (budget == Budget::Tight) return least;
  if (budget == Budget::All) return most;
  return std::min(least + (least > 129 ? least / 10 : 12), most);
}
