// The graph: its blocks and edges.
#include "ilc/ir/cfg.h"

#include <algorithm>

namespace ilc {

// Makes the blocks of a shader's graph, links them and derives orders and estimates from them. The
// list of blocks and the edges are separate: the New functions place nothing in the list, and
// placing a block makes no edge. Whatever changes either one drops the cached order, which
// ReversePostOrder builds again on demand. Edge changes also keep the k-th input of a phi with the
// k-th predecessor. Entry and exit exist from the start, with ids 0 and 1 and no edge between
// them.
CFG::CFG(sc::CompilerBase* compiler, HwLimits* chip, sc::Arena* arena)
    : compiler(compiler),
      chip(chip),
      arena(arena),
      registers(this),
      literals(this),
      subroutines(arena),
      resources(arena),
      uavs(arena),
      immediateBuffer(arena),
      geometry(arena),
      inputUsages(arena),
      scratchSizes(arena),
      order_(arena) {
  entry = NewBlock(BlockKind::Entry);
  exit = NewBlock(BlockKind::Exit);
  entry->routine = exit->routine = entry;
  Append(entry);
  Append(exit);
}

// Ids are never given back, so numBlocks also counts removed blocks and bounds every id.
Block* CFG::NewBlock(BlockKind kind) { return arena->New<Block>(this, kind, numBlocks++, arena); }

// The path for a true condition becomes the header's successor 0. The else block stays null, and
// the edges to the footer are left to the caller.
Block* CFG::NewIf(IRInst* condition, IfRegion* outer) {
  auto* region = arena->New<IfRegion>();
  region->outer = outer;
  region->condition = condition;
  region->header = NewBlock(BlockKind::IfHeader);
  region->footer = NewBlock(BlockKind::IfFooter);
  region->thenBlock = NewBlock();
  region->header->ifRegion = region->footer->ifRegion = region;
  region->header->Append(condition);
  MakeEdge(region->header, region->thenBlock);
  return region->header;
}

// Makes no edges, neither into the body nor back from the footer.
Block* CFG::NewLoop(IRInst* start, LoopRegion* outer) {
  auto* region = arena->New<LoopRegion>();
  region->outer = outer;
  region->start = start;
  region->isWhile = start->op() == IrWhileStart;
  region->header = NewBlock(BlockKind::LoopHeader);
  region->footer = NewBlock(BlockKind::LoopFooter);
  region->postFooter = NewBlock(BlockKind::PostLoopFooter);
  region->header->loop = region->footer->loop = region->postFooter->loop = region;
  region->header->Append(start);
  return region->header;
}

Block* CFG::NewSubroutine(int32_t function) {
  auto* subroutine = arena->New<Subroutine>(arena);
  subroutine->function = function;
  // Read before the push below, so that it is the place that the subroutine gets.
  subroutine->index = static_cast<int32_t>(subroutines.size());
  subroutine->entry = NewBlock(BlockKind::SubrEntry);
  subroutine->exit = NewBlock(BlockKind::SubrExit);
  subroutine->entry->subroutine = subroutine->exit->subroutine = subroutine;
  subroutine->entry->routine = subroutine->exit->routine = subroutine->entry;
  subroutines.push_back(subroutine);
  return subroutine->entry;
}

Block* CFG::NewCall(Subroutine* callee) {
  Block* block = NewBlock(BlockKind::Call);
  block->subroutine = callee;
  callee->callers.push_back(block);
  return block;
}

void CFG::Append(Block* block) {
  blocks.Append(block);
  OrderChanged();
}

void CFG::InsertBefore(Block* position, Block* block) {
  // Qualified because Block's own InsertBefore, which takes instructions, hides that of the list
  // node.
  block->sc::DListNode::InsertBefore(position);
  OrderChanged();
}

void CFG::InsertAfter(Block* position, Block* block) {
  block->sc::DListNode::InsertAfter(position);
  OrderChanged();
}

void CFG::Remove(Block* block) {
  // Only for a call does the union hold a callee that lists this block.
  if (block->IsCall()) {
    sc::Vector<Block*>& callers = block->subroutine->callers;
    callers.RemoveAt(static_cast<uint32_t>(callers.Find(block)));
  }
  block->removed = true;
  block->sc::DListNode::Remove();
  OrderChanged();
}

namespace {

template <class Action>
void ForEachPhi(Block* block, Action&& action) {
  // Stops at the first other instruction, so it relies on phis standing first. The action must
  // leave the phi linked, as Next is asked afterwards.
  for (IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next()) action(phi);
}

}  // namespace

void CFG::MakeEdge(Block* from, Block* to) {
  // Two blocks share at most one edge here; asking again adds no second input to the phis.
  if (from->successors.Contains(to)) return;
  from->successors.push_back(to);
  to->predecessors.push_back(from);
  ForEachPhi(to, [](IRInst* phi) { phi->AddInput(); });
  OrderChanged();
}

void CFG::RemoveEdge(Block* from, Block* to) {
  const int successor = from->WhichSuccessor(to), predecessor = to->WhichPredecessor(from);
  if (successor < 0) return;
  from->successors.RemoveAt(static_cast<uint32_t>(successor));
  to->predecessors.RemoveAt(static_cast<uint32_t>(predecessor));
  // Predecessors count from 0 and phi inputs from 1: when predecessor 2 goes, input 3 goes with
  // it.
  ForEachPhi(to, [predecessor](IRInst* phi) { phi->RemoveInput(predecessor + 1); });
  OrderChanged();
}

// Overwrites both ends in place, so successors keep their numbers and the phis of `to` need no
// change. Phis in `first` would get no input for `from`. The path from `first` to `last` and the
// blocks' places in the list are the caller's work.
void CFG::SplitEdge(Block* from, Block* to, Block* first, Block* last) {
  const int successor = from->WhichSuccessor(to), predecessor = to->WhichPredecessor(from);
  assert(successor >= 0);
  from->successors[successor] = first;
  to->predecessors[predecessor] = last;
  first->predecessors.push_back(from);
  last->successors.push_back(to);
  OrderChanged();
}

void CFG::Splice(Block* block) {
  assert(block->predecessors.size() == 1 && block->successors.size() == 1);
  Block* from = block->predecessors[0];
  Block* to = block->successors[0];
  from->successors[from->WhichSuccessor(block)] = to;
  to->predecessors[to->WhichPredecessor(block)] = from;
  block->predecessors.clear();
  block->successors.clear();
  Remove(block);
}

void CFG::InsertLoad(IRInst* load) {
  lastLoad_ ? entry->InsertAfter(lastLoad_, load) : entry->Insert(load);
  // Only loads without inputs move the mark, so they stay together in front. If A and C have none
  // and B has one, inserting A, B, C gives A, C, B.
  if (load->NumInputs() == 0) lastLoad_ = load;
}

int32_t CFG::FindInputUsage(const InputUsage& usage) {
  uint32_t i = 0;
  while (i < inputUsages.size() &&
         (inputUsages[i].kind != usage.kind || inputUsages[i].vertex != usage.vertex ||
          inputUsages[i].element != usage.element))
    ++i;
  if (i == inputUsages.size()) inputUsages.push_back(usage);
  return static_cast<int32_t>(i) + 1;
}

// The result is the cached list itself, which is refilled in place by the first call after a
// change. Refilling stamps the blocks' `visit`, and so overwrites marks that a pass has set there.
const sc::Vector<Block*>& CFG::ReversePostOrder() {
  if (orderValid_) return order_;
  // A stack of its own: programs nest deeper than threads allow.
  struct Step {
    Block* block;
    uint32_t next;
  };
  sc::Vector<Step> path(arena);
  order_.clear();
  const uint32_t stamp = NewVisit();
  const auto walkFrom = [&](Block* root) {
    root->visit = stamp;
    path.push_back({root, 0});
    while (!path.empty()) {
      Step& step = path.back();
      if (step.next == step.block->successors.size()) {
        order_.push_back(step.block);
        path.pop_back();
        continue;
      }
      // The last successor first, so that the first one comes first in the end.
      Block* next = step.block->successors[step.block->successors.size() - ++step.next];
      if (next->visit == stamp) continue;
      // Marked when pushed, not when finished, so that a loop's back edge can't push it twice.
      next->visit = stamp;
      path.push_back({next, 0});
    }
  };
  // Walked backwards and before the program because the list is reversed in the end: the program's
  // blocks come first, then subroutine 0, 1 and so on.
  for (uint32_t i = subroutines.size(); i-- > 0;) walkFrom(subroutines[i]->entry);
  walkFrom(entry);
  std::reverse(order_.begin(), order_.end());
  orderValid_ = true;
  return order_;
}

// Regions nest in the order of the blocks. A loop's header runs as often as its body.
void CFG::ComputeLoopDepths() {
  int32_t depth = 0;
  for (Block* block : blocks) {
    // Counted up before the header gets its depth and down after the footer has its own, so both
    // count as inside; the post-loop footer lies outside.
    if (block->IsLoopHeader()) ++depth;
    block->loopDepth = depth;
    if (block->Is(BlockKind::LoopFooter)) --depth;
  }
}

// An if's paths run less often than what surrounds it.
void CFG::ComputeFrequencies() {
  constexpr int32_t kProgram = 4, kLoop = 2, kHighest = 24;
  ComputeLoopDepths();
  int32_t ifs = 0;
  for (Block* block : blocks) {
    // The other way round than for loops: an if's header and footer count as outside.
    if (block->IsIfFooter()) --ifs;
    // One loop and one if give 4 + 2 - 1 = 5. Five ifs without a loop give -1, which must become 0
    // before the cast makes it a huge number.
    block->frequency =
        static_cast<uint32_t>(std::clamp(kProgram + kLoop * block->loopDepth - ifs, 0, kHighest));
    if (block->IsIfHeader()) ++ifs;
  }
}

}  // namespace ilc
