#include "sc/regalloc/regalloc.h"

namespace {

// Puts registers into the instructions of the current function.
class Assignment {
 public:
  Assignment(SCRegAlloc& alloc, SCRegGroups group)
      : group_(group), context_(*alloc.context), assigned_(alloc.result->assigned[group]) {}

  // `colorOf(inst, i)` says where destination i lies.
  template <class ColorOf>
  void Run(ColorOf&& colorOf) {
    const Vector<SCBlock*>& postOrder = context_.blocks[SCREGS_VECTOR];
    for (uint32_t b = postOrder.size(); b-- > 0;)
      for (SCInst* inst : postOrder[b]->insts) {
        if (inst->Has(SCINST_REMOVED)) continue;
        NoteSources(inst);
        if (RegData(inst)->noRange) continue;
        if (group_ == SCREGS_VECTOR && inst->Is(op::v_readlane_b32) && RegData(inst)->IsSpillCode())
          SetLaneOfReload(inst);
        for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
          const SCOperand* dst = inst->GetDstOperand(i);
          if (!dst) continue;
          if (dst->kind == TempKind(group_)) Assign(inst, i, colorOf(inst, i));
          if (dst->kind == FixedKind(group_)) NoteWritten(dst);
        }
      }
  }

 private:
  void Assign(SCInst* inst, uint32_t i, SCRegColor color) {
    if (inst->Is(op::v_writelane_b32)) inst->SetSrcImmed(1, color.lane - 1);
    inst->SetDstRegWithSize(i, FixedKind(group_), color.reg, inst->GetDstOperand(i)->size);
  }

  // The value is read from the lane into which it was written. Phis of such values keep the lane.
  static void SetLaneOfReload(SCInst* reload) {
    const SCInst* store = reload->GetSrcDef(0);
    if (store->IsPhi()) store = store->GetSrcDef(0);
    if (RegData(store)->tiedTo) store = store->GetSrcDef(0);
    reload->CopySrcOperand(1, 1, store);
  }

  // Registers that the hardware filled aren't written anywhere.
  void NoteSources(const SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (const SCOperand* source = inst->GetSrcOperand(i); source && source->kind == FixedKind(group_))
        assigned_.AddRun(static_cast<uint32_t>(source->num) + inst->GetSrcSubLoc(i) / 4,
                         inst->GetSrcDwordSize(i));
  }

  void NoteWritten(const SCOperand* dst) {
    const auto firstCalleeSave = static_cast<uint32_t>(context_.firstCalleeSave[group_]);
    for (uint32_t k = 0; k < dst->DwordSize(); ++k) {
      const uint32_t reg = static_cast<uint32_t>(dst->num) + k;
      assigned_.Add(reg);
      context_.Used(group_).Add(reg);
      if (reg < firstCalleeSave) context_.Clobbered(group_).Add(reg);
    }
  }

  const SCRegGroups group_;
  SCRegContext& context_;
  BitSet& assigned_;
};

}  // namespace

// What the functions use that are called from here counts, too.
void SCRegAlloc::ResetAssignedRegisters(SCRegGroups of) {
  result->assigned[of].Clear();
  result->assigned[of].AddAll(context->Used(of));
}

void SCRegAlloc::AssignRegister(SCRegGroups of) {
  ResetAssignedRegisters(of);
  Assignment(*this, of).Run([&](const SCInst* inst, uint32_t i) {
    return ranges[of].colors[static_cast<uint32_t>(inst->GetDstOperand(i)->num)];
  });
}

void SCRegAlloc::AssignRegisterFromSpill(SCRegGroups of) {
  ResetAssignedRegisters(of);
  Assignment(*this, of).Run([&](const SCInst* inst, uint32_t i) {
    const SCRegColor color = RegData(inst)->dsts[i].color;
    if (color.reg >= -1) return color;
    return SCRegColor{static_cast<int16_t>(available.GetReservedRangeColor(color.reg)), 0};
  });
}
