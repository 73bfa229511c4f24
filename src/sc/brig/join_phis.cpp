// Lets values that different lanes bring to a place share a register.
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/ir/inst_classes.h"

namespace sc {

namespace {

// Where paths meet, each lane brings what it still needs, and nothing for the lanes of other paths. So of two
// phis, one may have an input wherever the other has a gap. Together they are one phi:
//
//   a = phi x, -, x2        a = phi x, y, x2
//   b = phi -, y, -    ->   b = a
//
// Best are two that hold the same variable of the program, as its value then stays where it is.
class PhiJoiner {
 public:
  PhiJoiner(SCCFG* cfg, const SCOperand* gap)
      : compiler_(cfg->compiler), gap_(gap), open_(&compiler_->passArena, 64), made_(open_.arena()) {}

  void Join(SCBlock* block) {
    if (!HasGap(block)) return;
    open_.clear();
    for (SCInst *phi = block->insts.First(), *next; phi && phi->IsPhi(); phi = next) {
      next = phi->Next();
      if (phi->Dst()->kind == SCREG_VTEMP && !JoinRelative(phi)) open_.push_back(phi);
    }
    for (uint32_t i = 0; i < open_.size(); ++i) JoinAny(i);
    FillGaps(block);
  }

 private:
  // The phi that reads a value, or a copy of it.
  struct Reader : SCOpndPhaseData {
    SCInst* phi;
  };

  bool HasGap(const SCBlock* block) const {
    for (const SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      for (const SCInst::src_desc& src : phi->Srcs())
        if (src.operand == gap_) return true;
    return false;
  }

  static bool IsPlainCopy(const SCInst* inst) {
    if (!inst->Is(op::v_mov_b32, op::merge) || inst->NumSrcs() != 1) return false;
    const SCInstVectorAlu* move = inst->AsSCInstVectorAlu();
    return !move || !(move->clamp || move->outputModifier != SCOMOD_NONE || move->dstWidth < 4 ||
                      move->negateMask || move->absMask || move->signExtendMask);
  }

  static SCOperand* OriginOf(SCOperand* operand) {
    constexpr int kMostCopies = 4;
    for (int i = 0; i < kMostCopies; ++i) {
      const SCInst* copy = operand->Def();
      if (!copy || !IsPlainCopy(copy)) break;
      SCOperand* source = copy->GetSrcOperand(0);
      if (source->kind != operand->kind || source->size != operand->size ||
          copy->GetSrcSize(0) != operand->size)
        break;
      operand = source;
    }
    return operand;
  }

  bool Fit(const SCInst* a, const SCInst* b) const {
    if (a->Dst()->size != b->Dst()->size) return false;
    for (uint32_t i = 0; i < a->NumSrcs(); ++i) {
      SCOperand* first = a->GetSrcOperand(i);
      SCOperand* second = b->GetSrcOperand(i);
      if (first != gap_ && second != gap_ && OriginOf(first) != OriginOf(second)) return false;
    }
    return true;
  }

  // With one that already reads the same value, or a copy of it.
  bool JoinRelative(SCInst* phi) {
    SCInst* relative = nullptr;
    for (const SCInst::src_desc& src : phi->Srcs()) {
      const Reader* reader = src.operand != gap_ ? OriginOf(src.operand)->Data<Reader>() : nullptr;
      if (!reader || reader->phi->block != phi->block || !Fit(reader->phi, phi)) continue;
      relative = reader->phi;
      break;
    }
    for (const SCInst::src_desc& src : phi->Srcs()) {
      if (src.operand == gap_) continue;
      auto* reader = compiler_->passArena.New<Reader>();
      reader->phi = relative ? relative : phi;
      OriginOf(src.operand)->phaseData = reader;
    }
    if (relative) Unite(relative, phi);
    return relative;
  }

  void JoinAny(uint32_t place) {
    constexpr uint32_t kMostTries = 64;
    for (uint32_t i = place > kMostTries ? place - kMostTries : 0; i < place; ++i) {
      if (!open_[i] || !Fit(open_[i], open_[place])) continue;
      Unite(open_[i], open_[place]);
      open_[place] = nullptr;
      return;
    }
  }

  void Unite(SCInst* phi, SCInst* other) {
    for (uint32_t i = 0; i < phi->NumSrcs(); ++i)
      if (phi->GetSrcOperand(i) == gap_) phi->SetSrcOperand(i, other->GetSrcOperand(i));
    SCOperand* result = other->Dst();
    SCBlock* block = other->block;
    other->RemoveAndDelete();
    SCBuilder(compiler_).AfterPhis(block).into(result, op::merge, phi);
  }

  // An undefined value for each edge, at its end: it takes no register before.
  void FillGaps(SCBlock* block) {
    for (uint32_t i = 0; i < block->NumPreds(); ++i) {
      made_.clear();
      for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
        if (phi->GetSrcOperand(i) == gap_)
          phi->SetSrcOperand(i, GetUndefined(block->preds[i], phi->Dst()->size));
    }
  }

  SCOperand* GetUndefined(SCBlock* block, uint16_t size) {
    for (SCOperand* operand : made_)
      if (operand->size == size) return operand;
    SCInst* undefined = MakeSCInst(compiler_, op::undefined);
    undefined->SetDstRegWithSize(0, SCREG_VTEMP, compiler_->NewTemp(SCREG_VTEMP), size);
    block->InsertBeforeCF(undefined);
    made_.push_back(undefined->Dst());
    return undefined->Dst();
  }

  CompilerBase* compiler_;
  const SCOperand* gap_;
  Vector<SCInst*> open_;     // phis of the block that may take others in
  Vector<SCOperand*> made_;  // undefined values of the edge in question
};

}  // namespace

void JoinPhis(SCCFG* cfg, const SCOperand* gap) {
  PhiJoiner joiner(cfg, gap);
  for (SCBlock* block : cfg->blocks) joiner.Join(block);
}

}  // namespace sc
