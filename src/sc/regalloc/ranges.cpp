#include "sc/regalloc/regalloc.h"

// Numbers the values of a function. The number of a value's temporary becomes that of its first range.

namespace {

template <class Visit>
void ForEachInst(const SCRegContext& context, Visit&& visit) {
  const Vector<SCBlock*>& postOrder = context.blocks[SCREGS_SCALAR];
  for (uint32_t i = postOrder.size(); i-- > 0;)
    for (SCInst* inst : postOrder[i]->insts) visit(inst);
}

}  // namespace

void SCRegAlloc::AssignRangeId(SCInst* inst, uint32_t dst, bool global) {
  const SCOperand* operand = inst->GetDstOperand(dst);
  const SCRegGroups of = GroupOf(operand->kind);
  const uint32_t first = context->rangeCount[of];
  context->rangeCount[of] = first + operand->DwordSize();
  if (global) context->globalCount[of] = context->rangeCount[of];
  inst->SetDstRegWithSize(dst, operand->kind, static_cast<int32_t>(first), operand->size);
}

void SCRegAlloc::AssignNewGlobalRange(const SCInst* inst, uint32_t src) {
  SCInst* def = inst->GetSrcDef(src);
  if (!def || !RegData(def) || RegData(def)->noRange || def->block == inst->block) return;
  const uint32_t dst = GetDstIdOfSrcDef(inst, src);
  DstDesc& desc = RegData(def)->dsts[dst];
  if (desc.global) return;
  desc.global = true;
  AssignRangeId(def, dst, true);
}

// Physical registers keep their numbers. Behind them come the values that are read in other blocks, in the
// order in which they are read, then the others.
void SCRegAlloc::RenumberGroup(SCRegGroups of) {
  context->rangeCount[of] = context->globalCount[of] = context->fixedCount[of];
  const SCRegType kind = TempKind(of);
  const auto forEachDst = [&](auto&& visit) {
    ForEachInst(*context, [&](SCInst* inst) {
      for (uint32_t i = 0; i < inst->NumDsts(); ++i)
        if (const SCOperand* dst = inst->GetDstOperand(i); dst && dst->kind == kind) visit(inst, i);
    });
  };
  forEachDst([](SCInst* inst, uint32_t i) { RegData(inst)->dsts[i].global = false; });
  ForEachInst(*context, [&](SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (inst->GetSrcOperand(i)->kind == kind) AssignNewGlobalRange(inst, i);
  });
  forEachDst([&](SCInst* inst, uint32_t i) {
    if (!RegData(inst)->dsts[i].global) AssignRangeId(inst, i, false);
  });
}

void SCRegAlloc::Renumber() {
  RenumberGroup(SCREGS_SCALAR);
  RenumberGroup(SCREGS_VECTOR);
}

void SCRegAlloc::RenumberCurrentGroup() {
  // Scalars that were spilled into lanes made new vector values.
  if (group == SCREGS_SCALAR) RenumberGroup(SCREGS_SCALAR);
  RenumberGroup(SCREGS_VECTOR);
}

void SCRegAlloc::AllocateRangeInfoStorage(bool reset, bool newMap) {
  RangeInfo& info = ranges[group];
  const uint32_t count = context->rangeCount[group];
  if (newMap) {
    info.forbidden.clear();
    if (count) info.forbidden[count - 1] = nullptr;
  }
  if (reset) info.colors.clear();
  while (info.colors.size() < count) {
    SCRegColor color;
    // The first ranges are the physical registers.
    const uint32_t range = info.colors.size();
    if (range < context->fixedCount[group]) color.reg = static_cast<int16_t>(range);
    info.colors.push_back(color);
  }
}
