// Removes the blocks that value numbering found to be never run, and the functions that only they called.
#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"

namespace sc {
namespace {

bool Runs(const SCBlock* block) {
  const auto* flag = block->Data<BlockExecuteFlag>();
  return !flag || flag->executed;
}

// What happens to a region hangs on it: an if whose branch is decided dissolves, and a loop may have to stay
// as it is.
enum class Fate : uint8_t { None, Dissolve, Keep };
struct RegionFate : CFRegionPhaseData {
  explicit RegionFate(Fate fate) : fate(fate) {}
  Fate fate;
};

class UnreachableBlocks {
 public:
  explicit UnreachableBlocks(SCCFG* cfg)
      : cfg_(cfg), arena_(&cfg->compiler->passArena), marked_(arena_), uncalled_(arena_) {}

  bool Run() {
    bool removed = false;
    if (FindLoopsToKeep()) {
      for (SCBlock* block : cfg_->blocks) removed |= Visit(block);
    }
    while (!uncalled_.empty()) RemoveFunction(uncalled_.pop_back());
    for (CFRegion* region : marked_) region->phaseData = nullptr;
    return removed;
  }

 private:
  static Fate FateOf(const CFRegion* region) {
    const auto* fate = region->Data<RegionFate>();
    return fate ? fate->fate : Fate::None;
  }
  void SetFate(CFRegion* region, Fate fate) {
    if (!region->phaseData) marked_.push_back(region);
    region->phaseData = arena_->New<RegionFate>(fate);
  }

  // Lanes leave loops by breaks and meet again behind them. That needs all blocks of a loop when a break is
  // always taken, or when nobody ever goes back. False when a loop never ends: what follows it must stay
  // then.
  bool FindLoopsToKeep() {
    for (const SCBlock* block : cfg_->blocks) {
      CFRegion* region = block->region;
      if (region->header != block || !Runs(block)) continue;
      if (region->IsWhileLoop() && !Runs(region->exit)) return false;
      if (region->IsWhileLoop() && !Runs(region->footer)) SetFate(region, Fate::Keep);
      if (region->IsIfWithBreak() && !Runs(region->footer)) SetFate(region->GetLoopAround(), Fate::Keep);
    }
    return true;
  }

  static bool IsKept(const SCBlock* block) {
    for (const CFRegion* region = block->region; region; region = region->parent)
      if (FateOf(region) == Fate::Keep) return true;
    return false;
  }

  bool Visit(SCBlock* block) {
    if (block->region->header == block) block->region->parent = FindLasting(block->region->parent);
    if (IsKept(block)) return false;
    if (block->IsIfHeader() && Runs(block)) Decide(block);
    block->region = FindLasting(block->region);
    block->nonResidential &= block->region->IsIf();
    if (Runs(block)) return false;
    Remove(block);
    return true;
  }

  static CFRegion* FindLasting(CFRegion* region) {
    while (region && FateOf(region) == Fate::Dissolve) region = region->parent;
    return region;
  }

  void Decide(SCBlock* header) {
    bool decided = false;
    for (const SCBlock* succ : header->succs) decided |= !Runs(succ);
    if (!decided) return;
    SetFate(header->region, Fate::Dissolve);
    if (SCInst* branch = header->GetCFInst()) branch->RemoveAndDelete();
  }

  static void RemoveEdgeTo(SCBlock* to, int pred) {
    for (SCInst* phi = to->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
      phi->RemoveSrcOperand(static_cast<uint32_t>(pred));
  }

  void Remove(SCBlock* block) {
    if (FuncRegion* callee = block->calledFunc) {
      const int pred = callee->callSites.Find(block);
      RemoveEdgeTo(callee->header, pred);
      callee->callSites.RemoveAt(static_cast<uint32_t>(pred));
      if (callee->callSites.empty()) uncalled_.push_back(callee);
    }
    while (!block->preds.empty()) RemoveEdge(block->preds.back(), block);
    while (!block->succs.empty()) {
      SCBlock* succ = block->succs.back();
      if (succ->NumPreds() > 1) RemoveEdgeTo(succ, succ->WhichPredecessor(block));
      RemoveEdge(block, succ);
    }
    block->RemoveAndDelete();
  }

  // A function that nobody calls can't stay: what it needs of registers and scratch memory is provided by way
  // of its callers.
  void RemoveFunction(FuncRegion* func) {
    const SCBlock* end = func->exit->Next();
    for (SCBlock* block = func->header; block != end;) Remove(std::exchange(block, block->Next()));
    func->Remove();
  }

  SCCFG* const cfg_;
  Arena* const arena_;
  Vector<CFRegion*> marked_;
  Vector<FuncRegion*> uncalled_;  // have lost their last call
};

}  // namespace

bool RemoveUnreachableBlocks(SCCFG* cfg) { return cfg->structured && UnreachableBlocks(cfg).Run(); }

}  // namespace sc
