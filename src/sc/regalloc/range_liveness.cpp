#include "sc/analysis/liveness_solver.h"
#include "sc/regalloc/regalloc.h"

namespace {

// Ranges of the current group and function. A range that isn't read in other blocks doesn't take part.
class LivenessAdapter {
 public:
  explicit LivenessAdapter(SCRegAlloc& alloc, uint32_t units)
      : alloc_(alloc),
        group_(alloc.group),
        units_(units),
        wholeQuadUnits_(group_ == SCREGS_VECTOR && alloc.wholeQuadMode
                            ? alloc.livenessArena->New<LiveSet>(alloc.livenessArena, units)
                            : nullptr) {
    for (SCBlock* block : alloc.context->blocks[SCREGS_SCALAR]) RegData(block)->live = nullptr;
  }

  bool FollowsSequencing() const { return group_ == SCREGS_SCALAR; }
  LiveSet* WholeQuadUnits() const { return wholeQuadUnits_; }
  const Vector<SCBlock*>& Blocks() const { return alloc_.context->blocks[group_]; }
  SCBlockLiveness* Sets(SCBlock* block) const {
    const SCBlockRegAllocData* data = RegData(block);
    return data->context == alloc_.context ? data->live : nullptr;
  }
  void MakeSets(SCBlock* block) {
    SCBlockRegAllocData* data = RegData(block);
    data->live = alloc_.livenessArena->New<SCBlockLiveness>(alloc_.livenessArena, units_);
    data->live->wholeQuad = data->wholeQuad;
  }
  void InitBlock(SCBlock* block) {
    MakeSets(block);
    alloc_.AllocateShaderPhysicals(block);
  }

  template <class Use>
  void VisitUses(const SCInst* inst, Use&& use) const {
    if (!RegData(inst)->touches[group_]) return;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const int32_t range = alloc_.GetSrcRangeId(inst, i, group_, true);
      if (range >= 0) use(static_cast<uint32_t>(range), inst->GetSrcDwordSize(i));
    }
  }
  template <class Def>
  void VisitDefs(const SCInst* inst, Def&& def) const {
    const SCInstRegAllocData* record = RegData(inst);
    if (!record->touches[group_] || record->noRange) return;
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      if (dst && GroupOf(dst->kind) == group_ && record->dsts[i].global)
        def(static_cast<uint32_t>(dst->num), dst->DwordSize());
    }
  }
  // Their values are read by the copies in the block.
  template <class Use>
  void VisitPhiUses(SCBlock*, Use&&) const {}

 protected:
  SCRegAlloc& alloc_;
  const SCRegGroups group_;
  const uint32_t units_;
  LiveSet* const wholeQuadUnits_;
};

// The spill slots of the current function, counted from its first.
class SpillSlotLivenessAdapter : public LivenessAdapter {
 public:
  explicit SpillSlotLivenessAdapter(SCRegAlloc& alloc)
      : LivenessAdapter(alloc, static_cast<uint32_t>(alloc.context->Subr()->spillEnd -
                                                     alloc.context->Subr()->spillBegin)),
        firstSlot_(alloc.context->Subr()->spillBegin) {}

  void InitBlock(SCBlock* block) { MakeSets(block); }
  template <class Use>
  void VisitUses(const SCInst* inst, Use&& use) const {
    if (inst->Is(op::buffer_load_dword)) VisitSlot(inst, use);
  }
  template <class Def>
  void VisitDefs(const SCInst* inst, Def&& def) const {
    if (inst->Is(op::buffer_store_dword)) VisitSlot(inst, def);
  }

 private:
  template <class Visit>
  void VisitSlot(const SCInst* inst, Visit&& visit) const {
    const SCInstRegAllocData* record = RegData(inst);
    if (record->IsSpillCode() && record->spillSlot >= 0)
      visit(static_cast<uint32_t>(record->spillSlot - firstSlot_), 1u);
  }

  const int32_t firstSlot_;
};

}  // namespace

void SCRegAlloc::BuildLiveness() {
  livenessArena->ReleaseInternal();
  LivenessAdapter adapter(*this, context->rangeCount[group]);
  ::BuildLiveness(adapter);
  for (SCBlock* block : adapter.Blocks()) RegData(block)->wholeQuad |= RegData(block)->live->wholeQuad;
  AllocateRangeInfoStorage(false, false);
}

void SCRegAlloc::BuildLivenessForSpills() {
  livenessArena->ReleaseInternal();
  SpillSlotLivenessAdapter adapter(*this);
  ::BuildLiveness(adapter);
}

// ---- code for all lanes ----

namespace {

// Follows the vector ranges that code for all lanes mustn't touch through one block.
class WholeQuadWalk {
 public:
  WholeQuadWalk(SCRegAlloc& alloc, LiveSet& live) : alloc_(alloc), live_(live) {}

  void Run(SCBlock* block) {
    live_.Copy(RegData(block)->live->wholeQuadIn);
    for (SCInst* inst : block->insts)
      if (!inst->Has(SCINST_REMOVED) && RegData(inst)->touches[SCREGS_VECTOR]) Visit(inst);
  }

 private:
  void Visit(SCInst* inst) {
    EndUses(inst);
    if (RegData(inst)->noRange) return;
    if (inst->Has(SCINST_WHOLE_QUAD) && inst->Dst() && inst->Dst()->IsVector()) Remember(inst);
    for (const SCOperand* dst : inst->Dsts())
      if (dst && dst->kind == SCREG_VTEMP) live_.set(static_cast<uint32_t>(dst->num), dst->DwordSize());
  }

  void Remember(SCInst* inst) {
    LiveSet*& liveAcross = RegData(inst)->liveAcross;
    liveAcross = alloc_.livenessArena->New<LiveSet>(alloc_.livenessArena, live_.universe());
    liveAcross->Copy(live_);
  }

  void EndUses(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const int32_t range = alloc_.GetSrcRangeId(inst, i, SCREGS_VECTOR);
      for (uint32_t k = 0; range >= 0 && k < inst->GetSrcDwordSize(i); ++k)
        if (RegData(inst)->lastUses[i].Has(k)) live_.reset(static_cast<uint32_t>(range) + k);
    }
  }

  SCRegAlloc& alloc_;
  LiveSet& live_;
};

}  // namespace

void SCRegAlloc::BuildLivenessWqmInst() {
  LiveSet live(arena, context->rangeCount[SCREGS_VECTOR]);
  for (SCBlock* block : context->blocks[SCREGS_VECTOR])
    if (RegData(block)->scalarReloads) WholeQuadWalk(*this, live).Run(block);
}
