// Makes blocks and edges from labels and branches.
#include "sc/brig/kernel_info.h"
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"

namespace sc {

namespace {

// Turns straight instruction lists into a control flow graph that holds only reachable blocks and
// has no critical edges. GraphBuilder cuts the lists at labels and jumps, records which block each
// label stands in, and then replaces label numbers by edges and block references. RemoveDeadBlocks
// walks from the main entry through edges and calls, and orders the functions on the way.
// SplitCriticalEdges comes last and works on the edges that are left.
class GraphBuilder {
 public:
  explicit GraphBuilder(SCCFG* cfg)
      : cfg_(cfg),
        labels_(&cfg->compiler->passArena),
        // At such places a debugger may stop.
        keepJumps_(cfg->compiler->EnableDebugSupport() && cfg->compiler->options.optLevel() == 0) {}

  void Run() {
    // All blocks must be cut before any edge is made, since a branch may name a label further
    // down. Labels go last: a block with nothing but its label still takes its location from it in
    // AddEdges.
    for (SCBlock* block : cfg_->blocks) Cut(block);
    for (SCBlock* block : cfg_->blocks)
      if (!block->IsFuncEntry() && !block->IsFuncExit()) AddEdges(block);
    for (SCBlock* block : cfg_->blocks)
      if (StartsWithLabel(block)) RemoveLabel(block->insts.First());
  }

 private:
  static bool StartsWithLabel(const SCBlock* block) {
    return block->HasInstructions() && block->insts.First()->Is(op::label);
  }

  void RemoveLabel(SCInst* label) {
    // A second source carries an unroll factor. It is filed under the block's id, as the label
    // itself won't survive.
    if (label->NumSrcs() > 1)
      cfg_->compiler->kernel->unrollFactors[label->block->id] = static_cast<int32_t>(label->GetSrcImmed(1));
    label->block->Remove(label);
  }

  // AddEdges only looks at the last instruction of a block, so whatever follows a jump has to
  // start a new one.
  static bool StartsBlock(const SCInst* inst, const SCInst* previous) {
    return inst->Is(op::label, op::s_cbranch_fork, op::fence, op::call) || previous->IsCF();
  }

  // The first piece stays in the old block and the rest moves out one by one. A label, a move, a
  // branch and another label make two blocks, the second starting at the second label. A leading
  // label cuts nothing, as there is no previous instruction.
  void Cut(SCBlock* block) {
    SCBlock* end = block;
    const SCInst* previous = nullptr;
    for (SCInst* inst : block->insts) {
      if (previous && StartsBlock(inst, previous)) {
        // Going behind the latest piece keeps the program's order, on which falling through to
        // Next() depends.
        end = cfg_->CreateBlockAfter(end);
        end->region = block->region;
      }
      if (end != block) {
        block->Remove(inst);
        end->Append(inst);
      }
      if (inst->Is(op::label)) labels_[inst->GetSrcOperand(0)->num] = end;
      previous = inst;
    }
  }

  SCBlock* Target(const SCInst* branch, uint32_t src) const {
    const auto label = static_cast<uint32_t>(branch->GetSrcOperand(src)->num);
    // A label that was never seen is either beyond the table or a null entry in it. The cast makes
    // negative numbers large, so the first test catches them, too.
    if (label >= labels_.size() || !labels_.begin()[label]) cfg_->compiler->Error(SCERR_UNDEFINED_LABEL);
    return labels_.begin()[label];
  }

  void AddEdges(SCBlock* block) {
    SCInst* last = block->insts.Last();
    if (last) block->location = last->location;
    if (last && last->Is(op::s_branch)) {
      AddEdge(block, Target(last, 0));
      RemoveJump(last);
      return;
    }
    // The way to the next block is added before that of a branch, and so is successor 0. SplitEdge
    // relies on this order.
    AddEdge(block, block->Next());
    if (last && last->Is(op::s_cbranch_fork)) AddBranch(last);
    if (last && last->Is(op::call)) AddCall(last);
  }

  // The edge tells the same.
  void RemoveJump(SCInst* jump) {
    if (keepJumps_) {
      SCInst* stop = MakeSCInst(cfg_->compiler, op::s_nop);
      stop->SetDstRegWithSize(0, SCREG_UNKNOWN, 0, 4);
      stop->SetSrcImmed(0, 0);
      stop->location = jump->location;
      jump->block->InsertBefore(jump, stop);
      // Nothing uses the result of the s_nop, so it must be a root to be kept.
      cfg_->AddToRootSet(stop);
    }
    jump->block->Remove(jump);
  }

  void AddBranch(SCInst* branch) {
    SCBlock* block = branch->block;
    SCBlock* target = Target(branch, 1);
    // A branch to the next block leads to the same place either way. That edge exists already, so
    // the branch goes instead of adding it twice.
    if (target != block->Next()) {
      AddEdge(block, target);
      branch->SetSrcLabel(1, target);
    } else {
      cfg_->RemoveFromRootSet(branch);
      block->Remove(branch);
    }
  }

  void AddCall(SCInst* call) {
    SCBlock* entry = Target(call, 0);
    // A call makes no edge to its callee. The block remembers the function, which is how
    // NextToVisit gets there.
    call->block->calledFunc = entry->region->AsFuncRegion();
    call->SetSrcLabel(0, entry);
  }

