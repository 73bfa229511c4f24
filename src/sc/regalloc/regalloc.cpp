// The order of the allocator's steps.
#include <algorithm>

#include "sc/core/interference.h"
#include "sc/ir/shader_info.h"
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/spill.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- the result ----

AllocatedRegisters::AllocatedRegisters(SCCFG* cfg)
    : cfg(cfg),
      assigned{BitSet(&cfg->compiler->irArena, GetNumRegs(cfg->compiler, SCREGS_SCALAR)),
               BitSet(&cfg->compiler->irArena, GetNumRegs(cfg->compiler, SCREGS_VECTOR))} {}

void AllocatedRegisters::AllocateRegisters() { RegisterAllocator(this).AllocateRegisters(); }

// Searches downwards from the end of the set. A caller that adds 1 to the result to get a count,
// as NumberOfRegistersToUse does, therefore gets at least 1.
uint32_t AllocatedRegisters::GetHighestAssignedReg(RegGroup group) const {
  uint32_t reg = assigned[group].size();
  while (reg > 0 && !assigned[group].Has(reg - 1)) --reg;
  return reg > 0 ? reg - 1 : 0;
}

void AllocatedRegisters::FindAssignedRegisters() {
  // Operands that are still temporaries don't count, since their numbers aren't those of
  // registers.
  const auto add = [this](const SCOperand* operand, uint32_t from, uint32_t dwords) {
    if (operand->kind == SCREG_S_FIX || operand->kind == SCREG_V_FIX)
      assigned[GroupOf(operand->kind)].AddRun(static_cast<uint32_t>(operand->num) + from, dwords);
  };
  for (BitSet& registers : assigned) registers.Clear();
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) {
      if (inst->Has(SCINST_REMOVED)) continue;
      for (const SCOperand* dst : inst->Dsts())
        if (dst) add(dst, 0, dst->DwordSize());
      // Locations and sizes of sources are in bytes. A source of 8 bytes at byte 8 counts as two
      // registers from the third on; one of 2 bytes still counts as a whole register.
      for (const SCInst::src_desc& src : inst->Srcs()) add(src.operand, src.subLoc / 4u, (src.size + 3u) / 4);
      // The registers that a trap's handler uses don't show in the operands of the trap, so they
      // come from its descriptor.
      if (const SubrDescriptor* handler = inst->Is(op::s_trap) ? GetSubrDescriptor(inst) : nullptr) {
        assigned[SCREGS_SCALAR].AddAll(handler->usedScalars);
        assigned[SCREGS_VECTOR].AddAll(handler->usedVectors);
      }
    }
}

// ---- set-up ----

namespace {

enum RegAllocStrategy : uint32_t { kTightStrategy = 2, kAllRegistersStrategy = 3 };

}  // namespace

AllocationState::AllocationState(AllocatedRegisters* result)
    : cfg(result->cfg),
      compiler(cfg->compiler),
      result(result),
      arena(&compiler->passArena),
      livenessArena(&compiler->tempArena),
      functions(arena),
      available(compiler),
      ranges{RangeInfo(arena), RangeInfo(arena)},
      relativeRegs{BitSet(arena, GetNumRegs(compiler, SCREGS_SCALAR)),
                   BitSet(arena, GetNumRegs(compiler, SCREGS_VECTOR))},
      listed(arena),
      validMaskWriters(arena),
      moveHints(compiler->OptFlagIsOn(SCFLAG_ALLOC_MOVE_HINTS)),
      scalarSpillsToScratch(compiler->OptFlagIsOn(SCFLAG_SPILL_SCALARS_TO_SCRATCH) &&
                            compiler->target->OpcodeIsSupported(op::s_buffer_store_dword)) {
  // Any other strategy leaves the budget and the move hints as they were initialized. The tight
  // one turns the hints off even when their flag is on.
  const uint32_t strategy = compiler->clientState->regAllocStrategy;
  if (strategy == kTightStrategy) {
    moveHints = false;
    budget = Budget::Tight;
  } else if (strategy == kAllRegistersStrategy) {
    budget = Budget::All;
  }
}

// ---- the whole program ----

void RegisterAllocator::AllocateRegisters() {
  CopyOutOfWholeQuads(cfg);
  SplitEdgesToPhis(cfg);
  InitAllocator();
  if (!m0Arguments) RematerializeM0();
  Preprocess();
  if (!AllocateFunctionBoundaries()) compiler->Error(SCERR_OUT_OF_REGISTERS);
  for (RegContext* function : functions) ConnectCallsInFuncReg(*function);
  Allocate();
  Postprocess();
  CleanUp();
  if (m0Arguments) RematerializeM0();
  // The steps above read the records through these pointers, so they are cleared last. Nothing may
  // call RegData on this code afterwards.
  for (SCBlock* block : cfg->blocks) {
    block->phaseData = nullptr;
    for (SCInst* inst : block->insts) inst->phaseData = nullptr;
  }
  livenessArena->ReleaseInternal();
}

