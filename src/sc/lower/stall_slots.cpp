// A branch on EXEC waits until EXEC is written. Meanwhile the instructions behind it may as well run.

#include "sc/lower/latepasses.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// The block into which the wave runs when it doesn't branch, if nobody else comes there.
SCBlock* FindOwnNext(const SCBlock* block, const Vector<uint32_t>& labels) {
  SCBlock* next = block->Next();
  while (next && !next->HasInstructions() && labels[next->id] == 0) next = next->Next();
  return next && labels[next->id] == 0 ? next : nullptr;
}

// Does nothing when no lane is active.
bool CanRunWithoutLanes(const SCInst* inst) { return inst->IsVector() && inst->IsAlu() && !WritesExec(inst); }

}  // namespace

void FillStallSlots(SCCFG* cfg) {
  const Vector<uint32_t>& labels = *CountLabels(cfg);
  for (SCBlock* block : cfg->blocks.Reversed()) {
    SCInst* branch = block->GetCFInst();
    if (!branch || !branch->Is(op::s_cbranch_execz) || !branch->Prev() || !WritesExec(branch->Prev()))
      continue;
    SCBlock* next = FindOwnNext(block, labels);
    for (int slots = branch->Prev()->IsVector() ? 5 : 1; next && slots > 0; --slots) {
      SCInst* inst = next->GetFirstAfterPhis();
      if (!inst || !CanRunWithoutLanes(inst)) break;
      next->Remove(inst);
      block->InsertBefore(branch, inst);
    }
  }
}

}  // namespace sc
