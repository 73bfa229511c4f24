// Finds the loops with a single exit edge, which is taken when a counter has come to its end.

#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// Goes on over empty blocks; the last one may be anything.
SCBlock* SkipEmptyBlocks(SCBlock* block, const SCBlock* end) {
  while (block && block != end && !block->HasInstructions() && block->NumSuccs() == 1 && !block->IsBreak())
    block = block->GetSuccessor(0);
  return block;
}

// What a loop doesn't change: constants, and what is known before it.
bool IsInvariant(const SCInst* inst, uint32_t src, const WhileLoop* loop) {
  const SCInst* def = inst->GetSrcDef(src);
  return inst->SrcIsImmed(src) || (def && def->block && !def->block->region->EnclosedIn(loop));
}

bool IsPhiOf(const SCInst* def, const WhileLoop* loop) {
  return def && def->IsPhi() && def->block == loop->header && def->NumSrcs() == 2;
}

// Counts a value of the loop's header up or down.
bool IsLoopInductionUpdate(const SCInst* step, const WhileLoop* loop) {
  if (!step || step->NumSrcs() < 2) return false;
  const auto counts = [&](uint32_t phi) {
    const SCInst* def = step->GetSrcDef(phi);
    return IsPhiOf(def, loop) && def->GetSrcDef(1) == step && IsInvariant(step, 1 - phi, loop);
  };
  if (step->Is(op::s_add_i32, op::v_add_i32)) return counts(0) || counts(1);
  if (step->Is(op::v_sub_i32)) return counts(0);
  return step->Is(op::v_subrev_i32) && counts(1);
}

bool IsCounter(const SCInst* def, const WhileLoop* loop) {
  return IsLoopInductionUpdate(def, loop) ||
         (IsPhiOf(def, loop) && IsLoopInductionUpdate(def->GetSrcDef(1), loop));
}

bool ComparesCounter(const SCInst* compare, const WhileLoop* loop) {
  if (!compare || !compare->IsCmp() || compare->NumSrcs() < 2) return false;
  if (compare->cond == SCCMP_F || compare->cond == SCCMP_EQ || compare->cond == SCCMP_NE) return false;
  for (uint32_t i : {0u, 1u})
    if (IsCounter(compare->GetSrcDef(i), loop) && IsInvariant(compare, 1 - i, loop)) return true;
  return false;
}

// The first block behind the loop's own ones, when only one edge leads there.
SCBlock* FindFirstTest(const WhileLoop* loop) {
  SCBlock* block = loop->header;
  while (block->region == loop && block != loop->footer) {
    if (block->NumSuccs() != 1) return nullptr;
    block = block->GetSuccessor(0);
  }
  return block;
}

}  // namespace

bool CheckForSimpleSingleExitLoop(const WhileLoop* loop) {
  if (loop->HasContinue() || loop->exit->NumPreds() != 1) return false;
  SCBlock* test = FindFirstTest(loop);
  if (!test || !test->region->IsIfWithBreak() || test->region->header != test) return false;
  const SCInst* branch = test->insts.Last();
  if (!branch || !test->HasOneInst() || !IsForLanes(branch)) return false;
  if (!ComparesCounter(branch->GetSrcDef(0), loop)) return false;
  const SCBlock* stay = test->region->footer;
  const SCBlock* out = SkipEmptyBlocks(test->GetSuccessor(0), stay);
  return out->IsBreak() && !out->HasInstructions() && SkipEmptyBlocks(test->GetSuccessor(1), stay) == stay;
}

}  // namespace sc
