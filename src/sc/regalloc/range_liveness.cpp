// Which ranges and which spill slots are needed at the borders of blocks.
#include "sc/analysis/liveness_solver.h"
#include "sc/regalloc/allocation.h"

namespace sc {

namespace {

// What is there when the program begins.
void AddShaderPhysicals(const AllocationState& alloc, SCBlock* block) {
  // Outside the main entry there is nothing to add unless NoteRegisters saw a fixed register
  // written in some other block, so most programs leave here early.
  if (!block->IsMainEntry() && !alloc.fixedWritesOutsideEntry) return;
  for (const SCInst* inst : block->insts) {
    // Without sources, the instruction only names what is in the register already. The register
    // therefore counts as live from the start of the block, not from this instruction on, and
    // nothing else may be put there before it.
    if (inst->NumSrcs() || inst->NumDsts() == 0 || inst->Has(SCINST_REMOVED)) continue;
    for (const SCOperand* dst : inst->Dsts())
      if (dst && dst->kind == FixedKind(alloc.group))
        RegData(block)->live->liveIn.AddRun(static_cast<uint32_t>(dst->num), dst->DwordSize());
  }
}

// Ranges of the current group and function. A range that isn't read in other blocks doesn't take part.
class LivenessAdapter {
 public:
  // The pointers are cleared over the scalar order, the one by which InitFunction gave blocks
  // their context. A block that the vector order doesn't reach then yields null from Sets, not
  // sets left by an earlier run.
  explicit LivenessAdapter(AllocationState& alloc, uint32_t units)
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
  BlockLiveness* Sets(SCBlock* block) const {
    const BlockRegAllocData* data = RegData(block);
    return data->context == alloc_.context ? data->live : nullptr;
  }
  void MakeSets(SCBlock* block) {
    BlockRegAllocData* data = RegData(block);
    data->live = alloc_.livenessArena->New<BlockLiveness>(alloc_.livenessArena, units_);
    data->live->wholeQuad = data->wholeQuad;
  }
  void InitBlock(SCBlock* block) {
    MakeSets(block);
    AddShaderPhysicals(alloc_, block);
  }
  AllocationState::InstRange Insts(const SCBlock* block) const { return alloc_.Listed(block); }

  template <class Use>
  void VisitUses(const SCInst* inst, Use&& use) const {
    if (!RegData(inst)->touches[group_]) return;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const SCOperand* operand = inst->GetSrcOperand(i);
      // RenumberCurrentGroup puts values that only their own block reads behind globalCount. With
      // a globalCount of 40, temporary 42 is skipped here without a look at its definition.
      if (operand->kind == TempKind(group_) && static_cast<uint32_t>(operand->num) >= alloc_.globalCount)
        continue;
      const int32_t range = GetSrcRangeId(alloc_.compiler, inst, i, group_, true);
      if (range >= 0) use(static_cast<uint32_t>(range), inst->GetSrcDwordSize(i));
    }
  }
  template <class Def>
  void VisitDefs(const SCInst* inst, Def&& def) const {
    const InstRegAllocData* record = RegData(inst);
    if (!record->touches[group_] || record->noRange) return;
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      // Fixed registers pass the group test as well as temporaries, since both kinds belong to the
      // group. Their flag is set in AllocateDstInfo if their number is below the register limit.
      if (dst && GroupOf(dst->kind) == group_ && record->dsts[i].global)
        def(static_cast<uint32_t>(dst->num), dst->DwordSize());
    }
  }
  // The values of phis are read by the copies in the block.
  template <class Use>
  void VisitPhiUses(SCBlock*, Use&&) const {}

 protected:
  AllocationState& alloc_;
  const RegGroup group_;
  const uint32_t units_;
  LiveSet* const wholeQuadUnits_;
};

// The spill slots of the current group and function, counted from its first.
class SpillSlotLivenessAdapter : public LivenessAdapter {
 public:
  // Units are slots less the first one: if the function's slots run from 12 up to 20, there are 8
  // units, and slot 14 is unit 2.
  explicit SpillSlotLivenessAdapter(AllocationState& alloc)
      : LivenessAdapter(alloc, static_cast<uint32_t>(alloc.context->SlotsEnd(alloc.group) -
                                                     alloc.context->SlotsBegin(alloc.group))),
        firstSlot_(alloc.context->SlotsBegin(alloc.group)) {}

  // Physical registers are left out, as units are slots here. This and the visitors below hide
  // those of the base and aren't virtual, so the solver has to get the adapter by its own type.
  void InitBlock(SCBlock* block) { MakeSets(block); }
  template <class Use>
  void VisitUses(const SCInst* inst, Use&& use) const {
    if (inst->Is(GetReloadOpc(group_))) VisitSlot(inst, use);
  }
  template <class Def>
  void VisitDefs(const SCInst* inst, Def&& def) const {
    if (inst->Is(GetSpillOpc(group_))) VisitSlot(inst, def);
  }

 private:
  template <class Visit>
  void VisitSlot(const SCInst* inst, Visit&& visit) const {
    // A negative slot is passed over, as it would wrap to a huge unit.
    if (const int32_t slot = GetSpillSlot(inst, group_); slot >= 0)
      visit(static_cast<uint32_t>(slot - firstSlot_), 1u);
  }

  const int32_t firstSlot_;
};

}  // namespace

// Needs the globalCount that RenumberCurrentGroup has just set, since it is the number of units in
// each set.
void RegisterAllocator::BuildLiveness() {
  livenessArena->ReleaseInternal();
  LivenessAdapter adapter(*this, globalCount);
  sc::BuildLiveness(adapter);
  // The flag is only ever added to. MakeSets hands it to the next run, which so starts from what
  // this one found.
  for (SCBlock* block : adapter.Blocks()) RegData(block)->wholeQuad |= RegData(block)->live->wholeQuad;
}

// Uses the same arena and the same pointers on blocks as the liveness of ranges, which can't be
// read any more after this.
void BuildLivenessForSpills(AllocationState& alloc) {
  alloc.livenessArena->ReleaseInternal();
  SpillSlotLivenessAdapter adapter(alloc);
  BuildLiveness(adapter);
}

}  // namespace sc
