// Writes the registers that were chosen into the instructions.
#include "sc/regalloc/allocation.h"

namespace sc {

namespace {

// Puts registers into the instructions of the current function.
class Assignment {
 public:
  Assignment(AllocationState& alloc, RegGroup group) : group_(group), context_(*alloc.context) {}

  // `colorOf(inst, i)` says where destination i lies.
  template <class ColorOf>
  void Run(ColorOf&& colorOf) {
    const Vector<SCBlock*>& postOrder = context_.blocks[group_];
    for (uint32_t b = postOrder.size(); b-- > 0;)
      for (SCInst* inst : postOrder[b]->insts) {
        if (inst->Has(SCINST_REMOVED) || RegData(inst)->noRange) continue;
        for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
          const SCOperand* dst = inst->GetDstOperand(i);
          if (!dst) continue;
          if (dst->kind == TempKind(group_))
            inst->SetDstRegWithSize(i, FixedKind(group_), colorOf(inst, i).reg, dst->size);
          if (dst->kind == FixedKind(group_)) NoteWritten(dst);
        }
      }
  }

 private:
  void NoteWritten(const SCOperand* dst) {
    for (int32_t reg = dst->num; reg < dst->num + static_cast<int32_t>(dst->DwordSize()); ++reg) {
      context_.Used(group_).Add(static_cast<uint32_t>(reg));
      if (reg < context_.firstCalleeSave[group_] || reg >= context_.endCalleeSave[group_])
        context_.Clobbered(group_).Add(static_cast<uint32_t>(reg));
    }
  }

  const RegGroup group_;
  RegContext& context_;
};

}  // namespace

// What the functions use that are called from here counts, too.
void RegisterAllocator::ResetAssignedRegisters(RegGroup of) {
  result->assigned[of].Clear();
  result->assigned[of].AddAll(context->Used(of));
}

void RegisterAllocator::AssignRegister(RegGroup of) {
  Assignment(*this, of).Run(
      [&](const SCInst* inst, uint32_t i) { return ranges[of].colors[inst->GetDstOperand(i)->num]; });
}

void RegisterAllocator::AssignRegisterFromSpill(RegGroup of) {
  Assignment(*this, of).Run([&](const SCInst* inst, uint32_t i) {
    return available.GetReservedRangeColor(RegData(inst)->dsts[i].color);
  });
}

}  // namespace sc
