#include <algorithm>

#include "sc/emit/assembler.h"

// Which hazards concern which instructions. What the trackers remember depends on the chip.

namespace {

const SCOperand kM0(SCREG_M_FIX, 0, 4), kActiveLanes(SCREG_EXEC, 0, 8), kHardwareRegisters(SCREG_HW, 0, 4);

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
  return (inst->ResourceBuffer() || inst->IsFlatMemoryOp()) && (inst->IsStore() || inst->IsAtomic()) &&
         inst->GetSrcSize(1) > 8;
}

int BeforeReads(const SCDataHazard& hazard, const SCInst* inst) {
  int missing = 0;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) missing = std::max(missing, hazard.BeforeRead(inst, i));
  return missing;
}

// Wait states that are missing before the instruction.
int Missing(const SCBlockHazards& hazards, const SCInst* inst) {
  int missing = 0;
  for (const SCOperand* dst : inst->Dsts())
    if (dst) missing = std::max(missing, hazards.storeData.BeforeWrite(dst));
  const auto need = [&](int waitStates) { missing = std::max(missing, waitStates); };
  if (inst->ResourceBuffer() || inst->ResourceImage()) need(BeforeReads(hazards.scalarToMemory, inst));
  if (IsScalarMemory(inst)) need(BeforeReads(hazards.laneReads, inst));
  if (ReadsM0TooSoon(inst)) need(hazards.m0.BeforeWrite(&kM0));
  if (ReadsLane(inst)) need(hazards.interpolated.BeforeRead(inst, 0));
  if (inst->Is(op::v_read_other_b32)) {
    need(hazards.vectorToDpp.BeforeRead(inst, 0));
    need(hazards.execToDpp.BeforeWrite(&kActiveLanes));
  }
  if (SetsHardwareRegister(inst)) need(hazards.hardwareRegisters.BeforeWrite(&kHardwareRegisters));
  return missing;
}

}  // namespace

void SCAssembler::AwaitOperands(const SCInst* inst) {
  const int missing = Missing(*emitter.hazards, inst);
  if (missing > 0) SCEmitSNop(missing);
}

void SCAssembler::MarkOperands(const SCInst* inst) {
  SCBlockHazards& hazards = *emitter.hazards;
  // Trackers overlook operands that aren't of their kind.
  for (const SCOperand* dst : inst->Dsts()) {
    if (!dst) continue;
    if (IsVectorAlu(inst)) {
      hazards.vectorToDpp.MarkBusy(dst);
      hazards.scalarToMemory.MarkBusy(dst);
    }
    if (ReadsLane(inst)) hazards.laneReads.MarkBusy(dst);
    if (inst->IsInterp()) hazards.interpolated.MarkBusy(dst);
    hazards.m0.MarkBusy(dst);
  }
  if (SetsHardwareRegister(inst)) hazards.hardwareRegisters.MarkBusy(&kHardwareRegisters);
  if (SetsActiveLanes(inst)) hazards.execToDpp.MarkBusy(&kActiveLanes);
  if (AccessesArray(inst)) hazards.m0.MarkBusy(&kM0);
  if (ReadsDataSlowly(inst)) hazards.storeData.MarkBusy(inst, 1);
}

void SCAssembler::AwaitOperandsBehind(const SCInst* branch) {
  const auto isEncoded = [](const SCBlock* way) {
    return way && way->Data<SCBlockAssemblerPhaseData>()->encoded;
  };
  const SCBlock* target = SCWaveWays(branch->block).target;
  const bool leaves = branch->Is(op::ret, op::s_cbranch_join, op::s_setpc_b64, op::s_swappc_b64);
  if (!isEncoded(target) && !leaves) return;

  // The code there doesn't know what is busy here.
  SCBlockHazards hazards(compiler);
  hazards.Merge(*emitter.hazards);
  hazards.Advance(1);  // the branch
  int missing = 0;
  for (; isEncoded(target); target = target->GetCFInst() ? nullptr : target->Next()) {
    for (const SCInst* inst = target->insts.First(); inst && hazards.BeforeAll() > 0; inst = inst->Next()) {
      missing = std::max(missing, Missing(hazards, inst));
      if (!inst->IsInternal()) hazards.Advance(1);  // others may come to nothing
    }
    if (hazards.BeforeAll() == 0) break;
  }
  missing = std::max(missing, hazards.BeforeAll());
  if (missing > 0) SCEmitSNop(missing);
}
