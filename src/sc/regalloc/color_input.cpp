// What has to be known about ranges and instructions before registers are chosen.
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/constraints.h"

namespace sc {

namespace {

bool ReadsRelative(const SCInst* inst) {
  return inst->Is(op::s_movreld_b32, op::s_movreld_b64, op::v_movreld_b32, op::v_movrelsd_b32);
}

// Walks the blocks from their ends, with the ranges that are live at each instruction.
class ColorInput {
 public:
  ColorInput(AllocationState& alloc, Delete which)
      : alloc_(alloc),
        group_(alloc.group),
        deletesAll_(which == Delete::All),
        info_(alloc.ranges[group_]),
        live_(alloc.arena, alloc.context->rangeCount[group_]),
        relateRanges_(!alloc.CanCoalesce()) {}

  bool Run() {
    for (SCBlock* block : alloc_.context->blocks[group_]) {
      live_.Copy(RegData(block)->live->liveOut);
      const AllocationState::InstRange insts = alloc_.Listed(block);
      for (SCInst* const* inst = insts.end(); inst != insts.begin();)
        if (!(*--inst)->Has(SCINST_REMOVED)) Visit(*inst);
    }
    return hasRemoved_;
  }

 private:
  void Visit(SCInst* inst) {
    if (!RegData(inst)->noRange) {
      const DeadState dead = FindDead(inst);
      if (dead == DeadState::All && MayDelete(inst)) return Delete(inst);
      if (relateRanges_ && inst->IsPhi()) RelateInputs(inst);
      EndRanges(inst);
    }
    KeepOffFixedRegisters(inst);
    if (SubrDescriptor* callee = GetSubrDescriptor(inst))
      ForbidToAll(RegContext::ClobberedBy(callee, group_));
    BeginRanges(inst);
    if (!deletesAll_ && inst->Is(op::merge)) DropDeadReloads(inst);
  }

  // ---- dead code ----

  enum class DeadState { Alive, All, Mixed };

  // Mixed: it has results of other sorts, too.
  DeadState FindDead(SCInst* inst) {
    DeadState state = inst->NumDsts() ? DeadState::All : DeadState::Alive;
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      DstDesc& desc = RegData(inst)->dsts[i];
      desc.dead.Clear();
      if (!dst || GroupOf(dst->kind) != group_) {
        state = DeadState::Mixed;
        continue;
      }
      for (uint32_t k = 0; k < dst->DwordSize(); ++k) {
        if (!live_.Has(static_cast<uint32_t>(dst->num) + k)) desc.dead.Add(k);
        if (!desc.dead.Has(k) && state == DeadState::All) state = DeadState::Alive;
      }
    }
    return state;
  }

  bool MayDelete(const SCInst* inst) const {
    const InstRegAllocData* record = RegData(inst);
    if (record->keep) return false;
    return deletesAll_ || inst->Is(GetReloadOpc(group_), op::merge, op::phi) || record->IsSpillCode() ||
           record->rematerializable;
  }

  // Merges and phis stand in lists, so they stay until the end.
  void Delete(SCInst* inst) {
    hasRemoved_ = true;
    if (!inst->Is(op::merge, op::phi)) return inst->block->Remove(inst);
    inst->Set(SCINST_REMOVED);
    for (uint32_t i = 0; inst->IsPhi() && i < inst->NumSrcs(); ++i)
      if (SCInst* copy = inst->GetSrcDef(i)) copy->Set(SCINST_REMOVED);
  }

  static bool ReadsOnce(const SCInst* inst, const SCOperand* operand) {
    return std::count_if(inst->Srcs().begin(), inst->Srcs().end(), [operand](const SCInst::src_desc& source) {
             return source.operand == operand;
           }) == 1;
  }

