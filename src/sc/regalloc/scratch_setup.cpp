// What exists once for the whole program: scratch memory for spills, the registers that lead there, the valid
// mask, and which regions have code for all lanes.
#include "sc/core/interference.h"
#include "sc/ir/shader_info.h"
#include "sc/regalloc/allocation.h"

namespace sc {

// ---- scratch memory ----

const AllocationState::SpillArea& AllocationState::SpillingScratchBase() {
  // The definition doubles as the sign that the area exists, so buffer and offset are chosen once
  // and later calls get the same ones.
  if (spillArea.definition) return spillArea;
  if (!result->scratchSetup) compiler->Error(SCERR_OUT_OF_REGISTERS);
  spillArea.resource = result->scratchSetup->GetDstOperand(0);
  spillArea.waveOffset = result->scratchSetup->GetDstOperand(1);
  SCShaderInfo* info = compiler->shaderInfo;
  // Index and offset are read before AddScratchBuffer below, so they describe the end of what
  // exists so far: with two buffers there, the index is 2.
  spillArea.buffer = static_cast<int32_t>(info->scratchBuffers.size());
  spillArea.offset = info->GetTotalScratchSize();
  spillArea.definition = MakeSCInst(compiler, op::init_opnd);
  spillArea.definition->SetDstRegWithSize(0, SCMEM_SCRATCH, spillArea.buffer, 4);
  cfg->GetMainEntry()->Insert(spillArea.definition);
  MakeRecord(compiler, spillArea.definition);
  info->AddScratchBuffer(1, 1);
  return spillArea;
}

// The run is marked in `assigned` before it is returned, so a later call can't get it again. With
// registers 0 to 4 taken, an aligned pair can't begin at 5; the earliest is 6.
int32_t AllocationState::TakeRegisters(RegGroup of, uint32_t count, uint32_t alignment) {
  BitSet& assigned = result->assigned[of];
  const int32_t first = FirstClearRun(assigned, count, alignment);
  if (first < 0) compiler->Error(SCERR_OUT_OF_REGISTERS);
  assigned.AddRun(static_cast<uint32_t>(first), count);
  return first;
}

void RegisterAllocator::AssignScratchForSpill() {
  SCInst* setup = result->scratchSetup;
  if (!setup || setup->Has(SCINST_REMOVED)) return;
  RegData(setup)->noRange = false;
  for (uint32_t i = 0; i < setup->NumDsts(); ++i) {
    const SCOperand* dst = setup->GetDstOperand(i);
    DstDesc& desc = RegData(setup)->dsts[i];
    // Dead dwords would count as free right behind the set-up. With none, the whole run stays
    // held.
    desc.dead.Clear();
    setup->SetDstRegWithSize(i, SCREG_S_FIX, TakeRegisters(SCREGS_SCALAR, dst->DwordSize(), desc.alignment),
                             dst->size);
  }
  if (!compiler->shaderInfo) return;
  // Read behind the loop, when the operands name fixed registers. Result 0 is the resource and
  // result 1 the wave offset, as in SpillingScratchBase.
  compiler->shaderInfo->privateSegmentBufferReg = setup->GetDstOperand(0)->num;
  compiler->shaderInfo->scratchWaveOffsetReg = setup->GetDstOperand(1)->num;
}

namespace {

void MarkRemoved(SCInst* inst) {
  if (inst) inst->Set(SCINST_REMOVED);
}

// Whoever reads what is gone goes, too.
void MarkReaders(SCBlock* block) {
  // One pass forward also marks chains, because within a block a definition stands before its
  // readers. Readers in other blocks aren't looked at.
  for (SCInst* inst : block->insts)
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (const SCInst* def = inst->GetSrcDef(i); def && def->Has(SCINST_REMOVED)) inst->Set(SCINST_REMOVED);
}

}  // namespace

// `now` decides whether the set-up and its moves leave their block at once or only get the mark.
// With `onlyMerge`, the program's inputs for scratch memory stay.
void AllocatedRegisters::RemoveUnusedScratchInit(bool onlyMerge, bool now) {
  const auto remove = [now](SCInst* inst) { now ? inst->block->Remove(inst) : inst->Set(SCINST_REMOVED); };
  if (SCInst* setup = scratchSetup) {
    // Behind the allocation the merge may read moves.
    for (uint32_t i = 0; i < setup->NumSrcs(); ++i) {
      SCInst* move = setup->GetSrcDef(i);
      if (move && move->Is(op::s_mov_b32) && move != cfg->scratchBase && move != cfg->scratchOffset &&
          !move->Has(SCINST_REMOVED))
        remove(move);
    }
    remove(setup);
    scratchSetup = nullptr;
  }
  SCInst* base = cfg->scratchBase;
  SCInst* offset = cfg->scratchOffset;
  if (onlyMerge || (!base && !offset)) return;

  if (base && !scratchInputShared) {
    SCInst* input = base->GetSrcDef(0);
    if (input && input->Is(op::merge)) MarkRemoved(input->GetSrcDef(0));
    MarkRemoved(input);
  }
  MarkRemoved(base);
  MarkRemoved(offset);
  // At least one of the two exists, or the return above would have been taken.
  SCBlock* block = (base ? base : offset)->block;
  MarkReaders(block);
  // Without `now`, a merge keeps its mark but stays in the list.
  for (SCInst* inst : block->insts)
    if (inst->Has(SCINST_REMOVED) && (now || !inst->Is(op::merge))) block->Remove(inst);

  for (SCInst* init : {base, offset})
    if (init) cfg->RemoveFromRootSet(init);
  // With both null, a second call ends at the check above.
  cfg->scratchBase = cfg->scratchOffset = nullptr;
}

// ---- single registers and regions ----

void RegisterAllocator::AssignVMask() {
  if (validMaskWriters.empty()) return;
  // Taken once before the loop, so that the writers share one pair.
  const int32_t reg = TakeRegisters(SCREGS_SCALAR, 2, 2);
  for (SCInst* writer : validMaskWriters)
    for (uint32_t i = 0; i < writer->NumDsts(); ++i)
      if (const SCOperand* dst = writer->GetDstOperand(i); dst && dst->kind == SCMEM_VALIDMASK) {
        writer->SetDstRegWithSize(i, SCREG_S_FIX, reg, dst->size);
        break;
      }
}

void RegisterAllocator::SetWqmRegion(SCBlock* block) {
  if (!block->wholeQuad) return;
  wholeQuadMode = true;
  for (const CFRegion* region = block->region; region && !region->IsFuncRegion(); region = region->parent) {
    bool& wholeQuad = RegData(region->header)->wholeQuad;
    // Whoever set this mark went on to the outer regions, so these have it already. The spiller
    // reads it from the region's header.
    if (wholeQuad) return;
    wholeQuad = true;
  }
}

}  // namespace sc
