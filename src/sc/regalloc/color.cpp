#include "sc/regalloc/interference.h"
#include "sc/regalloc/regalloc.h"

namespace {

// The registers that hold something at one point of the program.
class RegistersInUse {
 public:
  // Registers from `limit` on are never free.
  RegistersInUse(Arena* arena, uint32_t count, uint32_t limit) : busy_(arena, count), limit_(limit) {
    Clear();
  }

  const BitSet& Busy() const { return busy_; }
  void Clear() {
    busy_.Clear();
    busy_.AddRun(limit_, busy_.size() - limit_);
  }
  void CopyFrom(const RegistersInUse& other) {
    busy_.Clear();
    busy_.AddAll(other.busy_);
  }

  void Take(SCRegColor color) { busy_.Add(static_cast<uint32_t>(color.reg)); }
  // Registers whose lanes hold spilled scalars have no other use.
  void Free(SCRegColor color) {
    if (color.lane == 0) busy_.Remove(static_cast<uint32_t>(color.reg));
  }

 private:
  BitSet busy_;
  const uint32_t limit_;
};

// Picks registers in the order in which the code runs, so that values find theirs before they are read. What
// is free follows from the ranges that are live into a block, and from last uses.
class Coloring {
 public:
  Coloring(SCRegAlloc& alloc, bool reservedMode)
      : alloc_(alloc),
        group_(alloc.group),
        reservedMode_(reservedMode),
        ranges_(alloc.ranges[group_]),
        assigned_(alloc.result->assigned[group_]),
        inUse_(MakeRegisters()),
        wholeQuad_(MakeRegisters()),
        dead_(alloc.arena) {}

  bool Run() {
    const Vector<SCBlock*>& postOrder = alloc_.context->blocks[group_];
    for (uint32_t i = postOrder.size(); i-- > 0;) {
      EnterBlock(postOrder[i]);
      for (SCInst* inst : postOrder[i]->insts)
        if (!inst->Has(SCINST_REMOVED) && RegData(inst)->touches[group_] && !Visit(inst)) return false;
    }
    return true;
  }

 private:
  RegistersInUse MakeRegisters() const {
    return RegistersInUse(alloc_.arena, GetNumRegs(alloc_.compiler, group_),
                          alloc_.available.ColoringRegAvail(group_, *alloc_.context));
  }

  void EnterBlock(const SCBlock* block) {
    inUse_.Clear();
    LiveSetIterator it(RegData(block)->live->liveIn);
    for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) {
      const SCRegColor color = ranges_.colors[range];
      // A wave may come to a value's readers round its definition. None of its lanes reads then.
      if (color.IsNone()) continue;
      inUse_.Take(color);
      assigned_.Add(static_cast<uint32_t>(color.reg));
    }
  }

  bool Visit(SCInst* inst) {
    EndSources(inst);
    if (RegData(inst)->noRange) return true;
    // Code for all lanes overwrites what lanes need that wait meanwhile.
    const bool forAllLanes = group_ == SCREGS_VECTOR && inst->Has(SCINST_WHOLE_QUAD);
    if (forAllLanes) FindLiveAcross(inst);
    busy_ = forAllLanes ? &wholeQuad_ : &inUse_;

    dead_.clear();
    bool placed = true;
    for (uint32_t i = 0; i < inst->NumDsts() && placed; ++i) placed = PlaceDestination(inst, i);
    for (SCRegColor color : dead_) inUse_.Free(color);
    return placed;
  }