  // A merge of reloads of which some aren't needed: those needn't be made.
  void DropDeadReloads(SCInst* merge) {
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i) {
      const SCOperand* source = merge->GetSrcOperand(i);
      if (!source->IsImmed() && (!source->Def() || GetSpillSlot(source->Def(), group_) < 0)) return;
    }
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i) {
      const SCOperand* reload = merge->GetSrcOperand(i);
      if (!RegData(merge)->dsts[0].dead.Has(i) || !RegData(merge)->lastUses[i].Has(0) ||
          !ReadsOnce(merge, reload))
        continue;
      live_.Remove(static_cast<uint32_t>(reload->num));
      RegData(merge)->lastUses[i].Clear();
      merge->SetSrcImmed(i, 0);
    }
  }

  // ---- ranges ----

  void EndRanges(const SCInst* inst) {
    for (const SCOperand* dst : inst->Dsts())
      for (uint32_t k = 0; dst && GroupOf(dst->kind) == group_ && k < dst->DwordSize(); ++k)
        live_.Remove(static_cast<uint32_t>(dst->num) + k);
  }

  void BeginRanges(const SCInst* inst) {
    for (uint32_t i = inst->NumSrcs(); i-- > 0;) {
      DwordMask& lastUses = RegData(inst)->lastUses[i];
      lastUses.Clear();
      const int32_t range = GetSrcRangeId(alloc_.compiler, inst, i, group_);
      for (uint32_t k = 0; range >= 0 && k < inst->GetSrcDwordSize(i); ++k) {
        const uint32_t dword = static_cast<uint32_t>(range) + k;
        if (live_.Has(dword)) continue;
        live_.Add(dword);
        lastUses.Add(k);
      }
      const bool relative =
          (i >= 2 && ReadsRelative(inst)) || (i + 1 == inst->NumSrcs() && inst->Is(op::s_cbranch_fork));
      if (relative && range >= 0 && IsPreAssignedReg(alloc_.compiler, inst->GetSrcOperand(i)))
        for (uint32_t k = 0; k < inst->GetSrcDwordSize(i); ++k) lastUses.Add(k);
    }
  }

  // For functions with so many values that copies can't be coalesced afterwards.
  void RelateInputs(const SCInst* phi) {
    if (phi->NumSrcs() != 2 || RegData(phi)->branchPhi) return;
    int32_t related[3] = {phi->Dst()->num, -1, -1};
    for (uint32_t i = 0; i < 2; ++i) {
      const SCInst* copy = phi->GetSrcDef(i);
      const SCOperand* value = copy ? copy->GetSrcOperand(0) : nullptr;
      if (value && value->kind == phi->Dst()->kind) related[i + 1] = value->num + copy->GetSrcSubLoc(0) / 4;
    }
    for (int32_t a : related)
      for (int32_t b : related)
        if (a >= 0 && b >= 0 && a != b) Relate(static_cast<uint32_t>(a), static_cast<uint32_t>(b));
  }
  void Relate(uint32_t a, uint32_t b) {
    Vector<uint32_t>*& list = info_.related[a];
    if (!list) list = alloc_.arena->New<Vector<uint32_t>>(alloc_.arena, 2);
    list->push_back(b);
  }

  // ---- registers that ranges must not take ----

  // What lives while a physical register is written can't lie there.
  void KeepOffFixedRegisters(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      if (!dst || GroupOf(dst->kind) != group_) continue;
      const DstDesc& desc = RegData(inst)->dsts[i];
      if (dst->kind == FixedKind(group_))
        ForbidToAll(static_cast<uint32_t>(dst->num), dst->DwordSize());
      else if (desc.rule == SCRULE_PHYSICAL && desc.physicalScalar == (group_ == SCREGS_SCALAR))
        ForbidToAll(desc.arg, dst->DwordSize());
    }
  }

  void Forbid(uint32_t range, const BitSet& regs) { alloc_.Forbidden(range).AddAll(regs); }
  void ForbidToAll(const BitSet& regs) {
    live_.ForEach([&](uint32_t range) { Forbid(range, regs); });
  }
  void ForbidToAll(uint32_t first, uint32_t count) {
    live_.ForEach([&](uint32_t range) { alloc_.Forbidden(range).AddRun(first, count); });
  }

  AllocationState& alloc_;
  const RegGroup group_;
  const bool deletesAll_;
  AllocationState::RangeInfo& info_;
  LiveSet live_;
  const bool relateRanges_;
  bool hasRemoved_ = false;
};

}  // namespace

bool RegisterAllocator::RemoveDeadInstsPrepareForColor(Delete which) {
  return ColorInput(*this, which).Run();
}

// ---- before spilling ----

namespace {

// The spiller has to hold all inputs of phis at once, or to store them one after the other.
bool NeedsOwnInput(const SCInst* copy, RegGroup group) {
  const SCInst* phi = RegData(copy)->tiedTo;
  const SCOperand* input = copy->GetSrcOperand(0);
  if (GroupOf(phi->Dst()->kind) != group) return GroupOf(input->kind) == group;
  if (input->kind != TempKind(group) || input->DwordSize() != phi->Dst()->DwordSize()) return true;
  return input->Def() != phi && input->Def()->IsPhi() && input->Def()->block == phi->block;
}

}  // namespace

