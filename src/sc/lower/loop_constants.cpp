// Instructions that can't read a constant or a scalar get it in a register of their own kind. Takes the moves
// that bring it there out of loops, where registers are left for them.
#include "sc/analysis/register_room.h"
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/ir/structure.h"
#include "sc/lower/legalizer.h"

namespace sc {
namespace {

class LoopConstants {
 public:
  explicit LoopConstants(SCCFG* cfg) : cfg_(cfg), room_(cfg) {}

  // Inner loops come first, and hand on what they moved.
  void Run() {
    Vector<CFRegion*> loops(&cfg_->compiler->passArena);
    for (const SCBlock* block : cfg_->blocks)
      if (block->IsLoopHeader()) loops.push_back(block->region);
    while (!loops.empty()) Empty(loops.pop_back());
    for (SCInst* move : shared_) move->Set(SCINST_LEGALIZER_MOVE, false);
  }

 private:
  // True if the instruction moves what the loop doesn't change.
  static bool IsMoveFromOutside(const SCInst* inst, const CFRegion* loop) {
    if (!inst->Is(op::v_mov_b32, op::s_mov_b32) || !inst->Has(SCINST_LEGALIZER_MOVE)) return false;
    if (inst->SrcIsImmed(0)) return true;
    const SCInst* def = inst->GetSrcDef(0);
    return inst->GetSrcOperand(0)->kind == SCREG_STEMP && def && def->block &&
           !def->block->region->EnclosedIn(loop);
  }

  void Empty(const CFRegion* loop) {
    SCBlock* before = GetPreheader(loop);
    Vector<SCInst*> moved(&cfg_->compiler->passArena);
    for (const SCBlock* block = loop->header; block != loop->exit; block = block->Next())
      for (SCInst* inst : block->insts) {
        for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
          if (SCInst* other = FindEqual(moved, inst->GetSrcDef(i), loop)) {
            inst->ReplaceSrcOperand(i, other, 0);
            shared_.push_back(other);
          }
        if (inst->Is(op::merge)) KeepConstants(inst, loop, before);
        if (!IsMoveFromOutside(inst, loop)) continue;
        if (FindEqual(moved, inst, loop)) continue;
        if (!(inst->Is(op::v_mov_b32) ? room_.TakeVector(loop) : room_.TakeScalar(loop))) continue;
        inst->block->Remove(inst);
        before->InsertBeforeCF(inst);
        moved.push_back(inst);
      }
  }

  // What stands beside another half can stay there from one iteration to the next. Many registers in a row
  // are hard to find a place for.
  void KeepConstants(SCInst* merge, const CFRegion* loop, SCBlock* before) {
    const bool isVector = merge->Dst()->kind == SCREG_VTEMP;
    if ((!isVector && merge->Dst()->kind != SCREG_STEMP) || merge->Dst()->size != 8) return;
    SCBuilder b(cfg_->compiler);
    b.BeforeCF(before);
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i) {
      if (!merge->SrcIsImmed(i) || merge->GetSrcSize(i) != 4) continue;
      if (!(isVector ? room_.TakeVector(loop) : room_.TakeScalar(loop))) return;
      const auto value =
          static_cast<uint32_t>(BytesOfImmed(merge->GetSrcOperand(i)->Immed(), merge->GetSrcSubLoc(i), 4));
      SCInst* move = isVector ? b.vop(op::v_mov_b32, value) : b.sop(op::s_mov_b32, value);
      move->Set(SCINST_LEGALIZER_MOVE);
      merge->SetSrcOperand(i, move->Dst());
    }
  }

  // Another move of the same value that stands before the loop.
  static SCInst* FindEqual(const Vector<SCInst*>& moved, const SCInst* move, const CFRegion* loop) {
    if (!move || !move->block || !IsMoveFromOutside(move, loop)) return nullptr;
    for (SCInst* other : moved)
      if (other != move && other->Is(move->Opcode()) && other->Dst()->kind == move->Dst()->kind &&
          CompareSCOperand(other->GetSrcOperand(0), move->GetSrcOperand(0)) == 0 &&
          other->GetSrcSubLoc(0) == move->GetSrcSubLoc(0))
        return other;
    return nullptr;
  }

  SCCFG* const cfg_;
  RegisterRoom room_;
  Vector<SCInst*> shared_{&cfg_->compiler->passArena};  // moves with several readers
};

}  // namespace

void MoveConstantsOutOfLoops(SCCFG* cfg) {
  if (cfg->structured) LoopConstants(cfg).Run();
}

}  // namespace sc
