// Finds loops, and gives each one entry edge and one exit edge.
#include "sc/brig/kernel_info.h"
#include "sc/brig/structure_analyzer.h"
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"

namespace sc {

// ---- the tree of loops ----

void LoopInfo::InsertChildLoop(LoopInfo* child) {
  if (child->parent == this) return;
  child->parent = this;
  child->outer = this;
  (lastChild ? lastChild->next : firstChild) = child;
  lastChild = child;
}

// The outermost loop so far that holds a block; null when none does.
LoopInfo* StructureAnalyzer::LoopAncestor(const SCBlock* block) {
  LoopInfo* loop = LoopOf(block);
  while (loop && loop->outer) {
    if (loop->outer->outer) loop->outer = loop->outer->outer;
    loop = loop->outer;
  }
  return loop;
}

// A loop holds what leads to its ends without passing its header.
LoopInfo* StructureAnalyzer::MakeLoop(SCBlock* header, const Vector<SCBlock*>& ends) {
  auto* loop = arena_->New<LoopInfo>(arena_, header);
  InsertBlock(loop, header);
  Vector<SCBlock*> open(arena_, 16);
  const auto include = [&](SCBlock* block) {
    LoopInfo* inner = LoopAncestor(block);
    if (inner == loop) return;
    if (inner) {
      loop->InsertChildLoop(inner);
      open.push_back(inner->header);
    } else {
      InsertBlock(loop, block);
      open.push_back(block);
    }
  };
  for (SCBlock* end : ends) include(end);
  while (!open.empty())
    for (SCBlock* pred : open.pop_back()->preds) include(pred);
  loops_.push_back(loop);
  return loop;
}

// Callees stand behind their callers.
void StructureAnalyzer::FindBarriers() {
  bool found = false;  // in the function
  for (SCBlock* block = cfg_->blocks.Last(); block; block = block->Prev()) {
    bool* hasBarrier = &DataOf(block)->hasBarrier;
    for (const SCInst* inst : block->insts) *hasBarrier |= inst->IsBarrier();
    if (block->calledFunc) *hasBarrier |= DataOf(block->calledFunc->header)->hasBarrier;
    found |= *hasBarrier;
    if (!block->IsFuncEntry()) continue;
    *hasBarrier = found;
    found = false;
  }
}

// Takes out the ends to which a barrier in the loop leads.
void StructureAnalyzer::MoveEndsBehindBarriers(SCBlock* header, Vector<SCBlock*>* ends,
                                               Vector<SCBlock*>* behind) {
  Vector<SCBlock*> loop(arena_, 16);
  cfg_->NewVisit();
  header->Visit();
  loop.push_back(header);
  for (SCBlock* end : *ends)
    if (end->VisitOnce()) loop.push_back(end);
  for (uint32_t i = 1; i < loop.size(); ++i)
    for (SCBlock* pred : loop[i]->preds)
      if (pred->VisitOnce()) loop.push_back(pred);

  Vector<SCBlock*> open(arena_, 16);
  const auto mark = [&](SCBlock* block) {
    if (DataOf(block)->behindBarrierIn == header) return;
    DataOf(block)->behindBarrierIn = header;
    open.push_back(block);
  };
  for (SCBlock* block : loop)
    if (DataOf(block)->hasBarrier) mark(block);
  while (!open.empty())
    for (SCBlock* succ : open.pop_back()->succs)
      if (succ != header && succ->IsVisited()) mark(succ);

  uint32_t kept = 0;
  for (SCBlock* end : *ends)
    if (DataOf(end)->behindBarrierIn == header)
      behind->push_back(end);
    else
      (*ends)[kept++] = end;
  ends->Truncate(kept);
}

// False when a loop has several entries.
//
// In `again: ...; if (x) goto again; barrier; ...; if (y) goto again;` the first way back gets a loop of its
// own, as lanes that are done with its rounds have to wait for the others before the barrier. Ways back that
// all lead past a barrier share a loop: an `if` at the end of its body has two.
bool StructureAnalyzer::BuildLoopTree(const BlockDominators& dominators) {
  if (func_->exit->preds.empty()) return false;
  loops_.clear();
  Vector<SCBlock*> order(arena_, 64);
  BuildRegionPostOrder(false, func_->header, func_->exit, &order);
  for (uint32_t i = 0; i < order.size(); ++i) DataOf(order[i])->postOrder = i;

  const bool hasBarrier = DataOf(func_->header)->hasBarrier;
  Vector<SCBlock*> ends(arena_), endsBehind(arena_), others(arena_);
  for (SCBlock* header : order) {
    for (Vector<SCBlock*>* preds : {&ends, &endsBehind, &others}) preds->clear();
    for (SCBlock* pred : header->preds) {
      const bool leadsBack = DataOf(pred)->postOrder <= DataOf(header)->postOrder;
      if (leadsBack && (pred == header || !dominators.Dominates(header, pred))) return false;
      (leadsBack ? ends : others).push_back(pred);
    }
    if (hasBarrier && ends.size() > 1) MoveEndsBehindBarriers(header, &ends, &endsBehind);
    if (!ends.empty()) MakeLoop(header, ends);
    if (endsBehind.empty()) continue;
    if (!ends.empty()) {
      for (SCBlock* end : endsBehind) others.push_back(end);
      header = Gather(others, header, nullptr);
    }
    MakeLoop(header, endsBehind);
  }
  ends.clear();
  ends.push_back(func_->exit);
  LoopInfo* root = MakeLoop(func_->header, ends);
  root->end = func_->exit;
  roots_.push_back(root);
  return true;
}

// ---- one entry edge ----

// Makes the header an empty block with two predecessors, the second of which is the loop's end.
void StructureAnalyzer::NormalizeHeader(LoopInfo* loop) {
  SCBlock* first = loop->header;
  if (compiler_->kernel) loop->unrollFactor = compiler_->kernel->unrollFactors.Get(first->id);
  Vector<SCBlock*> inside(arena_);
  Vector<SCBlock*> outside(arena_);
  for (SCBlock* pred : first->preds) (LoopOf(pred) == loop ? inside : outside).push_back(pred);
  SCBlock* before = outside.size() > 1 ? Gather(outside, first, loop->parent) : outside[0];
  loop->end = inside.size() > 1 ? Gather(inside, first, loop) : inside[0];
  loop->header = NewBlockOnEdge(before, first, loop);
  DataOf(loop->header)->next = DataOf(first)->next;
  MoveEdge(loop->end, first, loop->header);
}

// ---- one exit edge ----

bool StructureAnalyzer::NormalizeExits(LoopInfo* loop) {
  Vector<SCBlock*> branches(arena_);
  SCBlock* primary = nullptr;
  for (SCBlock* block : loop->blocks) {
    const int edge = GetBreakSuccessor(block);
    if (edge < 0) continue;
    branches.push_back(block);
    if (!primary && LoopOf(block->GetSuccessor(edge)) == loop->parent) primary = block;
  }
  if (!primary) return false;
  GatherExits(loop, primary, branches);
  return true;
}

// Behind the loop, lanes go where they would have gone by themselves. Each break but the first leaves its
// number in a register.
void StructureAnalyzer::GatherExits(LoopInfo* loop, SCBlock* primary, const Vector<SCBlock*>& branches) {
  LoopInfo* around = loop->parent;
  SCBlock* target = primary->GetSuccessor(GetBreakSuccessor(primary));
  SCBlock* between = NewBlockOnEdge(primary, target, around);
  DataOf(between)->next = DataOf(target)->next;
  loop->exit = NewBlockOnEdge(between, target, around);
  if (branches.size() == 1) return;

  loop->selector = compiler_->NewTemp(SCREG_VTEMP);
  SCOperand* selected = Select(loop->selector, between, 0, primary->GetCFInst()->location);

  SCBlock* last = loop->exit;
  uint32_t number = 0;
  for (SCBlock* block : branches) {
    if (block == primary) continue;
    const int32_t location = block->GetCFInst()->location;
    SCBlock* other = block->GetSuccessor(GetBreakSuccessor(block));
    SCBlock* leave = NewBlock(around, block);
    DataOf(leave)->next = DataOf(other)->next;
    Select(loop->selector, leave, ++number, location);
    MoveEdge(block, other, leave);
    AddEdge(leave, loop->exit);

    last = NewBlockOnEdge(last, target, around);
    Branch(last, selected, SCCMP_EQ, number, other, location);
  }
}

void StructureAnalyzer::NormalizeEnd(LoopInfo* loop) {
  if (loop->end->HasInstructions()) loop->end = NewBlockOnEdge(loop->end, loop->header, loop);
}

// Inner loops come first: where they lead is what the outer ones have to put in order.
bool StructureAnalyzer::NormalizeLoops() {
  const uint32_t count = loops_.size() - 1;  // without the root
  // An edge out of many loops is gathered anew by each of them, so deep nests are turned away at once.
  for (uint32_t i = count; i-- > 0;) {
    loops_[i]->depth = loops_[i]->parent->depth + 1;
    if (loops_[i]->depth > kMostMasks) return false;
  }
  for (uint32_t i = 0; i < count; ++i) NormalizeHeader(loops_[i]);
  for (uint32_t i = 0; i < count; ++i)
    if (!NormalizeExits(loops_[i])) return false;
  for (uint32_t i = 0; i < count; ++i) NormalizeEnd(loops_[i]);
  for (uint32_t i = count; i-- > 0;) BuildWhileLoopRegion(loops_[i]);
  return true;
}

void StructureAnalyzer::BuildWhileLoopRegion(LoopInfo* loop) {
  auto* region = compiler_->irArena.New<WhileLoop>(loop->header, loop->exit, loop->end, loop->depth);
  if (loop->unrollFactor != 0) region->unrollFactor = loop->unrollFactor;
  for (SCBlock* block : {loop->header, loop->end, loop->exit}) block->region = region;
}

}  // namespace sc