bool RegisterAllocator::PrepareForSpill() {
  bool any = false;
  for (SCBlock* block : context->blocks[group]) {
    const Vector<SCInst*>& copies = RegData(block)->phiCopies;
    for (SCInst* copy : copies) {
      if (copy->Has(SCINST_REMOVED) || !NeedsOwnInput(copy, group)) continue;
      SCInst* own = CopySource(compiler, copy, 0, copy->Dst()->kind, true);
      block->Remove(own);
      block->InsertBefore(copies[0], own);
      copy->SetSrcOperandSublocSize(0, own->Dst(), 0, copy->GetSrcSize(0));
      RegData(copy)->touches[group] = GroupOf(own->Dst()->kind) == group;
      any = true;
    }
  }
  return any;
}

// ---- copies that may be coalesced ----

namespace {

class CopyClassifier {
 public:
  CopyClassifier(AllocationState& alloc, CopyClasses& classes) : alloc_(alloc), classes_(classes) {}

  void Classify(SCInst* inst) {
    if (inst->Has(SCINST_REMOVED) || inst->Has(SCINST_ALLOC_COPY) || inst->NumDsts() != 1) return;
    const SCOperand* dst = inst->Dst();
    if (!dst || dst->kind != TempKind(alloc_.group) || dst->DwordSize() > kWidest) return;
    if (inst->IsPhi())
      ClassifyPhi(inst);
    else if (inst->Is(op::merge))
      ClassifyMerge(inst);
    else if (IsMove(inst))
      ClassifyMove(inst);
  }

 private:
  static constexpr uint32_t kWidest = 8;  // dwords

  bool IsMove(const SCInst* inst) const {
    if (InstHasSrcModifiers(inst, 0) || WritesPartOfRegister(inst)) return false;
    return alloc_.group == SCREGS_SCALAR ? inst->Is(op::s_mov_b32, op::s_mov_b64)
                                         : inst->Is(op::v_mov_b32, op::v_mov_b64);
  }
  RegColor ColorOf(int32_t range) const { return alloc_.ranges[alloc_.group].colors[range]; }
  static bool IsUntouchable(const SCInst* def) { return def && def->Has(SCINST_ALLOC_COPY); }

  void ClassifyMove(SCInst* inst) { Add(inst, inst->Dst(), inst); }

  // `copy` moves its source 0 to `dst`.
  void Add(SCInst* copy, const SCOperand* dst, const SCInst* reader) {
    const int32_t range = GetSrcRangeId(alloc_.compiler, reader, 0, alloc_.group);
    if (range < 0) return;
    const SCInst* def = reader->GetSrcDef(0);
    if (ColorOf(dst->num) == ColorOf(range))
      classes_.equal.push_back(copy);
    else if (reader->GetSrcOperand(0)->kind == TempKind(alloc_.group) && !IsUntouchable(def))
      (def->Dst()->DwordSize() == 1 ? classes_.single : classes_.wide).push_back(copy);
  }

  void ClassifyPhi(const SCInst* phi) {
    if (RegData(phi)->branchPhi) return;
    for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
      SCInst* copy = phi->GetSrcDef(i);
      if (copy && RegData(copy) && RegData(copy)->tiedTo == phi && !IsUntouchable(copy->GetSrcDef(0)))
        Add(copy, phi->Dst(), copy);
    }
  }

  void ClassifyMerge(SCInst* merge) {
    bool hasRange = false;
    bool inPlace = true;
    RegColor expected = ColorOf(merge->Dst()->num);
    for (uint32_t i = 0; i < merge->NumSrcs(); ++i) {
      if (InstHasSrcModifiers(merge, i)) return;
      const int32_t range = GetSrcRangeId(alloc_.compiler, merge, i, alloc_.group);
      hasRange |= range >= 0;
      if (range >= 0 && IsUntouchable(merge->GetSrcDef(i))) return merge->Set(SCINST_ALLOC_COPY);
      if (!merge->SrcIsImmed(i) && (range < 0 || ColorOf(range) != expected)) inPlace = false;
      expected.reg = static_cast<int16_t>(expected.reg + merge->GetSrcDwordSize(i));
    }
    if (hasRange) (inPlace ? classes_.equal : classes_.wide).push_back(merge);
  }

  AllocationState& alloc_;
  CopyClasses& classes_;
};

}  // namespace

void RegisterAllocator::ClassifyInstructions(CopyClasses& classes) {
  CopyClassifier classifier(*this, classes);
  const Vector<SCBlock*>& postOrder = context->blocks[group];
  for (uint32_t i = postOrder.size(); i-- > 0;)
    for (SCInst* inst : postOrder[i]->insts) classifier.Classify(inst);
}

}  // namespace sc
