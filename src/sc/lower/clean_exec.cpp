// Removes changes of EXEC that nothing depends on, and writes the others in fewer instructions.

#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"
#include "sc/lower/wavecf.h"

namespace sc {

SCInst* PrevOnOnlyPath(const SCInst* inst) {
  const SCBlock* block = inst->block;
  SCInst* before = inst->Prev();
  while (!before) {
    if (block->NumPreds() != 1 || !block->seqPreds.empty()) return nullptr;
    block = block->GetPredecessor(0);
    if (block->NumSuccs() != 1 || !block->seqSuccs.empty()) return nullptr;
    before = block->insts.Last();
  }
  return before;
}

namespace {

bool IsExec(const SCOperand* operand) { return operand && operand->kind == SCREG_EXEC; }

// A mask in scalar registers.
bool IsMask(const SCInst* inst, uint32_t src) {
  return inst->GetSrcOperand(src) && inst->GetSrcOperand(src)->IsScalar() && inst->GetSrcSize(src) == 8;
}

bool IsSame(const SCOperand* a, const SCOperand* b) {
  return a == b || (a->kind == b->kind && a->num == b->num && a->size == b->size);
}

bool OnlyWritesExec(const SCInst* inst) { return inst->NumDsts() == 1 && IsExec(inst->Dst()); }

// The last instruction but for the branch.
SCInst* GetLastBeforeCF(const SCBlock* block) {
  SCInst* branch = block->GetCFInst();
  return branch ? branch->Prev() : block->insts.Last();
}

class CleanCFExec {
 public:
  CleanCFExec(SCCFG* cfg, bool afterAllocation)
      : cfg_(cfg), afterAllocation_(afterAllocation), execDeadAtEntry_(&cfg->compiler->passArena) {}

  // What follows a block says whether EXEC is still needed behind it.
  void RemoveUnneededControlFlowExec() {
    for (SCBlock* block : cfg_->blocks.Reversed()) Clean(block);
    if (!afterAllocation_) DropUnreadSaves();
  }

 private:
  void Clean(SCBlock* block) {
    RemoveNeedlessBranch(block);
    const bool isDeadAtEnd = IsDeadBehind(block) && !BlockMayRequireLaterPhiMoves(block);
    while (isDeadAtEnd && block->HasInstructions() && OnlyWritesExec(block->insts.Last()))
      block->insts.Last()->RemoveAndDelete();
    const bool isDead = IsDeadAtStart(block, isDeadAtEnd);
    FoldRestore(block);
    FuseSaveAndNarrowing(block);
    RemoveOverwritten(block);
    execDeadAtEntry_[block->id] = isDead && !BlockMayRequireLaterPhiMoves(block);
  }

  // Copies for phis will stand at the ends of the blocks before this one. They need the lanes that go here.
  bool BlockMayRequireLaterPhiMoves(const SCBlock* block) const {
    if (block->IsFuncExit() && !block->IsMainExit()) return true;
    return !afterAllocation_ && KeepsLanesForPhis(block);
  }

  // ---- branches ----

  // Removes a branch that leads to where the wave comes anyway.
  void RemoveNeedlessBranch(SCBlock* block) {
    SCInst* branch = block->GetCFInst();
    if (branch && branch->IsCBranch() &&
        FollowSuccessorChainToTarget(block, branch->GetSrcOperand(0)->Label()))
      branch->RemoveAndDelete();
  }

  bool FollowSuccessorChainToTarget(const SCBlock* from, const SCBlock* target) const {
    constexpr int kMostBlocks = 16;
    const SCBlock* block = from->Next();
    for (int i = 0; block && block != target; ++i, block = block->Next())
      if (i == kMostBlocks || block->GetFirstAfterPhis() || BlockMayRequireLaterPhiMoves(block)) return false;
    return block && !BlockMayRequireLaterPhiMoves(block);
  }

  // ---- EXEC that nobody needs ----

  bool IsDeadBehind(const SCBlock* block) const {
    for (const Vector<SCBlock*>* succs : {&block->succs, &block->seqSuccs})
      for (const SCBlock* succ : *succs)
        if (!IsDeadIn(succ)) return false;
    // Where lanes wait elsewhere the wave may go there at once.
    const SCInst* branch = block->GetCFInst();
    const SCOperand* label = branch && branch->IsBranch() ? branch->GetSrcOperand(0) : nullptr;
    return !label || !label->Label() || IsDeadIn(label->Label());
  }
  bool IsDeadIn(const SCBlock* block) const {
    return block->id < execDeadAtEntry_.size() && execDeadAtEntry_.begin()[block->id];
  }

  static bool IsDeadAtStart(const SCBlock* block, bool isDeadAtEnd) {
    for (const SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
      if (ReadsExec(inst)) return false;
      if (WritesExec(inst)) return true;
    }
    return isDeadAtEnd;
  }

  // Removes the write of EXEC that the last one in the block hides.
  static void RemoveOverwritten(SCBlock* block) {
    const SCInst* last = GetLastBeforeCF(block);
    if (!last || !last->IsScalar() || !WritesExec(last) || ReadsExec(last)) return;
    for (SCInst* inst = last->Prev(); inst && inst->IsScalar() && !ReadsExec(inst); inst = inst->Prev()) {
      if (!WritesExec(inst)) continue;
      if (OnlyWritesExec(inst)) inst->RemoveAndDelete();
      return;
    }
  }

