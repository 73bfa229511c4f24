// Finds out whether a loop waits for what atomic operations find, as for a lock. Lanes without a pixel never
// get it.

#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// Goes back from the conditions on which lanes leave the loop to all that they were made of.
class EndFinder {
 public:
  explicit EndFinder(const WhileLoop* loop)
      : loop_(loop),
        open_(&loop->header->cfg->compiler->passArena),
        seen_(&loop->header->cfg->compiler->passArena) {}

  bool FindsAtomics() {
    AddConditions(loop_->exit);
    while (!open_.empty()) {
      const SCInst* inst = open_.pop_back();
      // Functions may have some. Whole quads take part in derivatives.
      if ((inst->IsAtomic() && !inst->Is(op::ds_swizzle_b32)) || inst->Is(op::call)) return true;
      for (const SCInst::src_desc& src : inst->Srcs())
        if (src.operand && !IsMemoryToken(src.operand->kind)) Add(src.operand->Def());
      if (inst->IsPhi()) AddConditions(inst->block);
    }
    return false;
  }

 private:
  void Add(const SCInst* inst) {
    if (!inst || seen_[static_cast<uint32_t>(inst->id)]) return;
    seen_[static_cast<uint32_t>(inst->id)] = true;
    open_.push_back(inst);
  }

  // Those that decide from where lanes come to the block.
  void AddConditions(const SCBlock* block) {
    for (const SCBlock* pred : block->preds)
      for (const CFRegion* region = pred->region; region; region = region == loop_ ? nullptr : region->parent)
        Add(region->header->GetCFInst());
  }

  const WhileLoop* loop_;
  Vector<const SCInst*> open_;
  Vector<bool> seen_;
};

}  // namespace

bool EndsByAtomics(const WhileLoop* loop) { return EndFinder(loop).FindsAtomics(); }

}  // namespace sc
