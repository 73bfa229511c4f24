// The chip compares the address of a buffer access with the buffer's size, but not its scalar offset.
// Accesses that ask for it get that check here: while s_setvskip is in force, vector instructions do nothing.
#include "sc/emit/assembler.h"
#include "sc/ir/builder.h"

namespace sc {

namespace {

bool SameSource(const SCInst* a, const SCInst* b, uint32_t i) {
  return SCOperandKey::Equal(a->GetSrcOperand(i), b->GetSrcOperand(i)) &&
         a->GetSrcSubLoc(i) == b->GetSrcSubLoc(i);
}

// The last of the accesses in a row that one check serves.
SCInst* EndOfRun(SCInst* first) {
  const auto descriptor = static_cast<uint32_t>(first->ResourceIndex());
  SCInst* last = first;
  for (SCInst* next = last->Next(); next && next->IsVectorMemoryBufferOp(); next = next->Next()) {
    const bool doesTheSame = first->IsLoad() ? next->IsLoad() : next->IsStore();
    if (!doesTheSame || !SameSource(first, next, descriptor) || !SameSource(first, next, descriptor + 1))
      break;
    last = next;
  }
  return last;
}

// Skips what follows when the access's scalar offset compares so with the descriptor's third word.
void SkipIf(SCBuilder& b, const SCInst* access, SCCmpCond cond) {
  const auto descriptor = static_cast<uint32_t>(access->ResourceIndex());
  SCInst* compare =
      b.run(op::s_cmp_u32, SCSource(access, descriptor + 1), SCSource(access, descriptor).Dword(2));
  compare->cond = cond;
  compare->SetDstReg(0, SCREG_SCC, 0);
  b.run(op::s_setvskip, compare, 0);
}

void ClearResult(SCBuilder& b, const SCInst* load) {
  const SCOperand* result = load->Dst();
  for (uint32_t i = 0; result && result->IsVector() && i < result->DwordSize(); ++i)
    b.run(op::v_mov_b32, 0)->SetDstRegWithSize(0, SCREG_V_FIX, result->num + static_cast<int32_t>(i), 4);
}

// Gives the last instruction that it has inserted.
SCInst* CheckRun(SCBuilder& b, SCInst* first) {
  SCInst* last = EndOfRun(first);
  SkipIf(b.Before(first), first, SCCMP_GE);
  b.After(last);
  if (first->IsLoad()) {
    SkipIf(b, first, SCCMP_LT);
    for (const SCInst* load = first; load != last->Next(); load = load->Next()) ClearResult(b, load);
  }
  return b.run(op::s_setvskip, 0, 0);
}

}  // namespace

void InsertRangeChecks(CompilerBase* compiler) {
  SCBuilder b(compiler);
  for (SCBlock* block : compiler->cfg->blocks) {
    for (SCInst* inst = block->insts.First(); inst; inst = inst->Next()) {
      const auto* access = inst->As<SCInstMemBuf>();
      if (access && access->rangeCheck && (inst->IsLoad() || inst->IsStore())) inst = CheckRun(b, inst);
    }
  }
}

}  // namespace sc