  SCCFG* cfg_;
  Vector<SCBlock*> labels_;  // where they stand, by number
  const bool keepJumps_;
};

// ---- unreachable code ----

SCBlock* NextToVisit(const SCBlock* block) {
  for (SCBlock* succ : block->succs)
    if (succ->VisitOnce()) return succ;
  SCBlock* callee = block->calledFunc ? block->calledFunc->header : nullptr;
  return callee && callee->VisitOnce() ? callee : nullptr;
}

// Visits all that the main program can reach. Appends the functions, each behind its callees. Their exits
// stay even if no path leads there.
void VisitLive(SCCFG* cfg, Vector<FuncRegion*>* functions) {
  cfg->NewVisit();
  Vector<SCBlock*> path(&cfg->compiler->passArena, 64);
  path.push_back(cfg->GetMainEntry());
  path.back()->Visit();
  while (!path.empty()) {
    SCBlock* block = path.back();
    // A block stays on the path until all behind it is done, callees included. If main calls f and
    // f calls g, the functions are appended as g, f, main.
    if (SCBlock* next = NextToVisit(block)) {
      path.push_back(next);
      continue;
    }
    if (block->IsFuncEntry()) {
      functions->push_back(block->region->AsFuncRegion());
      block->region->exit->Visit();
    }
    path.pop_back();
  }
}

void KeepVisited(Vector<SCBlock*>* blocks) {
  uint32_t kept = 0;
  for (SCBlock* block : *blocks)
    if (block->IsVisited()) blocks->begin()[kept++] = block;
  blocks->Truncate(kept);
}

void MoveLiveBlocks(const FuncRegion* func, DList<SCBlock>* live) {
  // Both this and next are read before a block moves, as appending it to the other list changes
  // its links.
  SCBlock* behind = func->exit->Next();
  for (SCBlock *block = func->header, *next; block != behind; block = next) {
    next = block->Next();
    if (!block->IsVisited()) continue;
    block->DListNode::Remove();
    live->Append(block);
    // Edges from dead blocks would otherwise count as predecessors when critical edges are sought.
    KeepVisited(&block->preds);
    if (block->calledFunc) AddCallEdge(block, block->calledFunc, -1);
  }
}

// A function that runs forever has no results.
void DropResults(SCBlock* exit) {
  SCInst* results = exit->insts.Last();
  if (!results || !results->Is(op::ret_values)) return;
  exit->cfg->RemoveFromRootSet(results);
  exit->Remove(results);
}

// The main program comes first, callees behind their callers.
void RemoveDeadBlocks(SCCFG* cfg) {
  Vector<FuncRegion*> functions(&cfg->compiler->passArena);
  VisitLive(cfg, &functions);
  DList<SCBlock> live;
  DList<FuncRegion> called;
  // Taking from the back turns the order of VisitLive round, which puts the main program first.
  while (!functions.empty()) {
    FuncRegion* func = functions.pop_back();
    MoveLiveBlocks(func, &live);
    // This test needs the predecessors that MoveLiveBlocks has filtered; a dead one would hide
    // that no path arrives.
    if (func->exit->preds.empty()) DropResults(func->exit);
    func->Remove();
    called.Append(func);
  }
  cfg->functions.Release();
  cfg->functions.Concat(called);
  for (SCBlock* dead : cfg->blocks) {
    // What remains in the list was never visited. Dead blocks may refer to each other, so their
    // edges are cleared before they are deleted.
    dead->succs.clear();
    dead->preds.clear();
    dead->RemoveAndDelete();
  }
  cfg->blocks.Concat(live);
}

// ---- critical edges ----

// Copies for a phi need a place that only this edge leads through.
void SplitEdge(SCBlock* to, uint32_t pred) {
  SCBlock* from = to->preds[pred];
  const int edge = from->WhichSuccessor(to);
  // Successor 0 is reached by falling through, so its new block must directly follow the start.
  // Other edges are reached by a branch, whose label is set to the new block below.
  SCBlock* mid = edge == 0 ? from->cfg->CreateBlockAfter(from) : from->cfg->CreateBlockBefore(to);
  mid->region = from->region;
  mid->location = from->location;
  mid->preds.push_back(from);
  mid->succs.push_back(to);
  // Replacing the entries in place keeps the other edges' positions, so the caller's loop over the
  // predecessors can go on.
  from->succs[edge] = mid;
  to->preds[pred] = mid;
  if (edge != 0) from->GetCFInst()->SetSrcLabel(1, mid);
}

void SplitCriticalEdges(SCCFG* cfg) {
  for (SCBlock* block : cfg->blocks)
    for (uint32_t i = 0; block->NumPreds() > 1 && i < block->NumPreds(); ++i)
      if (block->preds[i]->NumSuccs() > 1) SplitEdge(block, i);
}

}  // namespace

void BuildCFG(SCCFG* cfg) {
  GraphBuilder(cfg).Run();
  // Dead code goes first: a block that loses all but one predecessor has no critical edge left to
  // split.
  RemoveDeadBlocks(cfg);
  SplitCriticalEdges(cfg);
}

}  // namespace sc
