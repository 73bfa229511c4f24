// Lane masks that lanes carry out of a loop, or past a fork: each lane keeps its own bit in a vector
// register.

#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// What is known about a lane mask that is read on other paths.
struct OpndBoolCleanupPhaseData : SCOpndPhaseData {
  SCOperand* mergedValue = nullptr;  // each lane's bit as 0 or 1
  const SCBlock* readIn = nullptr;   // where it was last made a mask again
  SCOperand* mask = nullptr;
};

class MaskKeeper {
 public:
  explicit MaskKeeper(SCCFG* cfg)
      : cfg_(cfg), arena_(&cfg->compiler->passArena), b_(cfg->compiler), noted_(arena_) {}

  void Run() {
    Vector<SCInst*> phis(arena_);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
        if (IsMask(phi->Dst())) phis.push_back(phi);
    for (SCInst* phi : phis) RecordOf(phi->Dst()).mergedValue = MakeVectorPhi(phi)->Dst();
    for (SCInst* phi : phis) MergeByLane(phi);
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) ReadByLane(inst, i);
    for (SCOperand* operand : noted_) operand->phaseData = nullptr;
  }

 private:
  // Of masks that are used as numbers every bit counts, for all lanes. Those from outside the program never
  // change.
  static bool IsMask(const SCOperand* operand) {
    const SCInst* def = operand && operand->kind == SCREG_BOOL ? operand->Def() : nullptr;
    return def && def->block && !def->Has(SCINST_BALLOT);
  }

  OpndBoolCleanupPhaseData& RecordOf(SCOperand* mask) {
    if (!mask->phaseData) {
      mask->phaseData = arena_->New<OpndBoolCleanupPhaseData>();
      noted_.push_back(mask);
    }
    return *mask->Data<OpndBoolCleanupPhaseData>();
  }

  SCInst* MakeVectorPhi(const SCInst* phi) {
    SCInst* merged = MakeSCInst(cfg_->compiler, op::phi);
    merged->SetDstRegWithSize(0, SCREG_VTEMP, cfg_->compiler->NewTemp(SCREG_VTEMP), 4);
    phi->block->Insert(merged);
    return merged;
  }

  // Lanes come from several blocks, which the wave may run one after the other: each brings its own bit.
  void MergeByLane(SCInst* phi) {
    SCOperand* mask = phi->Dst();
    SCOperand* vector = RecordOf(mask).mergedValue;
    for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
      SCOperand* source = phi->GetSrcOperand(i);
      if (source->IsImmed())
        vector->Def()->SetSrcImmed(i, source->Immed() != 0 ? 1 : 0);
      else
        vector->Def()->SetSrcOperand(i, VectorOf(source));
    }
    phi->block->Remove(phi);
    ToMask(phi->block, vector)->SetDstOperand(0, mask);
  }

  SCOperand* VectorOf(SCOperand* mask) {
    OpndBoolCleanupPhaseData& record = RecordOf(mask);
    if (record.mergedValue) return record.mergedValue;
    return record.mergedValue = b_.After(mask->Def()).vop(op::v_cndmask_b32, mask, 0, 1)->Dst();
  }

  SCInst* ToMask(SCBlock* block, SCOperand* vector) {
    return b_.AfterPhis(block).cmp(op::v_cmp_u32, SCCMP_NE, 0, vector);
  }

  void ReadByLane(SCInst* inst, uint32_t src) {
    SCOperand* mask = inst->GetSrcOperand(src);
    if (!IsMask(mask) || IsStillRight(mask->Def()->block, inst->block)) return;
    OpndBoolCleanupPhaseData& record = RecordOf(mask);
    if (record.readIn != inst->block) {
      record.mask = (CanRepeat(mask->Def(), inst->block) ? Repeat(mask->Def(), inst->block)
                                                         : ToMask(inst->block, VectorOf(mask)))
                        ->Dst();
      record.readIn = inst->block;
    }
    inst->ReplaceSrcOperand(src, record.mask);
  }

  // Whether the reader's block can compare again, with the same result for each lane, in place of keeping the
  // mask in a vector register. Then what is compared stays in one. If that is a phi's, the loop would need
  // another one for the next value.
  static bool CanRepeat(const SCInst* compare, const SCBlock* reader) {
    if (!compare->IsCmp() || compare->NumDsts() != 1 || compare->IsOptRestrictedByExecMask()) return false;
    int vectors = 0;
    for (const SCInst::src_desc& source : compare->Srcs()) {
      if (source.operand->IsImmed()) continue;
      const SCInst* def = source.operand->IsTemp() ? source.operand->Def() : nullptr;
      if (!def) return false;
      if (source.operand->IsVector() ? def->IsPhi() || source.operand->DwordSize() > 1 || ++vectors > 1
                                     : !ScalarHoldsIn(def->block, reader))
        return false;
    }
    return true;
  }

  SCInst* Repeat(const SCInst* compare, SCBlock* block) {
    SCInst* again = compare->Clone(compare->arena(), cfg_->compiler);
    again->Set(SCINST_UNIFORM, false);  // lanes left in different iterations
    for (uint32_t i = 0; i < compare->NumSrcs(); ++i)
      if (SCInst* def = compare->GetSrcDef(i)) def->Set(SCINST_LEGALIZER_MOVE, false);  // two readers now
    return b_.AfterPhis(block).insert(again);
  }

  // Nobody has written the mask anew for other lanes meanwhile.
  bool IsStillRight(const SCBlock* made, const SCBlock* read) const {
    if (made == read) return true;
    if (!cfg_->structured) return made->IsFuncEntry();
    const CFRegion* loop = LoopAround(made);
    return !loop || (read->region->EnclosedIn(loop) && read != loop->exit);
  }

  static const CFRegion* LoopAround(const SCBlock* block) {
    const CFRegion* region = block->IsPostLoopFooter() ? block->region->parent : block->region;
    while (region && !region->IsWhileLoop()) region = region->parent;
    return region;
  }

  SCCFG* cfg_;
  Arena* arena_;
  SCBuilder b_;
  Vector<SCOperand*> noted_;
};

}  // namespace

void KeepMasksByLane(SCCFG* cfg) { MaskKeeper(cfg).Run(); }

}  // namespace sc
