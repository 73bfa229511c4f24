#pragma once
#include "sc/regalloc/records.h"

// Copies by which single instructions get the registers that they demand.
namespace sc {

// Copies what source `src` reads into a new temporary of a kind, before or after the instruction.
SCInst* CopySource(CompilerBase* compiler, SCInst* inst, uint32_t src, SCRegType kind, bool before);
// Lets the instruction write a new temporary, and a copy behind it the former operand.
SCInst* CopyDestination(CompilerBase* compiler, SCInst* inst, uint32_t dst);
// Lets the copy that was made last stand at the start of a block.
void MoveToStart(SCInst* copy, SCBlock* block);

void ConstrainDstToPhysical(CompilerBase* compiler, SCInst* inst, uint32_t dst, RegGroup group, int32_t reg);
void ConstrainSrcToPhysical(CompilerBase* compiler, SCInst* inst, uint32_t src, RegGroup group, int32_t reg);
void ConstrainDstSrcSame(CompilerBase* compiler, SCInst* inst, uint32_t src);
void ConstrainDstSrcDifferent(CompilerBase* compiler, SCInst* inst, uint32_t src);
void ZeroDstRegister(CompilerBase* compiler, SCInst* inst);
// Lets a copy that has no other use keep its source alive.
void KeepAlive(SCInst* copy);

// ---- phis ----

// Lets every input be read by a copy at the end of its block.
void TransformPhi(CompilerBase* compiler, SCInst* phi);
// Branches that may have to jump far need scalar registers. A phi in the block that they lead to keeps the
// same ones free for all of them. Null when there is no such branch.
SCInst* InsertBranchPhi(CompilerBase* compiler, SCBlock* block);
void AssignBranchRegister(SCBlock* block);

// ---- where a destination has to lie ----

// What a destination's rule comes to.
struct Constraint {
  bool constrained = false;
  bool required = false;
  RegColor color;      // where it has to lie; none while its source has no register
  int32_t range = -1;  // the source's first; -1 for a physical register
  uint32_t dwords = 0;
};

// `colorOf(range)` says where a range lies.
template <class ColorOf>
Constraint RegConstraint(const CompilerBase* compiler, const SCInst* inst, uint32_t dst, RegGroup group,
                         ColorOf&& colorOf) {
  const DstDesc& desc = RegData(inst)->dsts[dst];
  Constraint constraint;
  constraint.required = desc.rule == SCRULE_PHYSICAL || desc.rule == SCRULE_SAME_AS_SRC;
  if (desc.rule == SCRULE_PHYSICAL) {
    constraint.constrained = true;
    constraint.color.reg = static_cast<int16_t>(desc.arg);
  } else if (desc.rule != SCRULE_FREE) {
    constraint.range = GetSrcRangeId(compiler, inst, desc.arg, group);
    constraint.constrained = constraint.range >= 0;
    constraint.dwords = inst->GetSrcDwordSize(desc.arg);
    if (constraint.constrained) constraint.color = colorOf(static_cast<uint32_t>(constraint.range));
  }
  return constraint;
}

}  // namespace sc
