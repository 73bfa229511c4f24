// There is one M0. Each instruction that reads a value from it gets that value loaded again when another one
// may have been there in between.
#include "sc/regalloc/allocation.h"

namespace sc {

namespace {

int FindM0(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (inst->GetSrcOperand(i)->kind == SCREG_M_FIX) return static_cast<int>(i);
  return -1;
}

// Puts the instruction's value into M0 itself. False when it has none.
bool WritesM0(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    const SCOperand* dst = inst->GetDstOperand(i);
    if (!dst || (dst->kind != SCREG_MTEMP && dst->kind != SCREG_M_FIX)) continue;
    if (dst->kind == SCREG_MTEMP) inst->SetDstRegWithSize(i, SCREG_M_FIX, 0, dst->size);
    return true;
  }
  return false;
}

}  // namespace

uint32_t CountM0Values(const SCCFG* cfg) {
  uint32_t count = 0;
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (const SCOperand* dst : inst->Dsts())
        count += dst && (dst->kind == SCREG_MTEMP || dst->kind == SCREG_M_FIX);
  return count;
}

// Makes M0 hold what source `src` reads. With M0 among arguments, the reader's last source is what it was
// loaded from.
SCInst* RegisterAllocator::ReloadM0(SCInst* reader, uint32_t src) {
  const SCInst* def = reader->GetSrcDef(src);
  const SCOperand* m0 = reader->GetSrcOperand(src);
  SCInst* load = def->Duplicate(&compiler->instArena, compiler);
  load->SetDstRegWithSize(GetDstIdOfSrcDef(reader, src), SCREG_M_FIX, 0, m0->size);
  if (m0Arguments)
    load->CopySrcOperand(0, reader->NumSrcs() - 1, reader);
  else
    for (uint32_t i = 0; i < def->NumSrcs(); ++i) load->CopySrcOperand(i, i, def);
  reader->block->InsertBefore(reader, load);
  MakeRecord(compiler, load);
  return load;
}

void RegisterAllocator::RematerializeM0() {
  const bool single = CountM0Values(cfg) == 1;
  for (SCBlock* block : cfg->blocks) {
    const SCInst* held = nullptr;  // whose value M0 has
    SCInst* reload = nullptr;      // the instruction that loaded it again
    for (SCInst* inst : block->insts) {
      if (const int found = FindM0(inst); found >= 0) {
        const auto src = static_cast<uint32_t>(found);
        const uint32_t dst = GetDstIdOfSrcDef(inst, src);
        const SCInst* def = inst->GetSrcDef(src);
        if (def != held && !single) {
          reload = ReloadM0(inst, src);
          held = def;
        }
        if (reload) inst->ReplaceSrcOperand(src, reload, dst);
        if (m0Arguments) inst->RemoveSrcOperand(inst->NumSrcs() - 1);
      }
      if (WritesM0(inst)) {
        held = inst;
        reload = nullptr;
      }
    }
  }
}

}  // namespace sc