// The main program stays the current function.
void RegisterAllocator::Allocate() {
  // Scalars go first in all functions: a spilled scalar can go to a lane of a vector register, so
  // the registers that hold lanes have to be reserved before vectors are given out.
  ReserveScalars();
  group = SCREGS_SCALAR;
  for (RegContext* function : functions) AllocateFunction(*function);
  ReserveLaneHolders();
  group = SCREGS_VECTOR;
  for (RegContext* function : functions) AllocateFunction(*function);

  // This may mark the scratch set-up as removed. FindAssignedRegisters skips removed instructions,
  // so it has to run after this, or registers that are no longer needed would count as used.
  SettleScratch();
  result->FindAssignedRegisters();
  AssignScratchForSpill();
  AssignVMask();
  PlaceScalarSpills();
}

// For the copy of the scratch set-up, for the valid mask, and for what stores of scalars have to save: the
// last registers in which all of these find their places.
void RegisterAllocator::ReserveScalars() {
  const uint32_t limit = GetNumRegs(compiler, SCREGS_SCALAR);
  uint32_t& reserved = available.reserved[SCREGS_SCALAR];
  BitSet taken(arena, limit);
  const auto fits = [&](uint32_t count, uint32_t alignment) {
    const int32_t first = FirstClearRun(taken, count, alignment);
    if (first >= 0) taken.AddRun(static_cast<uint32_t>(first), count);
    return first >= 0;
  };
  // Tries whether everything fits into the last `reserved` registers, with all those before them
  // marked as taken.
  const auto allFit = [&] {
    taken.Clear();
    taken.AddRun(0, limit - reserved);
    bool fit = true;
    if (const SCInst* setup = result->scratchSetup)
      for (uint32_t i = 0; i < setup->NumDsts(); ++i)
        fit &= fits(setup->GetDstOperand(i)->DwordSize(), RegData(setup)->dsts[i].alignment);
    if (!validMaskWriters.empty()) fit &= fits(2, 2);
    // Two single registers, which needn't be neighbours.
    if (scalarSpillsToScratch) fit &= fits(1, 1) && fits(1, 1);
    return fit;
  };
  // Takes the smallest number that works. If only the valid mask needs a place and the limit is
  // 104, 2 will do (102 and 103). With a limit of 103 it takes 3, because the pair has to begin at
  // 100.
  for (reserved = 0; reserved < limit && !allFit();) ++reserved;
}

namespace {

// A move between equal registers.
bool MovesNothing(const SCInst* inst) {
  if (!inst->Is(op::s_mov_b32, op::s_mov_b64, op::v_mov_b32, op::v_mov_b64)) return false;
  // With a modifier the value changes even if the register is the same.
  if (InstHasSrcModifiers(inst, 0) || WritesPartOfRegister(inst)) return false;
  // The offset of the source is in bytes: a read at byte 8 of an operand that begins at register 4
  // reads register 6, so a move of it to 6 does nothing.
  const SCOperand* source = inst->GetSrcOperand(0);
  return GroupOf(source->kind) != SCREGS_NONE && source->kind == inst->Dst()->kind &&
         source->num + inst->GetSrcSubLoc(0) / 4 == inst->Dst()->num;
}

}  // namespace

