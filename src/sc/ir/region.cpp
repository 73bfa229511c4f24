// What regions know about their blocks, and blocks about their regions.
#include "sc/ir/structure.h"

namespace sc {

// ---- regions ----

bool CFRegion::EnclosedIn(const CFRegion* region) const {
  // A region encloses itself. Null as the argument gives false, as the climb then runs past the
  // outermost region.
  const CFRegion* inner = this;
  while (inner && inner != region) inner = inner->parent;
  return inner != nullptr;
}

SCBlock* GetPreheader(const CFRegion* loop) {
  // Expects a header with two predecessors, the footer and the way in, in either order.
  SCBlock* first = loop->header->GetPredecessor(0);
  return first == loop->footer ? loop->header->GetPredecessor(1) : first;
}

WhileLoop* CFRegion::GetLoopAround() {
  // The search begins with the region itself, so a loop is its own loop around. Outside loops the
  // result is null.
  CFRegion* region = this;
  while (region && !region->IsWhileLoop()) region = region->parent;
  return static_cast<WhileLoop*>(region);
}

uint32_t CFRegion::LoopDepth() const {
  const WhileLoop* loop = const_cast<CFRegion*>(this)->GetLoopAround();
  return loop ? loop->depth : 0;
}

uint32_t WhileLoop::NumBreaks() const {
  uint32_t count = 0;
  for (const SCBlock* pred : exit->preds) {
    // Each edge into the exit counts once, whether it comes from a break_if region or from a block
    // that IsBreak accepts.
    const bool inBreakingIf = pred->region && pred->region->IsIfWithBreak();
    if (inBreakingIf || pred->IsBreak()) ++count;
  }
  return count;
}

// ---- what a block is in its region ----

bool SCBlock::IsFuncEntry() const { return region && region->IsFuncRegion() && region->header == this; }
bool SCBlock::IsFuncExit() const { return region && region->IsFuncRegion() && region->exit == this; }
const Vector<SCBlock*>& SCBlock::PhiPreds() const {
  // Calls aren't edges in preds, so phis in a function's entry take their sources by call site.
  return IsFuncEntry() ? region->AsFuncRegion()->callSites : preds;
}
bool SCBlock::IsMainEntry() const { return IsFuncEntry() && region->AsFuncRegion()->isMain; }
bool SCBlock::IsMainExit() const { return IsFuncExit() && region->AsFuncRegion()->isMain; }

bool SCBlock::IsLoopHeader() const { return region && region->IsWhileLoop() && region->header == this; }
bool SCBlock::IsLoopFooter() const { return region && region->IsWhileLoop() && region->footer == this; }
// The exit counts as part of the loop's region although it runs after the loop. Code that asks
// what lies inside must treat it apart, as GetLoopAround and ScalarHoldsIn below do.
bool SCBlock::IsPostLoopFooter() const { return region && region->IsWhileLoop() && region->exit == this; }

bool SCBlock::IsIfHeader() const { return region && region->IsIf() && region->header == this; }
bool SCBlock::IsIfFooter() const { return region && region->IsIf() && region->IfEnd() == this; }
SCBlock* SCBlock::GetElseStart() const { return IsIfHeader() ? GetSuccessor(1) : nullptr; }
bool SCBlock::IsElseStart() const {
  return region && region->IsIf() && region->header->GetSuccessor(1) == this;
}

bool SCBlock::IsBreak() const {
  // A block reached only from a loop header is no break, even if it leads to an exit.
  if (NumPreds() != 1 || GetPredecessor(0)->IsLoopHeader()) return false;
  for (const SCBlock* succ : succs)
    if (succ->IsPostLoopFooter()) return true;
  return false;
}

bool SCBlock::IsContinue() const {
  // Any block with an edge to a footer qualifies, the ordinary end of the body included.
  for (const SCBlock* succ : succs)
    if (succ->IsLoopFooter()) return true;
  return false;
}

uint32_t SCBlock::LoopDepth() const { return region ? region->LoopDepth() : 0; }

FuncRegion* SCBlock::GetOwningFunc() const {
  CFRegion* outer = region;
  while (outer && !outer->IsFuncRegion()) outer = outer->parent;
  return outer ? outer->AsFuncRegion() : nullptr;
}

CFRegion* SCBlock::GetRegionBehind() const {
  // The block that ends an if still belongs to it, but what follows lies in the parent.
  if (!region || region->IsFuncRegion() || region->IfEnd() != this) return region;
  return region->parent;
}

// ---- lanes and scalar registers ----

namespace {

const CFRegion* GetLoopAround(const SCBlock* block) {
  // For a loop's exit the search starts one level up, as the loop is over there.
  CFRegion* region = block->IsPostLoopFooter() ? block->region->parent : block->region;
  return region ? region->GetLoopAround() : nullptr;
}

// Without regions, lanes that take turns may write a register anew wherever others wait.
bool RunsBeforeLanesPart(const SCBlock* block) {
  if (block->IsFuncEntry()) return true;
  const SCBlock* pred = block->GetPredecessor(0);
  // Lanes can't have parted yet if the entry leads nowhere else and nothing else leads here. The
  // count is tested before pred is used.
  return block->NumPreds() == 1 && pred->NumSuccs() == 1 && pred->IsFuncEntry();
}

}  // namespace

bool ScalarHoldsIn(const SCBlock* written, const SCBlock* read) {
  if (!written || written == read) return true;
  // Without structure only a write ahead of the first branch is known to hold.
  if (!written->cfg->structured) return RunsBeforeLanesPart(written);
  const CFRegion* loop = GetLoopAround(written);
  // Lanes may leave a loop in different iterations, while later ones overwrite the scalar register
  // they share. A value written in a loop with exit B6 thus holds in an if or inner loop within
  // it, but not in B6 or behind. B6 needs its own test because EnclosedIn counts it as inside. The
  // reading block must have a region.
  return !loop || (read->region->EnclosedIn(loop) && read != loop->exit);
}

}  // namespace sc