  // ---- shorter ways to write it ----

  // EXEC = saved; EXEC = EXEC & mask  ->  EXEC = saved & mask
  static void FoldRestore(SCBlock* block) {
    SCInst* narrowing = GetLastBeforeCF(block);
    SCInst* restore = narrowing ? narrowing->Prev() : nullptr;
    if (!restore || !narrowing->Is(op::s_and_b64, op::s_andn2_b64, op::s_or_b64, op::s_orn2_b64)) return;
    if (!OnlyWritesExec(narrowing) || !IsExec(narrowing->GetSrcOperand(0)) || !IsMask(narrowing, 1)) return;
    if (!restore->Is(op::s_mov_b64) || !OnlyWritesExec(restore) || !IsMask(restore, 0)) return;
    narrowing->CopySrcOperand(0, 0, restore);
    restore->RemoveAndDelete();
  }

  // saved = EXEC; EXEC = saved & mask  ->  saved, EXEC = s_and_saveexec_b64 mask
  void FuseSaveAndNarrowing(SCBlock* block) {
    SCInst* branch = block->GetCFInst();
    if (!branch || !branch->Is(op::s_cbranch_execz)) return;
    SCInst* narrowing = branch->Prev();
    SCInst* save = narrowing ? narrowing->Prev() : nullptr;
    if (!save || !narrowing->Is(op::s_and_b64, op::s_andn2_b64, op::s_or_b64)) return;
    if (!OnlyWritesExec(narrowing) || !IsMask(narrowing, 1)) return;
    if (!save->Is(op::s_mov_b64) || !IsExec(save->GetSrcOperand(0)) || !save->Dst()->IsScalar()) return;
    if (!narrowing->GetSrcOperand(0) || !IsSame(save->Dst(), narrowing->GetSrcOperand(0))) return;

    const SCInst* mask = narrowing;
    uint32_t src = 1;
    if (narrowing->Is(op::s_andn2_b64)) {
      mask = FindComplement(save, narrowing->GetSrcOperand(1));
      src = 0;
    }
    // The result takes the place of the mask's registers before they are read.
    if (!mask || IsSame(mask->GetSrcOperand(src), save->Dst())) return;
    SCInst* fused = SCBuilder(cfg_->compiler)
                        .Before(branch)
                        .run(narrowing->Is(op::s_or_b64) ? op::s_or_saveexec_b64 : op::s_and_saveexec_b64,
                             SCSource(mask, src), SCSource(save, 0));
    fused->SetDstOperand(0, save->Dst());
    fused->SetDstOperand(1, narrowing->Dst());
    save->RemoveAndDelete();
    narrowing->RemoveAndDelete();
  }

  // saved = EXEC; EXEC = saved & ~mask  ->  EXEC = EXEC & ~mask, when nobody else needs those lanes again.
  // The same for what FuseSaveAndNarrowing made.
  void DropUnreadSaves() {
    Vector<uint32_t> reads(&cfg_->compiler->passArena);  // by the instruction that wrote the value
    ForEachRead(cfg_, [&](const SCInst* reader, uint32_t src, const SCInst* def) {
      if (!IsExec(reader->GetSrcOperand(src))) ++reads[def->id];
    });
    SCBuilder b(cfg_->compiler);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        if (inst->Is(op::s_and_saveexec_b64) && reads.Get(inst->id) == 0) {
          SetActiveLanes(b.Before(inst).run(op::s_and_b64, SCSource(inst, 1), SCSource(inst, 0)));
          inst->RemoveAndDelete();
          continue;
        }
        SCInst* save = inst->Prev();
        if (!save || !save->Is(op::s_mov_b64) || !IsExec(save->GetSrcOperand(0)) ||
            inst->GetSrcDef(0) != save || !inst->Is(op::s_and_b64, op::s_andn2_b64) ||
            !OnlyWritesExec(inst) || reads.Get(save->id) != 1)
          continue;
        inst->CopySrcOperand(0, 0, save);
        save->RemoveAndDelete();
      }
  }

  // The instruction right before this one, when it makes the mask by inverting another one.
  static const SCInst* FindComplement(const SCInst* inst, const SCOperand* mask) {
    const SCInst* before = PrevOnOnlyPath(inst);
    const bool inverts =
        before && before->Is(op::s_xor_b64) && before->SrcIsImmed(1) && ~before->GetSrcImmed(1) == 0;
    return inverts && IsMask(before, 0) && IsSame(before->Dst(), mask) &&
                   !IsSame(before->Dst(), before->GetSrcOperand(0))
               ? before
               : nullptr;
  }

  SCCFG* cfg_;
  const bool afterAllocation_;
  Vector<bool> execDeadAtEntry_;  // by block id: nobody needs EXEC as it is there
};

}  // namespace

void RemoveUnneededControlFlowExec(SCCFG* cfg, bool afterAllocation) {
  CleanCFExec(cfg, afterAllocation).RemoveUnneededControlFlowExec();
}

}  // namespace sc
