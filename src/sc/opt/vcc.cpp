// Short encodings write and read lane masks in VCC alone. There is one VCC, so along each stretch of blocks
// that run one after the other the masks which gain most get it in turn.
#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"

namespace sc {

namespace {

struct OpndAllocVccPhaseData : SCOpndPhaseData {
  int32_t uses = 0;     // by vector operations
  int32_t benefit = 0;  // places where VCC allows the short encoding
  int32_t defined = 0;  // position in the stretch
  int32_t liveLength = 0;
  const SCBlock* stretch = nullptr;  // its first block
  const SCInst* lastUse = nullptr;
  bool leavesStretch = false;
  bool readForVccz = false;
  bool isVcc = false;  // from the start

  int32_t Score() const { return uses + benefit; }
};

bool IsVectorSource(const SCInst* inst, uint32_t i) {
  return inst->GetSrcOperand(i) && inst->GetSrcOperand(i)->IsVector();
}

bool ReadsMaskInShortForm(const SCInstVectorAlu* inst) {
  if (inst->ModifiersForceVop3()) return false;
  if (inst->Is(op::v_cndmask_b32)) return IsVectorSource(inst, 2);
  return inst->Is(op::v_addc_u32, op::v_subbrev_u32, op::v_subb_u32) && IsVectorSource(inst, 1);
}

bool WritesMaskInShortForm(const SCInstVectorAlu* inst) {
  if (!inst || inst->ModifiersForceVop3() || !IsVectorSource(inst, 1)) return false;
  return inst->IsCmp() || inst->Is(op::v_addc_u32, op::v_add_i32, op::v_subbrev_u32, op::v_subb_u32,
                                   op::v_subrev_i32, op::v_sub_i32);
}

class VccAllocator {
 public:
  explicit VccAllocator(SCCFG* cfg)
      : arena_(&cfg->compiler->passArena),
        vcczHazard_(cfg->compiler->OptFlagIsOn(SCFLAG_VCCZ_HAZARD)),
        order_(arena_, 64),
        noted_(arena_, 64),
        loads_(arena_) {
    BuildPostOrder(false, cfg, &order_);
  }

  bool Run() {
    Walk(&VccAllocator::NoteResults);
    Walk(&VccAllocator::NoteSources);
    if (!vccLeavesStretch_) Walk(&VccAllocator::Choose);
    for (SCOperand* operand : noted_) operand->phaseData = nullptr;
    return changed_;
  }

 private:
  using Record = OpndAllocVccPhaseData;

  static Record* RecordOf(const SCOperand* operand) { return operand ? operand->Data<Record>() : nullptr; }

  static bool RunsOn(const SCBlock* before, const SCBlock* block) {
    return before && before->NumSuccs() == 1 && before->seqSuccs.empty() && block->NumPreds() == 1 &&
           block->seqPreds.empty() && block->GetPredecessor(0) == before;
  }

  void Walk(void (VccAllocator::*visit)(SCInst*)) {
    const SCBlock* before = nullptr;
    for (uint32_t i = order_.size(); i-- > 0;) {
      SCBlock* block = order_[i];
      if (!RunsOn(before, block)) BeginStretch(block);
      for (SCInst* inst : block->insts) {
        (this->*visit)(inst);
        ++position_;
      }
      before = block;
    }
  }

  void BeginStretch(const SCBlock* block) {
    stretch_ = block;
    position_ = 0;
    current_ = nullptr;
    loads_.clear();
  }

  // ---- what is known about each mask ----

  void NoteResults(SCInst* inst) {
    for (SCOperand* dst : inst->Dsts()) {
      if (!dst) continue;
      dst->phaseData = nullptr;
      if (dst->kind != SCREG_BOOL && dst->kind != SCREG_VCC) continue;
      Record* record = arena_->New<Record>();
      record->defined = position_;
      record->stretch = stretch_;
      record->isVcc = dst->kind == SCREG_VCC;
      record->benefit = !record->isVcc && WritesMaskInShortForm(inst->AsSCInstVectorAlu());
      dst->phaseData = record;
      noted_.push_back(dst);
    }
  }

