#pragma once
#include "sc/analysis/liveness.h"
#include "sc/core/hash.h"

namespace sc {

// Serves BuildLiveness with the scalar or the vector registers of a function that is not yet allocated. A
// unit is one 32-bit register. Physical registers are units by their numbers; behind them come the values
// that are read outside their block or by phis. Other values have units only if `all` is set.
class StandaloneLivenessAdapter {
 public:
  static constexpr uint32_t kNoUnit = 0xffffffff;

  StandaloneLivenessAdapter(Arena* arena, FuncRegion* func, bool scalars, bool all = false);

  // The first of an operand's units, or kNoUnit.
  uint32_t FirstUnit(const SCOperand* operand) const;

  // ---- for BuildLiveness ----

  Arena* arena() { return arena_; }
  uint32_t NumUnits() { return physicalUnits_ + valueUnits_; }
  bool FollowsSequencing() { return scalars_; }
  LiveSet* WholeQuadUnits() { return wholeQuadUnits_; }
  const Vector<SCBlock*>& Blocks() { return blocks_; }
  BlockLiveness* Sets(SCBlock* block) { return sets_.Lookup(block); }
  void InitBlock(SCBlock* block) { sets_.Insert(block, arena_->New<BlockLiveness>(arena_, NumUnits())); }
  const DList<SCInst>& Insts(SCBlock* block) { return block->insts; }

  template <class Use>
  void VisitUses(const SCInst* inst, Use&& use) const {
    for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) VisitSource(inst, i, use);
  }
  template <class Def>
  void VisitDefs(const SCInst* inst, Def&& def) const {
    for (const SCOperand* dst : inst->Dsts())
      if (const uint32_t first = FirstUnit(dst); first != kNoUnit) def(first, dst->DwordSize());
  }
  template <class Use>
  void VisitPhiUses(SCBlock* block, Use&& use) const {
    for (SCBlock* succ : block->succs) {
      const SCInst* phi = succ->insts.First();
      if (!phi || !phi->IsPhi()) continue;
      const auto edge = static_cast<uint32_t>(succ->WhichPredecessor(block));
      for (; phi && phi->IsPhi(); phi = phi->Next()) VisitSource(phi, edge, use);
    }
  }

 private:
  template <class Use>
  void VisitSource(const SCInst* inst, uint32_t i, Use&& use) const {
    const uint32_t first = FirstUnit(inst->GetSrcOperand(i));
    if (first != kNoUnit) use(first + inst->GetSrcSubLoc(i) / 4, inst->GetSrcDwordSize(i));
  }

  bool IsTracked(const SCOperand* operand) const;
  void NumberAllOperands();
  void FindGlobalRanges(const SCInst* inst);
  void NumberPhysical(const SCOperand* operand);

  Arena* arena_;
  bool scalars_;
  bool all_;
  Vector<SCBlock*> blocks_;
  InternalAssociatedList<const SCBlock*, BlockLiveness*> sets_;
  InternalAssociatedList<const SCOperand*, uint32_t> values_;  // their first units, counted from 1 on
  uint32_t physicalUnits_ = 0;
  uint32_t valueUnits_ = 0;
  LiveSet* wholeQuadUnits_ = nullptr;
};

}  // namespace sc
