// Instructions that can't take just any register get copies around them, so that the demand concerns values
// of their own: what others read lies wherever it likes.
#include "sc/regalloc/constraints.h"

namespace sc {
namespace {

uint16_t Bytes(uint32_t dwords) { return static_cast<uint16_t>(4 * dwords); }

// Source 0 of the copy is set. Its first destination gets the register of its source, if that's possible.
void CreateCopyInst(CompilerBase* compiler, SCInst* copy, SCInst* inst, bool before) {
  InstRegAllocData* record = MakeRecord(compiler, copy);
  // A phi's copy goes behind all phis of the block, whatever `before` says, because nothing may
  // stand between them.
  if (inst->IsPhi())
    inst->block->InsertAfterPhis(copy);
  else if (before)
    inst->block->InsertBefore(inst, copy);
  else
    inst->block->InsertAfter(inst, copy);
  // MoveToStart relies on the newest merge being the last in this list.
  if (copy->Is(op::merge)) RegData(inst->block)->merges.push_back(copy);
  // A copy from a scalar to a vector register, say, gets no preference, since the two can't share
  // one.
  if (TempKindOf(copy->Dst()->kind) == TempKindOf(copy->GetSrcOperand(0)->kind)) record->dsts[0].Prefer(0);
}

}  // namespace

// The instruction still reads its old operand afterwards. A caller that wants it to read the copy
// has to redirect the source itself.
SCInst* CopySource(CompilerBase* compiler, SCInst* inst, uint32_t src, SCRegType kind, bool before) {
  const uint32_t dwords = inst->GetSrcDwordSize(src);
  SCInst* copy = MakeSCInst(compiler, GetMovOpc(kind, dwords));
  // Copies begin at a whole dword: a source at byte 6 is copied from byte 4.
  const auto firstByte = static_cast<uint16_t>(inst->GetSrcSubLoc(src) & ~3u);
  copy->SetSrcOperandSublocSize(0, inst->GetSrcOperand(src), firstByte, Bytes(dwords));
  copy->SetDstRegWithSize(0, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(dwords));
  CreateCopyInst(compiler, copy, inst, before);
  return copy;
}

SCInst* CopyDestination(CompilerBase* compiler, SCInst* inst, uint32_t dst) {
  SCOperand* result = inst->GetDstOperand(dst);
  const uint32_t dwords = result->DwordSize();
  const SCRegType kind = TempKindOf(result->kind);
  SCInst* copy = MakeSCInst(compiler, GetMovOpc(kind, dwords));
  // The copy takes over the old operand before the instruction gets a new one, so later readers
  // needn't be changed.
  copy->SetDstOperand(0, result);
  inst->SetDstRegWithSize(dst, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(dwords));
  copy->SetSrcOperandSublocSize(0, inst->GetDstOperand(dst), 0, Bytes(dwords));
  CreateCopyInst(compiler, copy, inst, false);
  return copy;
}

void MoveToStart(SCInst* copy, SCBlock* block) {
  // Fetched before the copy is removed, while `copy->block` is still the block that lists it.
  // Popping the last entry is right only if no other merge was added there since.
  Vector<SCInst*>& merges = RegData(copy->block)->merges;
  if (copy->Is(op::merge)) {
    merges.pop_back();
    RegData(block)->merges.push_back(copy);
  }
  copy->block->Remove(copy);
  block->InsertAfterPhis(copy);
}

// Only the short-lived temporary is pinned. The value that others read merely prefers that
// register and may lie elsewhere.
void ConstrainDstToPhysical(CompilerBase* compiler, SCInst* inst, uint32_t dst, RegGroup of, int32_t reg) {
  CopyDestination(compiler, inst, dst);
  RegData(inst)->dsts[dst].Pin(of, reg);
}

void ConstrainSrcToPhysical(CompilerBase* compiler, SCInst* inst, uint32_t src, RegGroup of, int32_t reg) {
  SCInst* copy = CopySource(compiler, inst, src, TempKind(of), true);
  RegData(copy)->dsts[0].Pin(of, reg);
  RegData(copy)->fixed = true;
  inst->SetSrcOperand(src, copy->Dst());
}

// The instruction overwrites the source's register, so it gets a copy of its own and the original
// survives for other readers.
void ConstrainDstSrcSame(CompilerBase* compiler, SCInst* inst, uint32_t src) {
  SCInst* copy = CopySource(compiler, inst, src, TempKindOf(inst->Dst()->kind), true);
  const uint16_t size = inst->GetSrcSize(src);
  // The offset within the copied dword: byte 6 of the old source is byte 2 of the copy.
  const uint16_t subLoc = inst->GetSrcSubLoc(src) & 3u;
  inst->SetSrcOperandSublocSize(src, copy->Dst(), subLoc, size);
  CopyDestination(compiler, inst, 0);
  RegData(inst)->dsts[0].Require(src);
}

// The source is still needed behind the instruction.
void ConstrainDstSrcDifferent(CompilerBase* compiler, SCInst* inst, uint32_t src) {
  const SCOperand* source = inst->GetSrcOperand(src);
  // A constant occupies no register that the destination could share.
  if (source->IsConstant()) return;
  // The copy reads the source behind the instruction, so the source's life overlaps the
  // destination's. The instruction itself keeps reading the original.
  KeepAlive(CopySource(compiler, inst, src, TempKindOf(source->kind), false));
}

// The copy has to be in its block already, as it's listed there.
void KeepAlive(SCInst* copy) {
  copy->Set(SCINST_ALLOC_COPY);
  RegData(copy)->noRange = RegData(copy)->keepsAlive = true;
  RegData(copy->block)->constraintCopies.push_back(copy);
}

void ZeroDstRegister(CompilerBase* compiler, SCInst* inst) {
  const SCOperand* result = inst->Dst();
  const SCRegType kind = TempKindOf(result->kind);
  SCInst* zeros = MakeSCInst(compiler, op::merge);
  // A result of 12 bytes takes three zeros, merged into one temporary.
  for (uint32_t i = 0; i < result->DwordSize(); ++i) zeros->SetSrcImmed(i, 0);
  zeros->SetDstRegWithSize(0, kind, GetNewTempId(compiler, GroupOf(kind)), Bytes(result->DwordSize()));
  MakeRecord(compiler, zeros)->fixed = true;
  inst->block->InsertBefore(inst, zeros);
  RegData(inst->block)->merges.push_back(zeros);

  // The index one past the last source, so the zeros are appended and the existing sources keep
  // their places.
  const uint32_t src = inst->NumSrcs();
  inst->SetSrcOperand(src, zeros->Dst());
  AllocateLastUse(compiler, inst);
  CopyDestination(compiler, inst, 0);
  // The result starts out in the register of the zeros, so whatever the instruction leaves
  // unwritten reads as zero.
  RegData(inst)->dsts[0].Require(src);
}

}  // namespace sc
