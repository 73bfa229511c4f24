#include "sc/regalloc/regalloc.h"

namespace sc {

// Instructions that can't take just any register get copies around them, so that the demand concerns values
// of their own: what others read lies wherever it likes.

namespace {

uint16_t Bytes(uint32_t dwords) { return static_cast<uint16_t>(4 * dwords); }

}  // namespace

// Source 0 of the copy is set. Its first destination gets the register of its source, if that's possible.
void RegisterAllocator::CreateCopyInst(SCInst* copy, SCInst* inst, bool before) {
  InstRegAllocData* record = MakeRecord(copy);
  if (inst->IsPhi())
    inst->block->InsertAfterPhis(copy);
  else if (before)
    inst->block->InsertBefore(inst, copy);
  else
    inst->block->InsertAfter(inst, copy);
  if (copy->Is(op::merge)) RegData(inst->block)->merges.push_back(copy);
  if (TempKindOf(copy->Dst()->kind) == TempKindOf(copy->GetSrcOperand(0)->kind)) record->dsts[0].Prefer(0);
}

SCInst* RegisterAllocator::CopySource(SCInst* inst, uint32_t src, SCRegType kind, bool before) {
  const uint32_t dwords = inst->GetSrcDwordSize(src);
  SCInst* copy = MakeSCInst(compiler, GetMovOpc(kind, dwords));
  copy->SetSrcOperandSublocSize(0, inst->GetSrcOperand(src), inst->GetSrcSubLoc(src) & ~3u, Bytes(dwords));
  copy->SetDstRegWithSize(0, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(dwords));
  CreateCopyInst(copy, inst, before);
  return copy;
}

SCInst* RegisterAllocator::CopyDestination(SCInst* inst, uint32_t dst) {
  SCOperand* result = inst->GetDstOperand(dst);
  const uint32_t dwords = result->DwordSize();
  const SCRegType kind = TempKindOf(result->kind);
  SCInst* copy = MakeSCInst(compiler, GetMovOpc(kind, dwords));
  copy->SetDstOperand(0, result);
  inst->SetDstRegWithSize(dst, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(dwords));
  copy->SetSrcOperandSublocSize(0, inst->GetDstOperand(dst), 0, Bytes(dwords));
  CreateCopyInst(copy, inst, false);
  return copy;
}

void RegisterAllocator::ConstrainDstToPhysical(SCInst* inst, uint32_t dst, RegGroup of, int32_t reg) {
  CopyDestination(inst, dst);
  RegData(inst)->dsts[dst].Pin(of, reg);
}

void RegisterAllocator::ConstrainSrcToPhysical(SCInst* inst, uint32_t src, RegGroup of, int32_t reg) {
  SCInst* copy = CopySource(inst, src, TempKind(of), true);
  RegData(copy)->dsts[0].Pin(of, reg);
  RegData(copy)->fixed = true;
  inst->SetSrcOperand(src, copy->Dst());
}

void RegisterAllocator::ConstrainDstSrcSame(SCInst* inst, uint32_t src) {
  SCInst* copy = CopySource(inst, src, TempKindOf(inst->Dst()->kind), true);
  const uint16_t size = inst->GetSrcSize(src);
  const uint16_t subLoc = inst->GetSrcSubLoc(src) & 3u;
  inst->SetSrcOperandSublocSize(src, copy->Dst(), subLoc, size);
  CopyDestination(inst, 0);
  RegData(inst)->dsts[0].Require(src);
}

// The source is still needed behind the instruction.
void RegisterAllocator::ConstrainDstSrcDifferent(SCInst* inst, uint32_t src) {
  const SCOperand* source = inst->GetSrcOperand(src);
  if (source->IsConstant()) return;
  KeepAlive(CopySource(inst, src, TempKindOf(source->kind), false));
}

void RegisterAllocator::KeepAlive(SCInst* copy) {
  copy->Set(SCINST_ALLOC_COPY);
  RegData(copy)->noRange = RegData(copy)->keepsAlive = true;
  RegData(copy->block)->constraintCopies.push_back(copy);
}

void RegisterAllocator::ZeroDstRegister(SCInst* inst) {
  const SCOperand* result = inst->Dst();
  const SCRegType kind = TempKindOf(result->kind);
  SCInst* zeros = MakeSCInst(compiler, op::merge);
  for (uint32_t i = 0; i < result->DwordSize(); ++i) zeros->SetSrcImmed(i, 0);
  zeros->SetDstRegWithSize(0, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(result->DwordSize()));
  MakeRecord(zeros)->fixed = true;
  inst->block->InsertBefore(inst, zeros);
  RegData(inst->block)->merges.push_back(zeros);

  const uint32_t src = inst->NumSrcs();
  inst->SetSrcOperand(src, zeros->Dst());
  AllocateLastUse(inst);
  CopyDestination(inst, 0);
  RegData(inst)->dsts[0].Require(src);
}

}  // namespace sc