void RegisterAllocator::CleanUp() {
  // Has to come before the loop, which takes the instruction out of its block.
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

void RegisterAllocator::AllocateFunction(RegContext& function) {
  context = &function;
  MergeCallees();
  // When this fails, the registers come from what the spiller noted on the destinations, and
  // nothing is coalesced.
  const bool colored = ColorGroup();
  if (colored && CanCoalesce()) Coalesce();
  if (colored)
    AssignRegister(group);
  else
    AssignRegisterFromSpill(group);
  // Lanes are too precious to be used only once.
  if (group == SCREGS_SCALAR || compiler->OptFlagIsOn(SCFLAG_ALLOC_COMPACT_SPILLS)) ReallocateSpills(*this);
}

bool AllocationState::CanCoalesce() const {
  return compiler->OptFlagIsOn(SCFLAG_ALLOC_COALESCE) && context->rangeCount[group] <= kMaxCoalescedRanges;
}

// Each step builds on the one before: storage and liveness go by the new range numbers.
// `rangesChanged` is overwritten here, so callers that add to it with |= also keep what this
// analysis removed.
void RegisterAllocator::AnalyzeRanges(Delete which) {
  RenumberCurrentGroup();
  AllocateRangeInfoStorage();
  BuildLiveness();
  rangesChanged = RemoveDeadInstsPrepareForColor(which);
}

// False when the spiller's registers have to be taken.
bool RegisterAllocator::ColorGroup() {
  AnalyzeRanges(Delete::All);
  if (Color(false)) return true;
  // Only scalars, because what is repeated here are wide scalar loads.
  if (group == SCREGS_SCALAR && compiler->OptFlagIsOn(SCFLAG_ALLOC_REMATERIALIZE)) {
    rangesChanged |= Spiller(*this).Rematerialize();
    // Also true when the first analysis removed dead code. If nothing has changed, another try
    // would color the same ranges.
    if (rangesChanged) {
      AnalyzeRanges(Delete::All);
      if (Color(false)) return true;
    }
  }
  if (!compiler->OptFlagIsOn(SCFLAG_SPILL)) compiler->Error(SCERR_OUT_OF_REGISTERS);
  SpillGroup();
  AnalyzeRanges(Delete::SpillCode);
  if (!compiler->OptFlagIsOn(SCFLAG_ALLOC_RECOLOR)) return false;
  return Color(false) || (group == SCREGS_VECTOR && CanCoalesce() && Color(true));
}

void RegisterAllocator::SpillGroup() {
  rangesChanged |= PrepareForSpill();
  rangesChanged |= InsertCalleeSaveCode();
  // The spiller looks values up by range number, so numbers and liveness must fit the code as it
  // is now.
  if (rangesChanged) AnalyzeRanges(Delete::SpillCode);
  Spiller(*this).Spill();
  context->spilled[group] = true;
}

// Makes the scratch buffer of the spills as large as the program needs it, or removes what leads there.
void RegisterAllocator::SettleScratch() {
  // Scalar slots count only if they lie in scratch memory; in lanes they need none. With 10 vector
  // and 6 scalar slots, that makes 16 or 10.
  const auto slots = static_cast<uint32_t>(context->SlotsEnd(SCREGS_VECTOR) +
                                           (scalarSpillsToScratch ? context->SlotsEnd(SCREGS_SCALAR) : 0));
  SCShaderInfo* info = compiler->shaderInfo;
  if (slots != 0) SpillingScratchBase();
  if (spillArea.definition) info->scratchBuffers[spillArea.buffer].count = slots;
  result->spilledToScratch = slots != 0;
  const bool debugger = compiler->EnableDebugSupport() && info && info->GetTotalScratchSize() != 0;
  // If the program itself uses scratch memory, only the allocator's copy goes. Under a debugger
  // everything stays as long as there is scratch memory.
  if (slots == 0 && compiler->OptFlagIsOn(SCFLAG_SPILL) && !debugger)
    result->RemoveUnusedScratchInit(result->programUsesScratch, false);
}

namespace {

// The most vector registers with which as many waves run side by side as with `count`. One more wave hardly
// matters where there are many.
uint32_t MostWithEqualWaves(uint32_t count) {
  // For 50 registers: rounded up to 52, 4 waves fit, and each may have 64. For 70: 72, 3 waves, 84
  // each. For 40, 6 waves fit, which is many, so the answer is 256. `count` must not be 0; the
  // caller adds at least 1.
  constexpr uint32_t kVgprs = 256, kGranularity = 4, kManyWaves = 5;
  const uint32_t waves = kVgprs / std::min((count + kGranularity - 1) & ~(kGranularity - 1), kVgprs);
  return waves < kManyWaves ? kVgprs / waves & ~(kGranularity - 1) : kVgprs;
}

}  // namespace

// Copies may be spared with more registers than the values need, but not at the price of a wave.
uint32_t AllocationState::NumberOfRegistersToUse() const {
  const uint32_t used = result->GetHighestAssignedReg(group) + 1;
  const uint32_t most = available.ColoringRegAvail(group, *context);
  const uint32_t least = std::min(used, most);
  if (budget == Budget::Tight) return least;
  if (budget == Budget::All) return most;
  // Up to 129 registers the margin is 12, above that a tenth: 100 becomes 112, and 200 becomes
  // 220.
  const uint32_t more = std::min(least + (least > 129 ? least / 10 : 12), most);
  if (group == SCREGS_SCALAR) return more;
  const uint32_t others = available.reserved[group] + 1;  // the last for copies that go in a circle
  // The reserved registers count for the waves but can't be given out, so they are added and taken
  // off again. With a least of 60 and one other, 61 allows 64 without losing a wave; 63 remain,
  // though the margin would have allowed 72.
  return std::max(least, std::min(more, MostWithEqualWaves(least + others) - others));
}

}  // namespace sc
