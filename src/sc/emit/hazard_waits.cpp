#include <algorithm>

#include "sc/emit/assembler.h"

// Which hazards concern which instructions. What the trackers remember depends on the chip.

namespace {

const SCOperand kM0(SCREG_M_FIX, 0, 4), kActiveLanes(SCREG_EXEC, 0, 8);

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

// The data of a store or atomic that the chip goes on reading for a while, or null.
const SCOperand* SlowlyReadData(const SCInst* inst) {
  if (!inst->ResourceBuffer() && !inst->IsFlatMemoryOp()) return nullptr;
  if (!inst->IsStore() && !inst->IsAtomic()) return nullptr;
  const SCOperand* data = inst->GetSrcOperand(1);
  return data && data->size > 8 ? data : nullptr;
}

int BeforeReads(const SCDataHazard& hazard, const SCInst* inst) {
  int missing = 0;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) missing = std::max(missing, hazard.BeforeRead(inst, i));
  return missing;
}

}  // namespace

void SCAssembler::AwaitOperands(const SCInst* inst) {
  const SCBlockHazards& hazards = *emitter.hazards;
  int missing = 0;
  if (inst->ResourceBuffer() || inst->ResourceImage()) {
    missing = BeforeReads(hazards.scalarToMemory, inst);
  } else if (IsScalarMemory(inst)) {
    if (compiler->OptFlagIsOn(SCFLAG_SCALAR_MEMORY_HAZARDS)) missing = BeforeReads(hazards.laneReads, inst);
  } else if (ReadsM0TooSoon(inst)) {
    missing = BeforeReads(hazards.m0, inst);
  } else if (ReadsLane(inst)) {
    if (compiler->OptFlagIsOn(SCFLAG_READLANE_HAZARDS)) missing = hazards.interpolated.BeforeRead(inst, 0);
  } else if (inst->Is(op::v_read_other_b32)) {
    missing = std::max(hazards.vectorToDpp.BeforeRead(inst, 0), hazards.execToDpp.BeforeWrite(&kActiveLanes));
  } else if (SetsHardwareRegister(inst) && inst->Dst()) {
    missing = hazards.hardwareRegisters.BeforeWrite(inst->Dst());
  }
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
    if (inst->IsScalar()) hazards.m0.MarkBusy(dst);
    if (SetsHardwareRegister(inst)) hazards.hardwareRegisters.MarkBusy(dst);
  }
  if (SetsActiveLanes(inst)) hazards.execToDpp.MarkBusy(&kActiveLanes);
  if (AccessesArray(inst)) hazards.m0.MarkBusy(&kM0);
  if (const SCOperand* data = SlowlyReadData(inst)) hazards.storeData.MarkBusy(data);
}
