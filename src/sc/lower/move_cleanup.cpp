// The legalizer gives each source a move of its own. Where equal ones stand close together, one serves all.

#include "sc/ir/access_limits.h"
#include "sc/ir/inst_classes.h"
#include "sc/lower/latepasses.h"

namespace sc {
namespace {

// ---- moves that may serve other readers, too ----

bool IsPlain(const SCInst* move) {
  const SCInstVectorAlu* alu = move->AsSCInstVectorAlu();
  return !alu || (alu->dstWidth == 4 && !alu->absMask && !alu->negateMask && !alu->signExtendMask &&
                  !alu->clamp && alu->outputModifier == SCOMOD_NONE);
}

bool CompareOperands(const SCInst* a, const SCInst* b) {
  const SCOperand* x = a->GetSrcOperand(0);
  const SCOperand* y = b->GetSrcOperand(0);
  if (a->GetSrcDwordSize(0) != b->GetSrcDwordSize(0)) return false;
  if (x->IsImmed()) return y->IsImmed(x->Immed());
  return x == y && a->GetSrcSubLoc(0) == b->GetSrcSubLoc(0);
}

// An earlier move with the same result as the one that this hangs on.
struct InstMoveCleanupPhaseData : SCInstPhaseData {
  explicit InstMoveCleanupPhaseData(SCInst* earlier) : earlier(earlier) {}
  SCInst* earlier;
};

// The last different moves into one kind of register, the newest first.
class Window {
 public:
  explicit Window(uint32_t capacity) : capacity_(capacity) {}

  // True when an earlier move takes the place of this one.
  bool Take(SCInst* move) {
    if (FindReplaceableMove(move)) return true;
    if (count_ < capacity_) ++count_;
    for (uint32_t i = count_ - 1; i > 0; --i) moves_[i] = moves_[i - 1];
    moves_[0] = move;
    return false;
  }

  void Remove(const SCInst* move) {
    for (uint32_t i = 0; i < count_; ++i)
      if (moves_[i] == move) moves_[i] = moves_[--count_];
  }

  SCInst* const* begin() const { return moves_; }
  SCInst* const* end() const { return moves_ + count_; }

 private:
  bool FindReplaceableMove(SCInst* move) {
    if (!move->Has(SCINST_LEGALIZER_MOVE)) return false;
    for (uint32_t i = 0; i < count_; ++i) {
      SCInst* earlier = moves_[i];
      if (!CompareOperands(earlier, move)) continue;
      move->phaseData = move->arena()->owner()->passArena.New<InstMoveCleanupPhaseData>(earlier);
      earlier->Set(SCINST_LEGALIZER_MOVE, false);  // it has several readers now
      std::swap(moves_[0], moves_[i]);
      return true;
    }
    return false;
  }

  static constexpr uint32_t kLargest = 4;
  SCInst* moves_[kLargest] = {};
  uint32_t count_ = 0;
  const uint32_t capacity_;
};

// ---- one block ----

class LegalizerMoveCleanup {
 public:
  explicit LegalizerMoveCleanup(SCBlock* block) : block_(block) {}

  int Run() {
    for (SCInst* inst : block_->insts) {
      for (uint32_t i = 0; i < inst->NumSrcs(); ++i) RedirectSource(inst, i);
      Window* window = WindowFor(inst);
      if (window && window->Take(inst)) replaced_.push_back(inst);
    }
    for (SCInst* move : replaced_) move->phaseData = nullptr;
    return redirected_;
  }

 private:
  Window* WindowFor(const SCInst* inst) {
    if (!inst->Is(op::v_mov_b32, op::v_mov_b64, op::s_mov_b32) || !IsPlain(inst)) return nullptr;
    const SCRegType from = inst->GetSrcOperand(0)->kind, to = inst->Dst()->kind;
    const bool isConstant = from == SCOPND_IMMED;
    if (inst->Is(op::s_mov_b32))
      return !isConstant ? nullptr : to == SCREG_STEMP ? &scalars_ : to == SCREG_MTEMP ? &m0_ : nullptr;
    const bool fits = isConstant || (from == SCREG_STEMP && inst->Is(op::v_mov_b32));
    return fits && to == SCREG_VTEMP ? &vectors_ : nullptr;
  }

  void RedirectSource(SCInst* inst, uint32_t i) {
    SCInst* move = inst->GetSrcDef(i);
    if (!move) return;
    if (const auto* data = move->Data<InstMoveCleanupPhaseData>()) {
      inst->ReplaceSrcOperand(i, data->earlier, 0);
      if (!move->Has(SCINST_REMOVED)) block_->Remove(move);
      ++redirected_;
    } else if (auto* access = inst->As<SCInstMemBuf>(); access && i == 0) {
      FoldOffset(access, move);
    }
  }

  // A constant address may lie a little behind one that is in a register already.
  void FoldOffset(SCInstMemBuf* access, SCInst* move) {
    constexpr int64_t kLargestOffset = kBufferOffsets - 1;
    if (!access->offen || access->idxen || access->addr64 || !IsConstantMove(move)) return;
    const int64_t address = int64_t{access->offset} + static_cast<uint32_t>(move->GetSrcImmed(0));
    for (SCInst* near : vectors_) {
      if (near == move || !IsConstantMove(near)) continue;
      const int64_t offset = address - static_cast<uint32_t>(near->GetSrcImmed(0));
      if (offset < 0 || offset > kLargestOffset) continue;
      access->ReplaceSrcOperand(0, near, 0);
      access->offset = static_cast<uint32_t>(offset);
      near->Set(SCINST_LEGALIZER_MOVE, false);
      ++redirected_;
      if (!move->Has(SCINST_LEGALIZER_MOVE)) return;
      vectors_.Remove(move);
      return move->block->Remove(move);
    }
  }

  static bool IsConstantMove(const SCInst* inst) {
    return inst->Is(op::v_mov_b32) && inst->SrcIsImmed(0) && IsPlain(inst);
  }

  SCBlock* const block_;
  Window vectors_{4};  // what four stores of a vector read
  Window scalars_{2};
  Window m0_{2};
  Vector<SCInst*> replaced_{&block_->cfg->compiler->passArena};
  int redirected_ = 0;
};

}  // namespace

int TransformForMoveCleanup(SCCFG* cfg) {
  int redirected = 0;
  for (SCBlock* block : cfg->blocks) redirected += LegalizerMoveCleanup(block).Run();
  return redirected;
}

}  // namespace sc
