#include "sc/regalloc/regalloc.h"
#include "sc/target/target_info.h"

// Scalar values that were spilled lie in lanes of vector registers. A lane is written whether it's active or
// not, also while it waits for others with values in its registers. So these registers hold nothing else,
// here and in callers.

namespace {

class LanePlacer {
 public:
  explicit LanePlacer(SCRegAlloc& alloc)
      : alloc_(alloc),
        context_(*alloc.context),
        forbidden_(alloc.ranges[SCREGS_VECTOR].forbidden),
        end_(alloc.available.SpillingRegAvail(SCREGS_VECTOR)),
        taken_(alloc.arena, end_),
        used_(alloc.arena) {}

  void Run() {
    FindTakenRegisters();
    BitSet& chosen = alloc_.laneRegs.ofFunction;
    chosen.Clear();
    BitSet isHolder(alloc_.arena, context_.rangeCount[SCREGS_VECTOR]);
    ForEachInst([&](const SCInst* inst) {
      if (!inst->Is(op::v_writelane_b32)) return;
      const auto range = static_cast<uint32_t>(inst->Dst()->num);
      const uint32_t reg = FindRegister(forbidden_[range]);
      chosen.Add(reg);
      isHolder.Add(range);
      RegData(inst)->dsts[0].color = {static_cast<int16_t>(reg), static_cast<int16_t>(++used_[reg])};
    });
    for (uint32_t range = context_.fixedCount[SCREGS_VECTOR]; range < isHolder.size(); ++range)
      if (!isHolder.Has(range)) KeepOff(range);
  }

 private:
  template <class Visit>
  void ForEachInst(Visit&& visit) const {
    for (const SCBlock* block : context_.blocks[SCREGS_VECTOR])
      for (const SCInst* inst : block->insts)
        if (!inst->Has(SCINST_REMOVED) && RegData(inst)->touches[SCREGS_VECTOR]) visit(inst);
  }

  void Take(const SCRegisterRange& place) {
    if (place.kind == SCREG_V_FIX)
      taken_.AddRun(static_cast<uint32_t>(place.first), static_cast<uint32_t>(place.size) / 4);
  }

  // What functions write that are called from here counts, too: the wave may call one while lanes wait.
  void FindTakenRegisters() {
    taken_.AddAll(alloc_.laneRegs.ofCallees);
    taken_.AddAll(context_.Clobbered(SCREGS_VECTOR));
    taken_.AddRun(0, alloc_.available.vectorBase);
    for (const SCRegContext* function : alloc_.functions) {
      for (const SCRegisterRange& place : function->Subr()->arguments) Take(place);
      for (const SCRegisterRange& place : function->Subr()->results) Take(place);
    }
  }

  uint32_t FindRegister(const BitSet* forbidden) {
    const auto lanes = static_cast<uint32_t>(alloc_.compiler->target->GetWaveFrontSize());
    for (uint32_t reg = 0; reg < end_; ++reg)
      if (used_[reg] < lanes && !taken_.Has(reg) && !(forbidden && forbidden->Has(reg))) return reg;
    alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  }

  void KeepOff(uint32_t range) {
    BitSet*& forbidden = forbidden_[range];
    if (!forbidden)
      forbidden = alloc_.arena->New<BitSet>(alloc_.arena, GetNumRegs(alloc_.compiler, SCREGS_VECTOR));
    forbidden->AddAll(alloc_.laneRegs.ofFunction);
    forbidden->AddAll(alloc_.laneRegs.ofCallees);
  }

  SCRegAlloc& alloc_;
  const SCRegContext& context_;
  SCRegRangeToPhysicalMap& forbidden_;
  const uint32_t end_;
  BitSet taken_;
  Vector<uint32_t> used_;  // lanes, by register
};

}  // namespace

void SCRegAlloc::PlaceLanes() { LanePlacer(*this).Run(); }
