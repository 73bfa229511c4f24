// Which hazards concern which instructions. What the trackers remember depends on the chip.
#include <algorithm>

#include "sc/emit/assembler.h"

namespace sc {

namespace {

bool AccessesArray(const SCInst* inst) { return inst->Is(op::read_array, op::write_array); }
bool IsVectorAlu(const SCInst* inst) {
  return (inst->IsVector() && inst->IsAlu()) || inst->Is(op::lane_id, op::lane_active) || AccessesArray(inst);
}
bool SetsActiveLanes(const SCInst* inst) {
  return inst->Is(op::v_cmpx_class_f16, op::v_cmpx_class_f32, op::v_cmpx_class_f64, op::v_cmpx_f16,
                  op::v_cmpx_f32, op::v_cmpx_f64, op::v_cmpx_i16, op::v_cmpx_i32, op::v_cmpx_i64,
                  op::v_cmpx_u16, op::v_cmpx_u32, op::v_cmpx_u64) ||
         AccessesArray(inst);
}
bool ReadsLane(const SCInst* inst) { return inst->Is(op::v_readlane_b32, op::v_readfirstlane_b32); }
bool IsScalarMemory(const SCInst* inst) { return inst->IsScalar() && inst->AccessMemory(); }
bool SetsHardwareRegister(const SCInst* inst) { return inst->Is(op::s_setreg_b32, op::s_setreg_imm32_b32); }

bool ReadsM0TooSoon(const SCInst* inst) {
  const auto* share = inst->As<SCInstDataShare>();
  return inst->Is(op::s_sendmsg) || (share && share->gds);
}

// Whether the chip goes on reading the data, source 1, for a while.
bool ReadsDataSlowly(const SCInst* inst) {
  // Sizes are in bytes, so the data must be longer than two dwords: a store of 8 bytes holds
  // nothing, one of 12 does.
  return (inst->ResourceBuffer() || inst->IsFlatMemoryOp()) && (inst->IsStore() || inst->IsAtomic()) &&
         inst->GetSrcSize(1) > 8;
}

bool IsM0(const SCOperand* operand) { return operand->kind == SCREG_M_FIX || operand->kind == SCREG_MTEMP; }

// ReadOperand can only raise `nops`, so the result is the longest wait among the sources, not the
// sum: waits of 2 and 3 give 3.
void ReadSources(const DataHazard& hazard, const SCInst* inst, int& nops) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) hazard.ReadOperand(inst, i, nops);
}

// Wait states that are missing before the instruction may write its results.
int MissingForResults(const BlockHazards& hazards, const SCInst* inst) {
  int nops = 0;
  // With `nops` as an argument WriteOperand asks and marks nothing. A result must not overwrite a
  // register that an earlier store is still reading.
  for (const SCOperand* dst : inst->Dsts())
    if (dst) hazards.storeData.WriteOperand(dst, nops);
  return nops;
}

// And before it may read what it needs.
int MissingForSources(const BlockHazards& hazards, const SCInst* inst) {
  int nops = 0;
  if (inst->ResourceBuffer() || inst->ResourceImage()) ReadSources(hazards.scalarToMemory, inst, nops);
  if (IsScalarMemory(inst)) ReadSources(hazards.laneReads, inst, nops);
  if (ReadsM0TooSoon(inst)) hazards.m0.ReadImplicit(nops);
  if (ReadsLane(inst)) hazards.interpolated.ReadOperand(inst, 0, nops);
  if (inst->Is(op::v_read_other_b32)) {
    hazards.vectorToDpp.ReadOperand(inst, 0, nops);
    hazards.execToDpp.ReadImplicit(nops);
  }
  if (SetsHardwareRegister(inst)) hazards.hardwareRegisters.ReadImplicit(nops);
  return nops;
}

}  // namespace

void Assembler::AwaitResultRegisters(const SCInst* inst) {
  const int missing = MissingForResults(*emitter.hazards, inst);
  if (missing > 0) EmitSNop(missing);
}

void Assembler::AwaitSources(const SCInst* inst) {
  const int missing = MissingForSources(*emitter.hazards, inst);
  if (missing > 0) EmitSNop(missing);
}

// Call this after the Await methods. Marked first, an instruction that writes a register it also
// reads could end up waiting for itself.
void Assembler::MarkOperands(const SCInst* inst) {
  BlockHazards& hazards = *emitter.hazards;
  // Trackers overlook operands that aren't of their kind.
  for (const SCOperand* dst : inst->Dsts()) {
    if (!dst) continue;
    // Both trackers get each result, and the operand's kind decides which one keeps it: a vector
    // register goes to the first, the scalar mask of a comparison to the second.
    if (IsVectorAlu(inst)) {
      hazards.vectorToDpp.WriteOperand(dst);
      hazards.scalarToMemory.WriteOperand(dst);
    }
    if (ReadsLane(inst)) hazards.laneReads.WriteOperand(dst);
    if (inst->IsInterp()) hazards.interpolated.WriteOperand(dst);
    // M0 comes under two kinds, but its tracker knows only one, so WriteOperand would miss
    // SCREG_MTEMP.
    if (IsM0(dst)) hazards.m0.WriteImplicit();
  }
  if (SetsHardwareRegister(inst)) hazards.hardwareRegisters.WriteImplicit();
  if (SetsActiveLanes(inst)) hazards.execToDpp.WriteImplicit();
  // The code for an array access moves the index to M0 on chips without an index mode, and no
  // result has to name M0 for that.
  if (AccessesArray(inst)) hazards.m0.WriteImplicit();
  if (ReadsDataSlowly(inst)) hazards.storeData.HoldSource(inst, 1);
}

// Waits before a branch on behalf of code that can't be given any more wait states, because it is
// already encoded or lies outside this program's blocks. For other targets it emits nothing.
void Assembler::AwaitOperandsBehind(const SCInst* branch) {
  const auto isEncoded = [](const SCBlock* succ) {
    return succ && succ->Data<BlockAssemblerPhaseData>()->encoded;
  };
  const SCBlock* target = SCWaveSuccessors(branch->block).target;
  const bool leaves = branch->Is(op::ret, op::s_cbranch_join, op::s_setpc_b64, op::s_swappc_b64);
  if (!isEncoded(target) && !leaves) return;

  // The code there doesn't know what is busy here.
  BlockHazards hazards(compiler);
  // The look ahead runs on a copy, so the emitter's own trackers don't move. If a register is busy
  // for 5 more wait states, the branch takes one; a reader that comes second at the target, after
  // one ordinary instruction, still lacks 3.
  hazards.Merge(*emitter.hazards);
  hazards.Advance(1);  // the branch
  int missing = 0;
  // Follows the blocks in layout order while they fall through. After a block with a control flow
  // instruction the path is no longer known, and the scan ends.
  for (; isEncoded(target); target = target->GetCFInst() ? nullptr : target->Next()) {
    for (const SCInst* inst = target->insts.First(); inst && hazards.BeforeAll() > 0; inst = inst->Next()) {
      missing = std::max({missing, MissingForResults(hazards, inst), MissingForSources(hazards, inst)});
      if (!inst->IsInternal()) hazards.Advance(1);  // others may come to nothing
    }
    if (hazards.BeforeAll() == 0) break;
  }
  // What is still busy where the scan ended is waited for in full. If the loop never ran, as for a
  // return without a target, that is everything left after the branch.
  missing = std::max(missing, hazards.BeforeAll());
  if (missing > 0) EmitSNop(missing);
}

}  // namespace sc
