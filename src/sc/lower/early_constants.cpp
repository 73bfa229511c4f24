// In c ? a[i] : 0 the lanes that don't load get their constant afterwards, in the register that is loaded. So
// the wave waits for its memory, and changes the active lanes once more. When all lanes get the constant
// first, the others overwrite it.
#include "sc/core/compiler.h"
#include "sc/ir/shader_info.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

constexpr int32_t kNone = -1;

bool IsSame(const SCOperand* a, const SCOperand* b) {
  return a && b && a->kind == b->kind && a->num == b->num;
}
bool IsExec(const SCOperand* operand) { return operand && operand->kind == SCREG_EXEC; }
bool OnlyWritesExec(const SCInst* inst) { return inst->NumDsts() == 1 && IsExec(inst->Dst()); }

bool Touches(const SCOperand* operand, int32_t vectorRegister) {
  return operand && operand->kind == SCREG_V_FIX && operand->num <= vectorRegister &&
         vectorRegister < operand->num + static_cast<int32_t>(operand->DwordSize());
}

// The vector register that gets a constant; kNone for any other instruction.
int32_t ConstantsRegister(const SCInst* inst) {
  const bool isPlain = inst->Is(op::v_mov_b32) && inst->SrcIsImmed(0) && !ReadsItsResult(inst) &&
                       !inst->Has(SCINST_WHOLE_QUAD) && inst->Dst()->kind == SCREG_V_FIX;
  return isPlain ? inst->Dst()->num : kNone;
}

class EarlyConstants {
 public:
  explicit EarlyConstants(SCCFG* cfg)
      : cfg_(cfg), labels_(*CountLabels(cfg)), moves_(&cfg->compiler->passArena) {}

  void Run() {
    Vector<SCInst*> inversions(&cfg_->compiler->passArena);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        if (inst->Is(op::s_andn2_b64) && OnlyWritesExec(inst) && IsExec(inst->GetSrcOperand(1)))
          inversions.push_back(inst);
    for (SCInst* inversion : inversions) TryMoveElse(inversion);
  }

 private:
  // The instruction that every wave runs before or behind this one; null where others come by.
  SCInst* Before(const SCInst* inst) const {
    SCInst* before = inst->Prev();
    for (const SCBlock* block = inst->block; !before; before = block->insts.Last()) {
      if (labels_[block->id] != 0 || block->IsFuncEntry() || !block->Prev()) return nullptr;
      block = block->Prev();
    }
    return before;
  }
  SCInst* Behind(const SCInst* inst) const {
    SCInst* next = inst->Next();
    for (const SCBlock* block = inst->block; !next; next = block->insts.First()) {
      block = block->Next();
      if (!block || labels_[block->id] != 0 || block->IsFuncEntry()) return nullptr;
    }
    return next;
  }

  // `inversion` ends the lanes that took the if, and starts the others.
  void TryMoveElse(SCInst* inversion) {
    const SCOperand* all = inversion->GetSrcOperand(0);
    moves_.clear();
    SCInst* next = Behind(inversion);
    for (; next && (!MakesCode(next) || ConstantsRegister(next) != kNone); next = Behind(next))
      if (MakesCode(next)) moves_.push_back(next);
    if (!next || moves_.empty() || !OnlyWritesExec(next) || ReadsExec(next)) return;
    SCInst* const start = FindStart(inversion, all);
    if (!start) return;
    for (SCInst* move : moves_)
      if (!IsOverwritten(ConstantsRegister(move), start, inversion)) return;
    for (SCInst* move : moves_) {
      move->block->Remove(move);
      start->block->InsertBefore(start, move);
    }
    inversion->RemoveAndDelete();
  }

  // What leaves only the lanes of the if active, of all that are in the mask; null if that isn't sure.
  SCInst* FindStart(const SCInst* inversion, const SCOperand* all) const {
    SCInst* inst = FindExecWrite(inversion, all);
    if (!inst) return nullptr;
    if (inst->Is(op::s_and_saveexec_b64)) return IsSame(inst->Dst(), all) ? inst : nullptr;
    if (!inst->Is(op::s_and_b64, op::s_andn2_b64) || !OnlyWritesExec(inst) ||
        !IsSame(inst->GetSrcOperand(0), all))
      return nullptr;
    const SCInst* restore = FindExecWrite(inst, all);
    const bool restores = restore && restore->Is(op::s_mov_b64) && OnlyWritesExec(restore) &&
                          IsSame(restore->GetSrcOperand(0), all);
    return restores ? inst : nullptr;
  }

  // The last one before an instruction, if the mask stays as it is in between.
  SCInst* FindExecWrite(const SCInst* from, const SCOperand* mask) const {
    constexpr int kMostSteps = 32;
    SCInst* inst = Before(from);
    for (int step = 0; inst && step < kMostSteps; ++step, inst = Before(inst)) {
      if (!MakesCode(inst)) continue;
      if (WritesExec(inst)) return inst;
      if (inst->IsCF() || HidesRegisters(inst)) return nullptr;
      for (const SCOperand* dst : inst->Dsts())
        if (dst && dst->kind == mask->kind && dst->num < mask->num + 2 &&
            mask->num < dst->num + static_cast<int32_t>(dst->DwordSize()))
          return nullptr;
    }
    return nullptr;
  }

  // Whether the lanes of the if write the register before they read it.
  bool IsOverwritten(int32_t reg, const SCInst* start, const SCInst* end) const {
    for (const SCInst* inst = Behind(start); inst != end; inst = Behind(inst)) {
      if (!MakesCode(inst)) continue;
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
        if (Touches(inst->GetSrcOperand(i), reg)) return false;
      for (const SCOperand* dst : inst->Dsts())
        if (Touches(dst, reg)) return !ReadsItsResult(inst);
    }
    return false;
  }

  SCCFG* cfg_;
  const Vector<uint32_t>& labels_;
  Vector<SCInst*> moves_;
};

}  // namespace

void GiveConstantsFirst(SCCFG* cfg) {
  const SCShaderInfo* info = cfg->compiler->shaderInfo;
  if (!info || info->IsComputeShader()) EarlyConstants(cfg).Run();
}

}  // namespace sc
