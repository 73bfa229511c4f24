// The course of the analysis, and what follows it: layout, the tree of regions, structured branches.
#include <algorithm>
#include <cassert>
#include <utility>

#include "sc/brig/structure_analyzer.h"
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/ir/structure.h"

namespace sc {

StructureAnalyzer::StructureAnalyzer(SCCFG* cfg)
    : cfg_(cfg),
      compiler_(cfg->compiler),
      arena_(&cfg->compiler->passArena),
      loops_(arena_),
      roots_(arena_),
      sections_(arena_, 16),
      order_(arena_, 64) {}

bool StructureAnalyzer::Run(EarlierFlow* earlier) {
  const bool found = compiler_->OptFlagIsOn(SCFLAG_ANALYZE_STRUCTURE) && (Analyze() || AnalyzeAgain());
  found ? ReplaceIFs() : LeaveUnstructured();
  if (found && compiler_->OptFlagIsOn(SCFLAG_INDUCTION)) AddDummyLoopEdges();
  assert(!found || !compiler_->OptFlagIsOn(SCFLAG_INDUCTION) || LoopsLeaveByHeader(*cfg_));
  if (found && mostIfs_ > 0 && earlier) Describe(earlier);
  for (SCBlock* block : cfg_->blocks) {
    block->phaseData = nullptr;
    block->dom = {};
  }
  return found;
}

bool StructureAnalyzer::Analyze() {
  if (!BranchesOnlyByForks() || HasInfiniteLoop()) return false;
  Remember();
  for (SCBlock* block : cfg_->blocks) {
    block->phaseData = arena_->New<StructAnalData>();
    DataOf(block)->next = block;
    if (!block->IsFuncEntry() && !block->IsFuncExit()) block->region = nullptr;
  }
  FindBarriers();
  FindDominators(cfg_);
  const BlockDominators dominators(cfg_, false);
  for (FuncRegion* func : cfg_->functions) {
    func_ = func;
    if (!BuildLoopTree(dominators) || !NormalizeLoops() || !NormalizeIFs(roots_.back())) return false;
  }
  LayOut();
  return BuildRegionTree() && EdgesLeadForward();
}

// A loop with breaks that was written out has an if in an if for each of them. What is taken out of the ifs
// around it gets values by phis, one for each that is live there. In very large functions with many variables
// these would take longer than all the rest, so they are left without regions.
bool StructureAnalyzer::AnalyzeAgain() {
  constexpr uint32_t kMostBlocks = 10000;
  if (!isTooDeep_ || firstNewBlock_ > kMostBlocks) return false;
  uint32_t loops = 0;
  for (const SCBlock* block : cfg_->blocks)
    if (const LoopInfo* loop = LoopOf(block)) loops = std::max(loops, loop->depth);
  Restore();
  roots_.clear();
  sections_.clear();
  // The masks are for all loops around a block, with the ifs in each, and leave registers for other things.
  constexpr uint32_t kMostIfs = 20;
  const uint32_t left = kMostMasks - std::min(kMostMasks, kMasksOfLoop * loops);
  mostIfs_ = std::clamp(left / (loops + 1), 3u, kMostIfs + 1) - 1;
  return Analyze();
}

// ---- the graph as it was ----

void StructureAnalyzer::Remember() {
  firstNewBlock_ = cfg_->NumBlockIds();
  firstNewInst_ = compiler_->nextInstId;
  originals_ = arena_->NewArray<Original*>(firstNewBlock_);
  for (SCBlock* block : cfg_->blocks) {
    auto* original = originals_[block->id] = arena_->New<Original>(arena_);
    original->succs.Assign(block->succs);
    original->preds.Assign(block->preds);
    if (block->IsFork()) original->target = block->GetCFInst()->GetSrcOperand(1)->Label();
  }
}

void StructureAnalyzer::Restore() {
  if (!originals_) return;
  for (SCBlock* block : cfg_->blocks) {
    if (block->id < firstNewBlock_) {
      const Original& original = *originals_[block->id];
      block->succs.Assign(original.succs);
      block->preds.Assign(original.preds);
      if (block->IsFork())
        RetargetLabel(block, block->GetCFInst()->GetSrcOperand(1)->Label(), original.target);
      continue;
    }
    block->succs.clear();
    block->preds.clear();
    block->RemoveAndDelete();
  }
  compiler_->nextInstId = firstNewInst_;
}

void StructureAnalyzer::Describe(EarlierFlow* earlier) const {
  auto** preds = arena_->NewArray<const Vector<SCBlock*>*>(firstNewBlock_);
  auto** next = arena_->NewArray<const SCBlock*>(cfg_->NumBlockIds());
  for (const SCBlock* block : cfg_->blocks) {
    if (block->id < firstNewBlock_) preds[block->id] = &originals_[block->id]->preds;
    next[block->id] = DataOf(block)->next;
  }
  *earlier = {firstNewBlock_, preds, next};
}

// ---- what the analysis can't do ----

bool StructureAnalyzer::BranchesOnlyByForks() const {
  for (const SCBlock* block : cfg_->blocks)
    if (block->NumSuccs() > 1 && !(block->NumSuccs() == 2 && block->IsFork())) return false;
  return true;
}

bool StructureAnalyzer::HasInfiniteLoop() const {
  cfg_->NewVisit();
  Vector<SCBlock*> open(arena_, 64);
  for (FuncRegion* func : cfg_->functions) {
    func->exit->Visit();
    open.push_back(func->exit);
  }
  while (!open.empty())
    for (SCBlock* pred : open.pop_back()->preds)
      if (pred->VisitOnce()) open.push_back(pred);
  for (const SCBlock* block : cfg_->blocks)
    if (!block->IsVisited()) return true;
  return false;
}

// ---- blocks ----

int StructureAnalyzer::GetBreakSuccessor(const SCBlock* block) {
  for (int edge = 0; block->NumSuccs() == 2 && edge < 2; ++edge)
    if (LoopOf(block->GetSuccessor(edge)) != LoopOf(block)) return edge;
  return -1;
}

SCBlock* StructureAnalyzer::SkipLoop(SCBlock* block) {
  return block->IsLoopHeader() ? block->region->exit : block;
}

void StructureAnalyzer::InsertBlock(LoopInfo* loop, SCBlock* block) {
  loop->blocks.push_back(block);
  DataOf(block)->loop = loop;
}

// Blocks find their places in the layout later. The header of a loop that is still to be made has none yet.
SCBlock* StructureAnalyzer::NewBlock(LoopInfo* loop, const SCBlock* like) {
  SCBlock* block = cfg_->CreateBlockAtEnd();
  block->phaseData = arena_->New<StructAnalData>();
  block->location = like->location;
  if (loop) InsertBlock(loop, block);
  return block;
}

void StructureAnalyzer::RetargetLabel(SCBlock* block, const SCBlock* old, SCBlock* now) {
  SCInst* branch = block->IsFork() ? block->GetCFInst() : nullptr;
  if (branch && branch->GetSrcOperand(1)->Label() == old) branch->SetSrcLabel(1, now);
}

void StructureAnalyzer::MoveEdge(SCBlock* from, SCBlock* old, SCBlock* now) {
  MoveEdgeEnd(from, old, now);
  RetargetLabel(from, old, now);
}

SCBlock* StructureAnalyzer::NewBlockOnEdge(SCBlock* from, SCBlock* to, LoopInfo* loop) {
  SCBlock* block = NewBlock(loop, from);
  const int place = to->WhichPredecessor(from);
  MoveEdge(from, to, block);
  block->succs.push_back(to);
  to->preds.InsertAt(static_cast<uint32_t>(place), block);
  return block;
}

SCBlock* StructureAnalyzer::Gather(const Vector<SCBlock*>& preds, SCBlock* to, LoopInfo* loop) {
  SCBlock* block = NewBlock(loop, to);
  cfg_->NewVisit();
  for (SCBlock* pred : preds) {
    pred->Visit();
    pred->succs[pred->WhichSuccessor(to)] = block;
    RetargetLabel(pred, to, block);
    block->preds.push_back(pred);
  }
  uint32_t kept = 0;
  for (SCBlock* pred : to->preds)
    if (!pred->IsVisited()) to->preds[kept++] = pred;
  to->preds.Truncate(kept);
  AddEdge(block, to);
  return block;
}

// ---- lanes that meet and part again ----

// Lanes that come here are going to the part with this number.
SCOperand* StructureAnalyzer::Select(int32_t selector, SCBlock* block, uint32_t number, int32_t location) {
  SCInst* move = SCBuilder(compiler_).AtEnd(block).run(op::v_mov_b32, number);
  move->SetDstRegWithSize(0, SCREG_VTEMP, selector, 4);
  move->location = location;
  return move->Dst();
}

// Lanes that are going to this part, or to any other, branch off at the end of the block.
void StructureAnalyzer::Branch(SCBlock* block, SCOperand* selected, SCCmpCond cond, uint32_t number,
                               SCBlock* target, int32_t location) {
  SCBuilder b(compiler_);
  SCInst* test = b.AtEnd(block).cmp(op::v_cmp_u32, cond, number, selected);
  SCInst* fork = b.run(op::s_cbranch_fork, test);
  fork->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
  fork->SetSrcLabel(1, target);
  cfg_->AddToRootSet(fork);
  test->location = fork->location = location;
  AddEdge(block, target);
}

// ---- layout and regions ----

// Parts of an if or a loop stand together, breaks behind their branch.
void StructureAnalyzer::LayOut() {
  struct Place {
    const LoopInfo* loop;
    Vector<SCBlock*>* order;  // what is left, the next block last
  };
  Vector<Place> path(arena_);
  const auto enter = [&](const LoopInfo* loop) {
    auto* order = arena_->New<Vector<SCBlock*>>(arena_, loop->blocks.size());
    BuildPostOrderInRegion({loop->header, loop->end, 0}, order);
    path.push_back({loop, order});
  };
  DList<SCBlock> layout;
  const auto append = [&](SCBlock* block) {
    block->DListNode::Remove();
    layout.Append(block);
  };
  for (const LoopInfo* root : roots_) {
    enter(root);
    while (!path.empty()) {
      const auto [loop, order] = path.back();
      if (order->empty()) {
        path.pop_back();
        continue;
      }
      SCBlock* block = order->pop_back();
      if (LoopOf(block) != loop) {
        enter(LoopOf(block));
        continue;
      }
      append(block);
      const int edge = GetBreakSuccessor(block);
      if (edge >= 0) append(block->GetSuccessor(edge));
      if (block == loop->end && loop->exit) append(loop->exit);
    }
  }
  cfg_->blocks.Concat(layout);
}

uint32_t StructureAnalyzer::CountMasks(const CFRegion* region) {
  return region->IsFuncRegion() ? 0 : region->IsWhileLoop() ? kMasksOfLoop : 1;
}

// False when regions don't nest, or too deeply.
bool StructureAnalyzer::BuildRegionTree() {
  CFRegion* open = nullptr;
  uint32_t masks = 0;
  for (SCBlock* block : cfg_->blocks) {
    if (!block->region) block->region = open;
    CFRegion* region = block->region;
    if (!region) return false;
    if (region->header == block) {
      region->parent = open;
      open = region;
      masks += CountMasks(region);
    }
    isTooDeep_ = masks > kMostMasks;
    if (region != open || isTooDeep_) return false;
    if (region->IfEnd() == block) {
      open = region->parent;
      masks -= CountMasks(region);
    }
  }
  return !open;
}

bool StructureAnalyzer::EdgesLeadForward() const {
  uint32_t count = 0;
  for (const SCBlock* block : cfg_->blocks) DataOf(block)->number = ++count;
  for (const SCBlock* block : cfg_->blocks)
    for (const SCBlock* succ : block->succs)
      if (DataOf(succ)->number <= DataOf(block)->number &&
          !(block->IsLoopFooter() && block->region->header == succ))
        return false;
  return true;
}

// Exit edges of the headers that no lane takes. With them, what holds at a loop's header holds behind the
// loop.
void StructureAnalyzer::AddDummyLoopEdges() {
  for (SCBlock* block : cfg_->blocks) {
    if (!block->IsLoopHeader()) continue;
    SCBlock* exit = block->region->exit;
    SCBlock* between = NewBlock(LoopOf(block), block);
    between->DListNode::Remove();
    between->DListNode::InsertBefore(exit);
    between->region = block->region;
    AddEdge(block, between);
    AddEdge(between, exit);
    // Otherwise the selector would seem to come from before the loop.
    if (const LoopInfo* loop = LoopOf(block); loop->selector >= 0) Select(loop->selector, between, 0, -1);
  }
}

// Lanes that leave a loop take the first edge.
void StructureAnalyzer::ReplaceIFs() {
  for (SCBlock* block : cfg_->blocks) {
    if (!block->IsFork()) continue;
    const bool isSwapped = GetBreakSuccessor(block) == 1;
    if (isSwapped) std::swap(block->succs[0], block->succs[1]);
    SCInst* fork = block->GetCFInst();
    SCBuilder b(compiler_);
    SCInst* branch = b.Before(fork).run(isSwapped ? op::if_th_bit1 : op::if_th_bit0, SCSource(fork, 0));
    branch->location = fork->location;
    cfg_->AddToRootSet(branch);
    cfg_->RemoveFromRootSet(fork);
    block->Remove(fork);
  }
}

// Each function stands in reverse post order, its exit last.
void StructureAnalyzer::LeaveUnstructured() {
  Restore();
  DList<SCBlock> layout;
  for (FuncRegion* func : cfg_->functions) {
    order_.clear();
    BuildRegionPostOrder(false, func->header, func->exit, &order_);
    if (func->exit->IsVisited()) order_.RemoveAt(static_cast<uint32_t>(order_.Find(func->exit)));
    order_.InsertAt(0, func->exit);
    while (!order_.empty()) {
      SCBlock* block = order_.pop_back();
      block->region = func;
      block->DListNode::Remove();
      layout.Append(block);
    }
  }
  assert(cfg_->blocks.IsEmpty());
  cfg_->blocks.Concat(layout);
}

bool AnalyzeStructure(SCCFG* cfg, EarlierFlow* earlier) { return StructureAnalyzer(cfg).Run(earlier); }

}  // namespace sc