  // In a walk of its own: the phis of a loop read what is defined behind them.
  void NoteSources(SCInst* inst) {
    for (const SCInst::src_desc& source : inst->Srcs())
      if (Record* record = RecordOf(source.operand)) NoteUse(inst, record);
  }

  void NoteUse(const SCInst* inst, Record* record) {
    const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
    if (alu) {
      ++record->uses;
      record->benefit += ReadsMaskInShortForm(alu);
    } else if (inst->ReadsVCCZ()) {
      record->readForVccz = true;
      NoteCopiesForVccz(inst);
    }
    record->lastUse = inst;
    record->liveLength = position_ - record->defined;
    // Phis read at the end of the blocks before them.
    record->leavesStretch |= record->stretch != stretch_ || inst->IsPhi();
    vccLeavesStretch_ |= record->isVcc && record->leavesStretch;
  }

  static void NoteCopiesForVccz(const SCInst* branch) {
    for (const SCInst::src_desc& source : branch->Srcs()) {
      const SCInst* copy = source.operand->kind == SCREG_VCC ? source.operand->Def() : nullptr;
      if (!copy || !copy->Is(op::s_mov_b64) || copy->GetSrcOperand(0)->kind != SCREG_BOOL) continue;
      if (Record* record = RecordOf(copy->GetSrcOperand(0))) record->readForVccz = true;
    }
  }

  // ---- who gets it ----

  void Choose(SCInst* inst) {
    for (const SCInst::src_desc& source : inst->Srcs()) Read(inst, source.operand);
    if (inst->WritesVCC()) {
      current_ = nullptr;
      for (SCOperand* dst : inst->Dsts())
        if (dst && dst->kind == SCREG_VCC && RecordOf(dst)->lastUse) current_ = dst;
    } else if (inst->Is(op::merge)) {
      return;
    } else if (vcczHazard_ && inst->IsLoad() && inst->IsScalar() && inst->AccessMemory() && !HoldsVcc()) {
      loads_.push_back(inst->Dst());
      current_ = nullptr;
    } else {
      for (SCOperand* dst : inst->Dsts()) Offer(dst);
    }
  }

  void Read(const SCInst* inst, SCOperand* operand) {
    if (!operand) return;
    if (operand->IsScalar() && loads_.Contains(operand)) loads_.clear();
    if (operand != current_ || RecordOf(current_)->lastUse != inst) return;
    if (current_->kind != SCREG_VCC) {
      SCInst* def = current_->Def();
      def->SetDstRegWithSize(static_cast<uint32_t>(def->Dsts().Find(current_)), SCREG_VCC, 0, 8);
      changed_ = true;
    }
    current_ = nullptr;
  }

  // Until it is read for the last time, nobody else may have VCC.
  bool HoldsVcc() const { return current_ && RecordOf(current_)->isVcc; }

  void Offer(SCOperand* mask) {
    const Record* record = RecordOf(mask);
    if (!record || HoldsVcc() || record->leavesStretch || (record->readForVccz && !loads_.empty())) return;
    const bool isFree = !current_ || (record->uses == 0 && record->benefit > 0 && record->liveLength == 0);
    const Record* rival = isFree ? nullptr : RecordOf(current_);
    if (isFree || record->Score() > rival->Score() ||
        (record->Score() == rival->Score() && record->liveLength <= rival->liveLength))
      current_ = mask;
  }

  Arena* const arena_;
  const bool vcczHazard_;
  Vector<SCBlock*> order_;  // each block behind its successors
  Vector<SCOperand*> noted_;
  bool vccLeavesStretch_ = false;
  bool changed_ = false;

  // Where the walk is.
  const SCBlock* stretch_ = nullptr;
  int32_t position_ = 0;
  SCOperand* current_ = nullptr;  // the best mask so far; it gets VCC when its last use is reached
  Vector<SCOperand*> loads_;      // results of scalar loads that nobody has read yet
};

}  // namespace

bool AllocateVCC(SCCFG* cfg) { return VccAllocator(cfg).Run(); }

}  // namespace sc