  void EndSources(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      const int32_t range = alloc_.GetSrcRangeId(inst, i, group_);
      for (uint32_t k = 0; range >= 0 && k < inst->GetSrcDwordSize(i); ++k)
        if (RegData(inst)->lastUses[i].Has(k)) inUse_.Free(ranges_.colors[static_cast<uint32_t>(range) + k]);
    }
  }

  void FindLiveAcross(const SCInst* inst) {
    wholeQuad_.CopyFrom(inUse_);
    if (!RegData(inst)->liveAcross) return;
    LiveSetIterator it(*RegData(inst)->liveAcross);
    for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;) wholeQuad_.Take(ranges_.colors[range]);
  }

  // ---- destinations ----

  bool PlaceDestination(const SCInst* inst, uint32_t i) {
    const SCOperand* dst = inst->GetDstOperand(i);
    if (!dst) return true;
    const auto first = static_cast<uint32_t>(dst->num);
    const uint32_t dwords = dst->DwordSize();
    SCRegColor color;
    if (dst->kind == FixedKind(group_)) {
      color.reg = static_cast<int16_t>(dst->num);
      // What is there from the start is among the ranges that are live into the block.
      if (inst->NumSrcs()) Take(color, dwords);
    } else if (dst->kind == TempKind(group_)) {
      color = Choose(inst, i, first, dwords);
      if (color.reg < 0) return false;
      Take(color, dwords);
    } else {
      return true;
    }
    for (uint32_t k = 0; k < dwords; ++k, ++color.reg) {
      assigned_.Add(static_cast<uint32_t>(color.reg));
      if (first + k < ranges_.colors.size()) ranges_.colors[first + k] = color;
      if (RegData(inst)->dsts[i].dead.Has(k)) dead_.push_back(color);
    }
    return true;
  }

  void Take(SCRegColor color, uint32_t dwords) {
    for (uint32_t k = 0; k < dwords; ++k, ++color.reg) {
      inUse_.Take(color);
      if (busy_ != &inUse_) busy_->Take(color);
    }
  }

  SCRegColor Choose(const SCInst* inst, uint32_t i, uint32_t range, uint32_t dwords) {
    const DstDesc& desc = RegData(inst)->dsts[i];
    if (inst->Is(op::v_writelane_b32)) return desc.color;
    if (reservedMode_) {
      if (desc.color.reg >= -1) return desc.color;
      return {static_cast<int16_t>(alloc_.available.GetReservedRangeColor(desc.color.reg)), 0};
    }
    const auto colorOf = [this](uint32_t source) { return ranges_.colors[source]; };
    const SCRegConstraint constraint = alloc_.GetConstraint(inst, i, group_, colorOf);
    if (constraint.constrained && constraint.required) return constraint.color;
    const SCRegColor wish = constraint.constrained ? constraint.color : FindRelated(range);
    if (wish.lane == 0 && MayTake(wish.reg, range, dwords, desc.alignment)) return wish;
    return FindRun(range, dwords, desc.alignment);
  }

  // Where a value lies that should share its register.
  SCRegColor FindRelated(uint32_t range) const {
    const Vector<uint32_t>* related = ranges_.related[range];
    for (uint32_t i = 0; related && i < related->size(); ++i)
      if (const SCRegColor color = ranges_.colors[(*related)[i]]; !color.IsNone()) return color;
    return {};
  }

  bool IsForbidden(uint32_t range, uint32_t dwords, uint32_t reg) const {
    for (uint32_t k = 0; k < dwords; ++k) {
      const BitSet* forbidden = ranges_.forbidden[range + k];
      if (forbidden && forbidden->Has(reg + k)) return true;
    }
    return false;
  }

  bool MayTake(int32_t reg, uint32_t range, uint32_t dwords, uint32_t alignment) const {
    if (reg < 0 || (alignment && static_cast<uint32_t>(reg) % alignment)) return false;
    const auto first = static_cast<uint32_t>(reg);
    if (first + dwords > busy_->Busy().size()) return false;
    for (uint32_t k = 0; k < dwords; ++k)
      if (busy_->Busy().Has(first + k)) return false;
    return !IsForbidden(range, dwords, first);
  }

  SCRegColor FindRun(uint32_t range, uint32_t dwords, uint32_t alignment) const {
    int32_t reg = FirstUnset(busy_->Busy(), 0, dwords, alignment);
    while (reg >= 0 && IsForbidden(range, dwords, static_cast<uint32_t>(reg)))
      reg = FirstUnset(busy_->Busy(), static_cast<uint32_t>(reg) + 1, dwords, alignment);
    return {static_cast<int16_t>(reg), 0};
  }

  SCRegAlloc& alloc_;
  const SCRegGroups group_;
  const bool reservedMode_;
  SCRegAlloc::RangeInfo& ranges_;
  BitSet& assigned_;

  RegistersInUse inUse_;
  RegistersInUse wholeQuad_;
  RegistersInUse* busy_ = &inUse_;  // what the current instruction's results have to avoid
  Vector<SCRegColor> dead_;         // results that nobody reads
};

}  // namespace

// The copy of the scratch set-up and the valid mask take what is left, so there has to be room.
bool SCRegAlloc::Color(bool reservedMode) {
  ResetAssignedRegisters(group);
  if (!Coloring(*this, reservedMode).Run()) return false;
  if (group != SCREGS_SCALAR) return true;
  BitSet& assigned = result->assigned[SCREGS_SCALAR];
  const auto reserve = [&](uint32_t count, uint32_t alignment) {
    const int32_t first = FirstUnset(assigned, 0, count, alignment);
    if (first >= 0) assigned.AddRun(static_cast<uint32_t>(first), count);
    return first >= 0;
  };
  bool enough = validMaskWriters.empty() || reserve(2, 2);
  if (const SCInst* setup = result->scratchSetup)
    for (uint32_t i = 0; i < setup->NumDsts() && enough; ++i)
      enough = reserve(setup->GetDstOperand(i)->DwordSize(), RegData(setup)->dsts[i].alignment);
  return enough;
}
