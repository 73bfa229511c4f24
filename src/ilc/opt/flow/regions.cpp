// Removal of regions and blocks.
#include "ilc/opt/flow/regions.h"

#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

void KillAll(Block* block) {
  for (IRInst* inst : block->insts) inst->Kill();
}

// Removes the call's values from the phis at the entry of what it calls.
void ForgetCall(Block* call) {
  const Subroutine* callee = call->subroutine;
  // Phi inputs count from 1 in the order of callers: the call at index 1 feeds input 2. So the
  // call must still be among the callers here.
  const int input = callee->callers.Find(call) + 1;
  for (IRInst* phi = callee->entry->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
    phi->RemoveInput(input);
}

// Sorts blocks into three kinds: reached ones, ends of reached regions, and dead ones. An end that
// no path reaches, as behind an if whose two paths both leave, is emptied but kept, because its
// region still points to it.
class UnreachableRemover {
 public:
  explicit UnreachableRemover(CFG* cfg)
      : cfg_(cfg),
        reached_(&cfg->compiler->passArena, cfg->numBlocks),
        isEnd_(&cfg->compiler->passArena, cfg->numBlocks),
        open_(&cfg->compiler->passArena, 64) {}

  void Run() {
    Reach(cfg_->entry);
    // Functions are roots of their own, whether or not a reached block calls them.
    for (const Subroutine* subroutine : cfg_->subroutines) Reach(subroutine->entry);
    // The last first: then the inputs that a phi loses are mostly its last ones.
    for (Block *block = cfg_->blocks.Last(), *next; block; block = next) {
      next = block->Prev();
      if (!IsReached(block)) Detach(block);
    }
    for (Block* block : cfg_->blocks)
      if (IsDead(block)) cfg_->Remove(block);
  }

 private:
  bool IsReached(const Block* block) const { return reached_[block->id]; }
  bool IsDead(const Block* block) const { return !reached_[block->id] && !isEnd_[block->id]; }

  void Reach(Block* root) {
    for (open_.push_back(root); !open_.empty();) {
      Block* block = open_.pop_back();
      if (IsReached(block)) continue;
      reached_[block->id] = true;
      for (Block* end : EndsOf(block).blocks)
        if (end) isEnd_[end->id] = true;
      for (Block* successor : block->successors) open_.push_back(successor);
    }
  }

  struct Ends {
    Block* blocks[2];
  };
  Ends EndsOf(const Block* header) const {
    switch (header->kind) {
      case BlockKind::Entry:
        return {{cfg_->exit, nullptr}};
      case BlockKind::SubrEntry:
        return {{header->subroutine->exit, nullptr}};
      case BlockKind::IfHeader:
        return {{header->ifRegion->footer, nullptr}};
      case BlockKind::LoopHeader:
        return {{header->loop->footer, header->loop->postFooter}};
      case BlockKind::JumpTableHeader:
        return {{header->table->footer, nullptr}};
      default:
        return {};
    }
  }

  // Phis forget what came from there.
  void Detach(Block* block) {
    KillAll(block);
    // Backwards, as RemoveEdge shortens the list.
    for (uint32_t i = block->successors.size(); i-- > 0;) {
      Block* successor = block->successors[i];
      // Between an unreached end and a successor that stays, the edge is kept and the phi input
      // becomes null. IfFlattener and IfMerger refuse ifs whose phis have such inputs.
      if (IsDead(block) || IsDead(successor))
        cfg_->RemoveEdge(block, successor);
      else
        ForgetInputs(successor, successor->WhichPredecessor(block) + 1);
    }
    if (!block->IsCall() || !IsDead(block)) return;
    ForgetCall(block);
    cfg_->Remove(block);
  }
  static void ForgetInputs(Block* block, int edge) {
    for (IRInst* phi = block->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next())
      phi->SetParm(edge, nullptr);
  }

  CFG* const cfg_;
  sc::Vector<bool> reached_;  // by block id
  sc::Vector<bool> isEnd_;
  sc::Vector<Block*> open_;
};

}  // namespace

// Blocks and edges are the caller's work: RemoveIf and IfFlattener first cut out the paths and
// lead the header straight to the footer, as a plain block can't branch.
void DissolveIf(IfRegion* region) {
  region->condition->Kill();
  for (Block* block : {region->header, region->footer}) {
    block->kind = BlockKind::Simple;
    block->ifRegion = nullptr;
  }
}

void DissolveLoop(LoopRegion* region) {
  region->start->Kill();
  for (Block* block : {region->header, region->footer, region->postFooter}) {
    block->kind = BlockKind::Simple;
    block->loop = nullptr;
  }
}

void RemoveBlocks(Block* first, Block* last) {
  // The range includes both ends, in list order. With nothing between a header and its footer,
  // first is the footer and last the header, so end equals first and nothing is removed.
  Block* const end = last->Next();
  for (Block* block = first; block != end;) {
    Block* next = block->Next();
    KillAll(block);
    if (block->IsCall()) ForgetCall(block);
    while (!block->successors.empty()) block->cfg->RemoveEdge(block, block->successors[0]);
    while (!block->predecessors.empty()) block->cfg->RemoveEdge(block->predecessors[0], block);
    block->cfg->Remove(block);
    block = next;
  }
}

void RemoveUnreachable(CFG* cfg) {
  UnreachableRemover(cfg).Run();
  // A phi that has lost inputs may have nothing left to choose.
  if (cfg->inSsa) RemoveUselessPhis(cfg);
}

// Rebuilds the links to outer regions and the counts in one walk. This relies on regions being
// properly nested in the block list, so passes that move blocks must keep them so.
void UpdateRegions(CFG* cfg) {
  IfRegion* innermostIf = nullptr;
  LoopRegion* loop = nullptr;
  for (Block* block : cfg->blocks) {
    switch (block->kind) {
      case BlockKind::IfHeader:
        block->ifRegion->outer = innermostIf;
        innermostIf = block->ifRegion;
        if (loop) ++loop->ifDepth;
        break;
      case BlockKind::IfFooter:
        innermostIf = block->ifRegion->outer;
        if (loop) --loop->ifDepth;
        break;
      case BlockKind::LoopHeader:
        block->loop->outer = loop;
        loop = block->loop;
        // During the walk ifDepth is the number of ifs open within this loop; those around it
        // don't count. A break inside two ifs of its loop gets 2.
        loop->numBreaks = loop->numContinues = loop->ifDepth = 0;
        break;
      case BlockKind::PostLoopFooter:
        loop = loop->outer;
        break;
      case BlockKind::Break:
      case BlockKind::Continue:
        ++(block->Is(BlockKind::Break) ? block->loop->numBreaks : block->loop->numContinues);
        block->ifDepth = block->loop->ifDepth;
        break;
      default:
        break;
    }
  }
}

}  // namespace ilc
