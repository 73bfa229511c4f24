// Copies that edges need before values get registers.
//
// Copies for a phi stand at the end of the block from which the lanes come. When that block has other
// successors, they would be made on those edges, too, so the edge to the phi gets a block of its own. So does
// the edge on from a call: before it the copies would overwrite its arguments, and its results are taken in
// the block behind it.
#include "sc/regalloc/allocation.h"

namespace sc {

namespace {

bool NeedsCopies(const SCBlock* block) {
  for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    if (GroupOf(phi->Dst()->kind) != SCREGS_NONE || phi->Dst()->kind == SCREG_BOOL) return true;
  return false;
}

// Which source of the block's branch names the target, or -1.
int FindLabel(const SCInst* branch, const SCBlock* target) {
  for (uint32_t i = 0; branch && i < branch->NumSrcs(); ++i)
    if (branch->GetSrcOperand(i)->Label() == target) return static_cast<int>(i);
  return -1;
}

// Blocks run on into the next one only in code for a wave.
bool IsWaveCode(const SCCFG* cfg) {
  const SCBlock* exit = cfg->GetMainExit();
  return exit && exit->GetCFInst() && exit->GetCFInst()->IsEndPgm();
}

// Lets a block that ran on into the next one jump there, so that something may be put between.
void JumpToNext(SCBlock* block) {
  SCBlock* next = block->Next();
  if (block->GetCFInst() || !HasEdge(block, next) || !IsWaveCode(block->cfg)) return;
  SCInst* jump = MakeSCInst(block->cfg->compiler, op::s_branch);
  jump->SetSrcLabel(0, next);
  block->Append(jump);
  block->cfg->AddToRootSet(jump);
}

}  // namespace

void SplitEdgesToPhis(SCCFG* cfg) {
  for (SCBlock* block : cfg->blocks) {
    if (!block->calledFunc) continue;
    SCBlock* next = block->GetSuccessor(0);
    if (next->NumPreds() > 1 || NeedsCopies(next)) CreateBlockOnEdge(block, next, true);
  }
  // First where a block runs on into the next one, then where it jumps.
  for (bool jumps : {false, true})
    for (SCBlock* block : cfg->blocks) {
      if (!NeedsCopies(block)) continue;
      for (uint32_t i = 0; i < block->NumPreds(); ++i) {
        SCBlock* pred = block->preds[i];
        if (pred->NumSuccs() < 2) continue;
        SCInst* branch = pred->GetCFInst();
        const int label = FindLabel(branch, block);
        const bool runsOn = pred->Next() == block && label < 0;
        if (runsOn == jumps) continue;
        if (jumps && block->Prev()) JumpToNext(block->Prev());
        SCBlock* between = CreateBlockOnEdge(pred, block, runsOn);
        if (label >= 0) branch->SetSrcLabel(static_cast<uint32_t>(label), between);
      }
    }
}

namespace {

// Where only the lanes run that came to the block.
SCBlock* GetBlockBehind(SCBlock* wholeQuad) {
  SCBlock* next = wholeQuad->GetSuccessor(0);
  const bool suits = wholeQuad->NumSuccs() == 1 && next->NumPreds() == 1 && !next->IsPostLoopFooter();
  if (suits && !next->wholeQuad) return next;
  SCInst* branch = wholeQuad->GetCFInst();
  if (!branch) return CreateBlockOnEdge(wholeQuad, next, true);
  next = wholeQuad->cfg->SplitBlockBefore(wholeQuad, branch);
  next->wholeQuad = false;
  return next;
}

SCOperand* CopyBehind(SCBlock* wholeQuad, SCOperand* value) {
  CompilerBase* compiler = wholeQuad->cfg->compiler;
  SCInst* copy = MakeSCInst(compiler, GetMovOpc(SCREG_VTEMP, value->DwordSize()));
  copy->SetSrcOperandSublocSize(0, value, 0, value->size);
  copy->SetDstRegWithSize(0, SCREG_VTEMP, GetNewTempId(compiler, SCREGS_VECTOR), value->size);
  GetBlockBehind(wholeQuad)->InsertAfterPhis(copy);
  return copy->Dst();
}

}  // namespace

void CopyOutOfWholeQuads(SCCFG* cfg) {
  bool any = false;
  for (const SCBlock* block : cfg->blocks) any |= block->wholeQuad;
  if (!any) return;
  Arena arena(cfg->compiler);
  InternalAssociatedList<const SCOperand*, SCOperand*> copies(&arena);
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
        SCOperand* value = inst->GetSrcOperand(i);
        const SCInst* def = value->kind == SCREG_VTEMP ? value->Def() : nullptr;
        const SCBlock* reader = inst->IsPhi() ? block->PhiPreds()[i] : block;
        if (!def || !def->block->wholeQuad || ScalarHoldsIn(def->block, reader)) continue;
        if (!copies.Contains(value)) copies.Insert(value, CopyBehind(def->block, value));
        inst->ReplaceSrcOperand(i, copies.Lookup(value));
      }
}

}  // namespace sc
