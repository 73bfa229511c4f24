// Numbers the values of a function. The number of a value's temporary becomes that of its first range.
#include "sc/regalloc/allocation.h"

namespace sc {

void RegisterAllocator::AssignRangeId(SCInst* inst, uint32_t dst) {
  const SCOperand* operand = inst->GetDstOperand(dst);
  const RegGroup of = GroupOf(operand->kind);
  const uint32_t first = context->rangeCount[of];
  context->rangeCount[of] = first + operand->DwordSize();
  inst->SetDstRegWithSize(dst, operand->kind, static_cast<int32_t>(first), operand->size);
}

void RegisterAllocator::AssignNewGlobalRange(const SCInst* inst, uint32_t src) {
  SCInst* def = inst->GetSrcDef(src);
  if (!def || !RegData(def) || RegData(def)->noRange || def->block == inst->block) return;
  const uint32_t dst = GetDstIdOfSrcDef(inst, src);
  DstDesc& desc = RegData(def)->dsts[dst];
  if (desc.global) return;
  desc.global = true;
  AssignRangeId(def, dst);
}

// Physical registers keep their numbers. Behind them come the values that are read in other blocks, in the
// order in which they are read, then the others.
void RegisterAllocator::RenumberCurrentGroup() {
  context->rangeCount[group] = context->fixedCount[group];
  const SCRegType kind = TempKind(group);
  ListInsts([this](const SCInst* inst) { return RegData(inst)->touches[group]; });
  const auto forEachDst = [&](auto&& visit) {
    for (SCInst* inst : listed)
      for (uint32_t i = 0; i < inst->NumDsts(); ++i)
        if (const SCOperand* dst = inst->GetDstOperand(i); dst && dst->kind == kind) visit(inst, i);
  };
  forEachDst([](SCInst* inst, uint32_t i) { RegData(inst)->dsts[i].global = false; });
  for (SCInst* inst : listed)
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
      if (inst->GetSrcOperand(i)->kind == kind) AssignNewGlobalRange(inst, i);
  // What code for whole quads writes, waiting lanes see, too, and phis may be what they wait with: these take
  // part even if only their own block reads them.
  if (group == SCREGS_VECTOR && wholeQuadMode)
    forEachDst([&](SCInst* inst, uint32_t i) {
      if (RegData(inst)->dsts[i].global || !(inst->block->wholeQuad || inst->IsPhi())) return;
      RegData(inst)->dsts[i].global = true;
      AssignRangeId(inst, i);
    });
  globalCount = context->rangeCount[group];
  forEachDst([&](SCInst* inst, uint32_t i) {
    if (!RegData(inst)->dsts[i].global) AssignRangeId(inst, i);
  });
}

void RegisterAllocator::AllocateRangeInfoStorage() {
  RangeInfo& info = ranges[group];
  const uint32_t count = context->rangeCount[group];
  if (count > info.colors.capacity()) {
    const uint32_t room = count + count / 4;  // for the ranges that spilling adds
    info.colors.Reserve(room);
    info.forbidden.Reserve(room);
    info.related.Reserve(room);
  }
  info.colors.Assign(count, RegColor());
  info.forbidden.Assign(count, nullptr);
  info.related.Assign(count, nullptr);
  // The first ranges are the physical registers.
  for (uint32_t range = 0; range < context->fixedCount[group]; ++range)
    info.colors[range] = RegColor(static_cast<int32_t>(range));
}

BitSet& AllocationState::Forbidden(uint32_t range) {
  BitSet*& set = ranges[group].forbidden[range];
  if (!set) set = arena->New<BitSet>(arena, GetNumRegs(compiler, group));
  return *set;
}

}  // namespace sc
