// Lets what a loop hands on to its next iteration take the register of the old value. Whoever still reads
// that moves before the instruction that makes the new one; else a copy, and often a branch, would stand at
// the loop's end.
#include "sc/core/compiler.h"
#include "sc/sched/sched.h"

namespace sc {
namespace {

constexpr int kFarthest = 32;

bool Reads(const SCInst* inst, const SCOperand* value) {
  for (const SCInst::src_desc& source : inst->Srcs())
    if (source.operand == value) return true;
  return false;
}

// True if the instruction only makes a value of others.
bool IsFree(const SCInst* inst) {
  const auto isTemp = [](const SCOperand* operand) {
    return operand && (operand->IsTemp() || operand->IsImmed());
  };
  for (const SCInst::src_desc& source : inst->Srcs())
    if (!isTemp(source.operand)) return false;
  return inst->IsAlu() && inst->IsVector() && !inst->WritesVCC() && inst->NumDsts() == 1 &&
         isTemp(inst->Dst()) && !inst->IsOptRestrictedByExecMask();
}

// True if the instruction may stand before `place`, which comes earlier in its block.
bool CanMoveBefore(const SCInst* inst, const SCInst* place) {
  if (!IsFree(inst)) return false;
  for (const SCInst* other = inst->Prev(); other; other = other->Prev()) {
    for (const SCOperand* result : other->Dsts())
      if (result && Reads(inst, result)) return false;
    if (other == place) return true;
  }
  return false;
}

void ReadEarlier(const SCInst* phi, SCInst* next) {
  int seen = 0;
  for (SCInst* inst = next->Next(); inst && ++seen < kFarthest;) {
    SCInst* behind = inst->Next();
    if (Reads(inst, phi->Dst())) {
      if (!CanMoveBefore(inst, next)) return;
      inst->block->Remove(inst);
      next->block->InsertBefore(next, inst);
    }
    inst = behind;
  }
}

}  // namespace

void ReadPhisEarly(SCCFG* cfg) {
  for (const SCBlock* block : cfg->blocks) {
    if (!block->IsLoopHeader()) continue;
    const int back = block->WhichPredecessor(block->region->footer);
    if (back < 0) continue;
    for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next()) {
      SCInst* next = phi->GetSrcDef(static_cast<uint32_t>(back));
      if (phi->Dst()->kind == SCREG_VTEMP && next && next->block && !next->IsPhi() &&
          next->block->region->EnclosedIn(block->region) && !Reads(next, phi->Dst()))
        ReadEarlier(phi, next);
    }
  }
}

}  // namespace sc
