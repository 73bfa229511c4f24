// Finds out whether a loop waits for what atomic operations find, as for a lock, or for what it stores
// itself. Helper lanes do neither.
#include <utility>

#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"

namespace sc {
namespace {

// Goes back from the conditions on which lanes leave the loop to all that they were made of.
class EndFinder {
 public:
  EndFinder(const WhileLoop* loop, bool hasAtomics, Vector<const WhileLoop*>* seenFor)
      : loop_(loop), hasAtomics_(hasAtomics), open_(seenFor->arena()), seenFor_(*seenFor) {}

  bool FindsPixelsOnly() {
    AddConditions(loop_->exit, loop_);
    while (!open_.empty()) {
      const SCInst* inst = open_.pop_back();
      // Functions may have some. Whole quads take part in derivatives.
      if ((inst->IsAtomic() && !inst->Is(op::ds_swizzle_b32)) || (inst->Is(op::call) && hasAtomics_))
        return true;
      if (inst->IsStore() && !WritesScratch(inst)) return true;
      for (const SCInst::src_desc& src : inst->Srcs())
        if (src.operand && (!IsMemoryToken(src.operand->kind) || ChangesInLoop(src.operand)))
          Add(src.operand->Def());
      if (inst->IsPhi()) AddConditionsOf(inst->block);
    }
    return false;
  }

 private:
  static bool WritesScratch(const SCInst* store) {
    for (const SCOperand* dst : store->Dsts())
      if (dst && dst->kind == SCMEM_SCRATCH) return true;
    return false;
  }

  bool ChangesInLoop(const SCOperand* memory) const {
    if (memory->kind == SCMEM_VALIDMASK || !memory->Def()) return false;
    const CFRegion* region = memory->Def()->block->region;
    while (region && region != loop_) region = region->parent;
    return region != nullptr;
  }

  void Add(const SCInst* inst) {
    if (inst && std::exchange(seenFor_[inst->id], loop_) != loop_) open_.push_back(inst);
  }

  // Adds the branches that decide which values phis have: from where lanes come to their block, and how often
  // loops around it have run.
  void AddConditionsOf(const SCBlock* phis) {
    AddConditions(phis, loop_);
    for (const CFRegion* region = phis->region; region && region != loop_; region = region->parent)
      if (region->IsWhileLoop()) AddConditions(region->exit, region);
  }

  // Adds the branches by which lanes come to a block, up to that of the outermost region.
  void AddConditions(const SCBlock* block, const CFRegion* outermost) {
    for (const SCBlock* pred : block->preds)
      for (const CFRegion* region = pred->region; region;
           region = region == outermost ? nullptr : region->parent)
        Add(region->header->GetCFInst());
  }

  const WhileLoop* loop_;
  const bool hasAtomics_;
  Vector<const SCInst*> open_;
  Vector<const WhileLoop*>& seenFor_;
};

}  // namespace

bool EndsByPixelsOnly(const WhileLoop* loop, bool hasAtomics, Vector<const WhileLoop*>* seenFor) {
  return EndFinder(loop, hasAtomics, seenFor).FindsPixelsOnly();
}

}  // namespace sc
