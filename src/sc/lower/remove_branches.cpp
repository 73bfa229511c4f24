// Registers are allocated, and the wave runs through the blocks as they stand in the layout: a block without
// a branch goes on into the next one, wherever its edges lead. A branch may name a block that it has no edge
// to.
#include "sc/core/compiler.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"

namespace sc {

Vector<uint32_t>* CountLabels(SCCFG* cfg) {
  auto* counts =
      cfg->compiler->passArena.New<Vector<uint32_t>>(&cfg->compiler->passArena, cfg->NumBlockIds());
  for (SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (const SCInst::src_desc& src : inst->Srcs())
        if (src.operand && src.operand->Label()) ++(*counts)[src.operand->Label()->id];
  return counts;
}

namespace {

// The branch that is taken when this one isn't; op::none for those that do more than branch.
SCOpcode Inverse(SCOpcode branch) {
  static constexpr SCOpcode kPairs[][2] = {{op::s_cbranch_execz, op::s_cbranch_execnz},
                                           {op::s_cbranch_scc0, op::s_cbranch_scc1},
                                           {op::s_cbranch_vccz, op::s_cbranch_vccnz}};
  for (const auto& [a, b] : kPairs) {
    if (branch == a) return b;
    if (branch == b) return a;
  }
  return op::none;
}

bool IsPlainBranch(const SCInst* inst) {
  return inst && (inst->Is(op::s_branch) || Inverse(inst->Opcode()) != op::none);
}

// The first instruction that the assembler writes.
SCInst* GetFirstCode(const SCBlock* block) {
  SCInst* inst = block->GetFirstAfterPhis();
  while (inst && (inst->Is(op::merge, op::mem_merge) || inst->Has(SCINST_NO_CODE))) inst = inst->Next();
  return inst;
}

SCBlock* TargetOf(const SCInst* branch) { return branch->GetSrcOperand(0)->Label(); }

// The registers through which a long branch goes.
const SCOperand* FarRegister(const SCInst* branch) {
  return branch->Dst() && branch->Dst()->kind == SCREG_S_FIX ? branch->Dst() : nullptr;
}

void TakeFarRegister(SCInst* branch, const SCInst* other) {
  if (const SCOperand* reg = FarRegister(other)) branch->SetDstRegWithSize(0, reg->kind, reg->num, reg->size);
}

class BranchRemover {
 public:
  explicit BranchRemover(SCCFG* cfg) : cfg_(cfg) {}

  void RemoveBranches() {
    for (SCBlock* block : cfg_->blocks)
      if (SCInst* branch = block->GetCFInst(); IsPlainBranch(branch)) {
        FollowJumps(branch);
        if (branch->Is(op::s_cbranch_execz)) RunShortPart(branch);
      }
    labels_ = CountLabels(cfg_);
    for (SCBlock* block : cfg_->blocks)
      while (IsPlainBranch(block->GetCFInst()) && Simplify(block->GetCFInst())) continue;
  }

 private:
  // ---- to where jumps lead in the end ----

  void FollowJumps(SCInst* branch) {
    constexpr int kMostSteps = 16;
    SCBlock* target = TargetOf(branch);
    const SCInst* lastFar = nullptr;
    for (int step = 0; step < kMostSteps; ++step) {
      const SCInst* first = GetFirstCode(target);
      if (!first) {
        if (!target->Next()) break;
        target = target->Next();
        continue;
      }
      if (!first->Is(op::s_branch) || TargetOf(first) == target) break;
      if (FarRegister(first)) lastFar = first;
      target = TargetOf(first);
    }
    if (target == TargetOf(branch)) return;
    branch->SetSrcLabel(0, target);
    if (lastFar) TakeFarRegister(branch, lastFar);
  }

  // ---- parts that are as quickly run as skipped ----

  // What does nothing when no lane is active, and costs little.
  struct ShortPart {
    bool isShort;
    bool isEmpty;
  };
  static ShortPart Measure(const SCBlock* from, const SCBlock* to) {
    constexpr int kMostBlocks = 8, kMostInsts = 4;
    int insts = 0, blocks = 0;
    bool breaks = false;
    for (const SCBlock* block = from->Next(); block != to; block = block->Next()) {
      if (!block || ++blocks > kMostBlocks) return {false, false};
      for (const SCInst* inst = GetFirstCode(block); inst; inst = inst->Next()) {
        if (inst->Is(op::merge, op::mem_merge)) continue;
        // Without lanes a break takes none out, and some are left in the loop.
        if (!breaks && inst->Is(op::break_))
          breaks = true;
        else if (breaks || !inst->IsVector() || ++insts > kMostInsts)
          return {false, false};
      }
    }
    return {true, insts == 0 && !breaks};
  }

  void RunShortPart(SCInst* branch) {
    SCBlock* block = branch->block;
    SCBlock* target = TargetOf(branch);
    if (!block->region->IsIf()) return;
    const ShortPart part = Measure(block, target);
    if (!part.isShort) return;
    SCInst* narrowing = branch->Prev();
    branch->RemoveAndDelete();
    if (part.isEmpty && narrowing && narrowing->IsScalar() && narrowing->NumDsts() == 1 &&
        WritesExec(narrowing))
      RemoveNarrowing(narrowing, target);
  }

  // The lanes that it makes active do nothing.
  void RemoveNarrowing(SCInst* narrowing, SCBlock* target) {
    SCInst* next = target->GetFirstAfterPhis();
    while (next && !ReadsExec(next) && !WritesExec(next)) next = next->Next();
    if (!next) return;
    if (!ReadsExec(next))
      narrowing->RemoveAndDelete();
    else
      StartWithOthers(narrowing, next);
  }

  // saved = EXEC; EXEC = saved & ~mask; EXEC = saved & ~EXEC  ->  saved, EXEC = s_and_saveexec_b64 mask
  void StartWithOthers(SCInst* narrowing, SCInst* inversion) {
    SCInst* save = narrowing->Prev();
    if (!save || !save->Is(op::s_mov_b64) || save->GetSrcOperand(0)->kind != SCREG_EXEC) return;
    if (inversion != inversion->block->GetFirstAfterPhis() || inversion->block->NumPreds() != 1) return;
    if (!SubtractsFrom(narrowing, save) || !SubtractsFrom(inversion, save)) return;
    if (inversion->GetSrcOperand(1)->kind != SCREG_EXEC || IsIn(narrowing->GetSrcOperand(1), save->Dst()))
      return;
    SCInst* both = SCBuilder(cfg_->compiler)
                       .Before(inversion)
                       .run(op::s_and_saveexec_b64, SCSource(narrowing, 1), SCSource(save, 0));
    both->SetDstOperand(0, save->Dst());
    both->SetDstOperand(1, inversion->Dst());
    for (SCInst* inst : {save, narrowing, inversion}) inst->RemoveAndDelete();
  }

  static bool IsIn(const SCOperand* a, const SCOperand* b) { return a->kind == b->kind && a->num == b->num; }
  static bool SubtractsFrom(const SCInst* inst, const SCInst* save) {
    return inst->Is(op::s_andn2_b64) && inst->NumDsts() == 1 && WritesExec(inst) &&
           IsIn(inst->GetSrcOperand(0), save->Dst());
  }

  // ---- branches to the next code ----

  // The first block behind this one with code, or the last one that there is.
  static SCBlock* FindNextCode(const SCBlock* block) {
    SCBlock* next = block->Next();
    while (next && !GetFirstCode(next) && next->Next()) next = next->Next();
    return next;
  }

  bool IsBetween(const SCBlock* target, const SCBlock* from, const SCBlock* to) const {
    for (const SCBlock* block = from; block != to;)
      if ((block = block->Next()) == target) return true;
    return false;
  }

  bool IsNamed(const SCBlock* from, const SCBlock* to) const {
    for (const SCBlock* block = from; block != to;)
      if (labels_->Get((block = block->Next())->id) != 0) return true;
    return false;
  }

  void Remove(SCInst* branch) {
    --(*labels_)[TargetOf(branch)->id];
    branch->RemoveAndDelete();
  }

  // True when the block may now end in another branch, or in one that can be made simpler still.
  bool Simplify(SCInst* branch) {
    SCBlock* block = branch->block;
    SCBlock* next = FindNextCode(block);
    if (!next) return false;
    if (IsBetween(TargetOf(branch), block, next)) {
      Remove(branch);
      return true;
    }
    if (IsNamed(block, next)) return false;
    if (branch->Is(op::s_branch)) return Empty(next);  // nobody comes there
    SCInst* jump = next->GetCFInst();
    if (!jump || !jump->Is(op::s_branch)) return false;
    // Over a jump to where the other path goes on: the opposite branch does the same.
    if (!next->Next() || !IsBetween(TargetOf(branch), next, FindNextCode(next))) return false;
    if (GetFirstCode(next) != jump && !CanRunFirst(next, branch)) return false;
    for (SCInst* inst = next->GetFirstAfterPhis(); inst != jump; inst = next->GetFirstAfterPhis()) {
      next->Remove(inst);
      block->InsertBefore(branch, inst);
    }
    Invert(branch, jump);
    return true;
  }

  // Whether the block may run in front of the branch that skips it when no lane is left. Without lanes, the
  // few values that a loop makes there for its next iteration stay as they are.
  static bool CanRunFirst(const SCBlock* block, const SCInst* branch) {
    constexpr int kMostInsts = 4;
    if (!branch->Is(op::s_cbranch_execz)) return false;
    int count = 0;
    bool writesVcc = false;
    for (const SCInst* inst = GetFirstCode(block); !inst->IsCF(); inst = inst->Next()) {
      if (inst->Is(op::merge, op::mem_merge)) continue;
      if (!inst->IsVector() || !inst->IsAlu() || WritesExec(inst) || ++count > kMostInsts) return false;
      if (inst->Is(op::v_writelane_b32)) return false;  // a spilled scalar
      for (const SCOperand* result : inst->Dsts())
        if (result && !result->IsVector() && result->kind != SCREG_VCC) return false;
      writesVcc |= inst->WritesVCC();
    }
    return !writesVcc || !MayReadVcc(TargetOf(branch));
  }

  // Whether the code that begins there may want what VCC has.
  static bool MayReadVcc(const SCBlock* block) {
    constexpr int kMostBlocks = 8;
    for (int i = 0; block && i < kMostBlocks; ++i, block = block->Next()) {
      for (const SCInst* inst = GetFirstCode(block); inst; inst = inst->Next()) {
        if (inst->ReadsVCC() || HidesRegisters(inst)) return true;
        if (inst->WritesVCC() || inst->Is(op::s_endpgm)) return false;
      }
      if (block->GetCFInst()) return true;
    }
    return true;
  }

  // Other blocks may be reached in ways that no label tells, or have to be there.
  bool Empty(SCBlock* block) {
    SCInst* branch = block->GetCFInst();
    if (!GetFirstCode(block) || block->IsFuncEntry() || block->IsFuncExit() ||
        (branch && !IsPlainBranch(branch)))
      return false;
    if (branch) Remove(branch);
    for (SCInst* inst : block->insts) inst->RemoveAndDelete();
    return true;
  }

  void Invert(SCInst* branch, SCInst* jump) {
    --(*labels_)[TargetOf(branch)->id];
    ++(*labels_)[TargetOf(jump)->id];
    branch->SetOpcode(Inverse(branch->Opcode()));
    branch->SetSrcLabel(0, TargetOf(jump));
    TakeFarRegister(branch, jump);
    Remove(jump);
  }

  SCCFG* cfg_;
  Vector<uint32_t>* labels_ = nullptr;  // how many branches name a block, by id
};

}  // namespace

void RemoveBranches(SCCFG* cfg) { BranchRemover(cfg).RemoveBranches(); }

}  // namespace sc
