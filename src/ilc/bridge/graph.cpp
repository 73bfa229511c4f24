// Blocks, edges and regions. The program's own blocks tell where each region begins and ends.
#include "ilc/bridge/graph.h"

#include "sc/analysis/dominators.h"
#include "sc/ir/builder.h"
#include "sc/ir/structure.h"

namespace ilc {

using namespace sc;

namespace {

// Where the region ends that a block begins; null for all others.
Block* EndOf(const Block* header, const CFG& il) {
  switch (header->kind) {
    case BlockKind::Entry:
      return il.exit;
    case BlockKind::SubrEntry:
      return header->subroutine->exit;
    case BlockKind::IfHeader:
      return header->ifRegion->footer;
    case BlockKind::LoopHeader:
      return header->loop->postFooter;
    case BlockKind::JumpTableHeader:
      return header->table->footer;
    default:
      return nullptr;
  }
}

// Calls `enter(header)` and `leave(end)` for each region, and `visit` for each block between the two.
template <class Enter, class Leave, class Visit>
void WalkRegions(const Vector<Block*>& layout, const CFG& il, Enter&& enter, Leave&& leave, Visit&& visit) {
  Vector<const Block*> open(&il.compiler->passArena, 16);
  for (Block* block : layout) {
    if (EndOf(block, il)) {
      open.push_back(block);
      enter(block);
    }
    if (open.empty()) il.compiler->Error(SCERR_INTERNAL);
    visit(block);
    if (EndOf(open.back(), il) != block) continue;
    leave(block);
    open.pop_back();
  }
  if (!open.empty()) il.compiler->Error(SCERR_INTERNAL);
}

bool LeavesIteration(const Block* block) {
  return block->Is(BlockKind::Break) || block->Is(BlockKind::Continue);
}

// One block is enough for a side of an if and its break, and where the other side leaves, for what is left of
// the if.
bool IsOneWith(const Block* before, const Block* block) {
  return before && before->Is(BlockKind::Simple) && before->successors.size() == 1 &&
         block->predecessors.size() == 1 && block->predecessors.begin()[0] == before &&
         (block->Is(BlockKind::Break) ||
          (block->Is(BlockKind::IfFooter) && block->ifRegion->elseBlock == before));
}

}  // namespace

BlockMap::BlockMap(CFG* il, SCCFG* graph)
    : il_(il),
      graph_(graph),
      arena_(&il->compiler->passArena),
      reached_(arena_, il->numBlocks),
      kept_(arena_, il->numBlocks),
      leaves_(arena_, il->numBlocks),
      layout_(arena_, il->numBlocks),
      order_(arena_, il->numBlocks),
      blocks_(arena_, il->numBlocks),
      origins_(arena_, il->numBlocks),
      tests_(arena_),
      countTests_(arena_) {
  FindReached();
  LayOut();
  MarkLeavingIfs();
  CreateBlocks();
  CreateRegions();
  CreateEdges();
  LeadToEnds();
  if (il->compiler->OptFlagIsOn(SCFLAG_INDUCTION)) AddHeaderExits();
  SplitCriticalEdges();
  FindDominators(graph_);
  graph_->structured = true;
}

int BlockMap::WhichPredecessor(const Block* block, const SCBlock* pred) const {
  const Block* origin = origins_[pred->id];
  return origin ? block->WhichPredecessor(origin) : -1;
}

// ---- which blocks there are ----

void BlockMap::FindReached() {
  Vector<Block*> open(arena_, 64);
  const auto reach = [&](Block* block) {
    if (reached_[block->id]) return;
    reached_[block->id] = kept_[block->id] = true;
    open.push_back(block);
  };
  for (reach(il_->entry); !open.empty();) {
    const Block* block = open.pop_back();
    for (Block* successor : block->successors) reach(successor);
    if (block->IsCall()) reach(block->subroutine->entry);
    if (const Block* end = EndOf(block, *il_)) kept_[end->id] = true;
    if (block->IsLoopHeader()) kept_[block->loop->footer->id] = true;
  }
  for (Block* block : il_->ReversePostOrder())
    if (reached_.Get(block->id)) order_.push_back(block);
}

// A subroutine follows when the last of its callers stands.
void BlockMap::LayOut() {
  Vector<uint32_t> missing(arena_);  // callers, by subroutine
  bool inSubroutine = false;
  for (Block* block : il_->blocks) {
    inSubroutine |= block->IsSubrEntry();
    const bool isKept = kept_.Get(block->id);
    if (isKept && !inSubroutine) layout_.push_back(block);
    if (isKept && block->IsCall()) ++missing[block->subroutine->index];
    inSubroutine &= !block->Is(BlockKind::SubrExit);
  }
  for (uint32_t i = 0; i < layout_.size(); ++i) {
    if (!layout_[i]->IsCall()) continue;
    const Subroutine& callee = *layout_[i]->subroutine;
    if (--missing[callee.index] != 0) continue;
    for (Block* block = callee.entry; block != callee.exit->Next(); block = block->Next())
      if (kept_.Get(block->id)) layout_.push_back(block);
  }
  // One that calls itself, at whatever distance, never got its turn.
  for (const uint32_t callers : missing)
    if (callers != 0) il_->compiler->Error(SCERR_BAD_PROGRAM);
}

void BlockMap::MarkLeavingIfs() {
  Vector<const Block*> open(arena_, 16);
  WalkRegions(
      layout_, *il_, [&](const Block* header) { open.push_back(header); },
      [&](const Block*) { open.pop_back(); },
      [&](const Block* block) {
        if (!LeavesIteration(block)) return;
        for (uint32_t i = open.size(); i-- > 0 && !open[i]->IsLoopHeader();) {
          if (leaves_[open[i]->id]) break;
          leaves_[open[i]->id] = true;
        }
      });
}

void BlockMap::CreateBlocks() {
  const Block* before = nullptr;
  for (const Block* block : layout_) {
    SCBlock* created = IsOneWith(before, block) ? Of(before) : graph_->CreateBlockAtEnd();
    blocks_[block->id] = created;
    origins_[created->id] = before = block;
  }
}

// ---- regions ----

CFRegion* BlockMap::NewRegion(const Block* header, CFRegion* around) {
  Arena* arena = &graph_->compiler->irArena;
  SCBlock* first = Of(header);
  SCBlock* end = Of(EndOf(header, *il_));
  switch (header->kind) {
    case BlockKind::LoopHeader: {
      auto* loop = arena->New<WhileLoop>(first, end, Of(header->loop->footer), around->LoopDepth() + 1);
      constexpr int32_t kNoWish = 0, kByIterations = -1;
      if (const int32_t wish = header->loop->unrollFactor; wish != kNoWish)
        loop->unrollFactor = wish == kByIterations ? WhileLoop::kUnrollFully : wish;
      return loop;
    }
    case BlockKind::IfHeader:
      if (leaves_.Get(header->id)) return arena->New<IfWithBreak>(first, end);
      return arena->New<IfThenElse>(first, end);
    case BlockKind::JumpTableHeader: {
      auto* table = arena->New<JumpTableRegion>(arena, first, end);
      for (int32_t offset : header->table->offsets) table->targetOffsets.push_back(offset);
      return table;
    }
    default: {
      auto* func = arena->New<FuncRegion>(arena, first, end);
      func->isMain = header == il_->entry;
      graph_->functions.Append(func);
      return func;
    }
  }
}

void BlockMap::CreateRegions() {
  CFRegion* around = nullptr;
  WalkRegions(
      layout_, *il_,
      [&](const Block* header) {
        CFRegion* region = NewRegion(header, around);
        region->parent = around;
        around = region;
      },
      [&](const Block*) { around = around->parent; },
      [&](const Block* block) { Of(block)->region = around; });
}

// ---- edges ----

SCBlock* BlockMap::NewBlockOnEdge(SCBlock* from, SCBlock* to, bool afterFrom) {
  SCBlock* between = CreateBlockOnEdge(from, to, afterFrom);
  origins_[between->id] = origins_.Get(from->id);
  return between;
}

// Both sides of an if have a block, where copies for phis can stand, unless the other one leaves.
void BlockMap::CreateIfEdge(const Block* header, Block* to, bool isElse) {
  SCBlock* from = Of(header);
  AddEdge(from, Of(to));
  const bool otherLeaves = isElse && leaves_.Get(header->id) && to->predecessors.size() == 1;
  if (to == header->ifRegion->footer && !otherLeaves) NewBlockOnEdge(from, Of(to), !isElse);
}

// Whether a loop runs a known number of times, and ends in no other way.
bool BlockMap::CountsOnly(const Block* header) const {
  if (!header->IsLoopHeader() || header->successors.size() != 2 ||
      !il_->compiler->OptFlagIsOn(SCFLAG_INDUCTION))
    return false;
  constexpr int32_t kMostCounted = 4095;  // that anybody counts
  const LoopRegion* loop = header->loop;
  const Block* behind = header->successors.begin()[1];
  Konst count;
  return loop->start && loop->start->op() == IrLoopStart &&
         SrcIsDuplicatedConst(loop->start, 1, kWriteAll, &count) &&
         static_cast<int32_t>(count.value) <= kMostCounted && loop->footer->predecessors.size() == 1 &&
         loop->postFooter->predecessors.size() == 1 &&
         (behind == loop->postFooter || behind->insts.IsEmpty());
}

// Gives a counted loop the shape of others that somebody may unroll: a break at the start of each iteration,
// and an edge out of the header.
void BlockMap::CreateCountTest(const Block* header) {
  SCBlock* first = Of(header);
  SCBlock* test = countTests_[header->id] = graph_->CreateBlockAfter(first);
  SCBlock* leave = graph_->CreateBlockAfter(test);
  SCBlock* stay = graph_->CreateBlockAfter(leave);
  auto* region = graph_->compiler->irArena.New<IfWithBreak>(test, stay);
  region->parent = first->region;
  for (SCBlock* block : {test, leave, stay}) block->region = region;
  AddEdge(first, test);
  AddEdge(test, leave);
  AddEdge(test, stay);
  AddEdge(leave, first->region->exit);
  AddEdge(stay, Of(header->successors.begin()[0]));
  AddEdge(first, Of(header->successors.begin()[1]));
  origins_[leave->id] = header->loop->postFooter->predecessors.begin()[0];
}

void BlockMap::CreateEdges() {
  for (Block* block : layout_) {
    if (CountsOnly(block)) {
      CreateCountTest(block);
      continue;
    }
    if (block->IsIfHeader()) {
      const IfRegion* region = block->ifRegion;
      const bool hasElse = region->elseBlock && region->elseBlock != region->footer;
      CreateIfEdge(block, region->thenBlock, false);
      CreateIfEdge(block, hasElse ? region->elseBlock : region->footer, true);
      continue;
    }
    for (const Block* successor : block->successors)
      if (Of(successor) && Of(successor) != Of(block)) AddEdge(Of(block), Of(successor));
    // A program that never gets there may lack the way back.
    if (block->Is(BlockKind::LoopFooter) && block->successors.empty())
      AddEdge(Of(block), Of(block->loop->header));
  }
  for (const Subroutine* subroutine : il_->subroutines)
    for (const Block* call : subroutine->callers)
      if (Of(call)) AddCallEdge(Of(call), Of(subroutine->entry)->region->AsFuncRegion(), -1);
}

namespace {

// Where the lanes go on that come to the end of what a region holds.
SCBlock* EndOfBody(const CFRegion* region) {
  return region->IsWhileLoop() ? region->footer : region->IfEnd();
}

}  // namespace

// All paths through a region come to its end, and the lanes that leave a loop do so out of an if.
void BlockMap::LeadToEnds() {
  for (SCBlock* block : graph_->blocks)
    if (block->succs.empty() && !block->IsFuncExit()) AddEdge(block, EndOfBody(block->GetRegionBehind()));
  for (SCBlock* block : graph_->blocks) {
    const Block* origin = origins_.Get(block->id);
    if (origin && origin->Is(BlockKind::Break) && block->region->IsWhileLoop())
      LeaveByTest(block, block->region->footer);
    else if (block->preds.empty() && !block->IsFuncEntry())
      ReachEnd(block);
  }
}

// In front of it, the layout has the block that ought to lead there.
void BlockMap::ReachEnd(SCBlock* end) {
  SCBlock* before = end->Prev();
  if (!before->IsLoopFooter()) return LeaveByTest(before, end);
  SCBlock* header = before->region->header;  // of an infinite loop
  AddEdge(header, end);
  tests_.push_back(header);
}

void BlockMap::LeaveByTest(SCBlock* jump, SCBlock* end) {
  const Block* origin = origins_.Get(jump->id);
  if (!origin || !LeavesIteration(origin)) graph_->compiler->Error(SCERR_INTERNAL);
  NewBlockOnEdge(jump, jump->GetSuccessor(0), true);
  SCBlock* stay = graph_->CreateBlockAfter(jump->Next());
  AddEdge(jump, stay);
  AddEdge(stay, end);
  auto* region = graph_->compiler->irArena.New<IfWithBreak>(jump, stay);
  region->parent = jump->region;
  for (SCBlock* block : {jump, jump->Next(), stay}) block->region = region;
  tests_.push_back(jump);
}

// Whoever counts the iterations of a loop wants its header to lead out of it, too, though no lane takes that
// edge (docs/sc-ir.md). It is of use where one break is the only way out.
void BlockMap::AddHeaderExits() {
  for (SCBlock* header : graph_->blocks) {
    const WhileLoop* loop = header->IsLoopHeader() ? header->region->AsWhileLoop() : nullptr;
    const IfWithBreak* test = loop && header->NumSuccs() == 1 ? FindOnlyBreak(loop) : nullptr;
    if (!test || tests_.Find(test->header) >= 0) continue;
    SCBlock* between = graph_->CreateBlockBefore(loop->exit);
    between->region = header->region;
    AddEdge(header, between);
    AddEdge(between, loop->exit);
  }
}

void BlockMap::SplitCriticalEdges() {
  for (SCBlock* block : graph_->blocks) {
    for (uint32_t i = 0; block->NumPreds() > 1 && i < block->NumPreds(); ++i) {
      SCBlock* pred = block->preds[i];
      if (pred->NumSuccs() > 1) NewBlockOnEdge(pred, block, pred->GetSuccessor(0) == block);
    }
  }
}

void BlockMap::AppendTests() {
  SCBuilder b(graph_->compiler);
  for (SCBlock* block : tests_) {
    SCInst* test = b.AtEnd(block).run(op::if_wv_u32, 0, 0);
    test->cond = SCCMP_EQ;
    graph_->AddToRootSet(test);
  }
}

}  // namespace ilc
