#pragma once
#include "sc/analysis/liveness.h"

namespace sc {

// How BuildLiveness does its work. See liveness.h for what an adapter has.
template <class Adapter>
class Liveness {
 public:
  explicit Liveness(Adapter& adapter) : adapter_(adapter), wholeQuadUnits_(adapter.WholeQuadUnits()) {}

  void Solve() {
    for (SCBlock* block : adapter_.Blocks()) FindLocalSets(block);
    if (wholeQuadUnits_) MarkRegions();
    // At first nobody knows what a successor needs. Later only those matter that changed.
    for (bool first = true; Sweep(first);) first = false;
    if (wholeQuadUnits_) return AddWholeQuadLiveness();
    for (SCBlock* block : adapter_.Blocks())
      if (const BlockLiveness* next = OnlySuccessor(block)) Sets(block).liveOut.Share(next->liveIn);
  }

 private:
  BlockLiveness& Sets(SCBlock* block) { return *adapter_.Sets(block); }

  // ---- inside a block ----

  bool IsWholeQuad(const SCInst* inst) const {
    return wholeQuadUnits_ && (inst->Has(SCINST_WHOLE_QUAD) || inst->block->wholeQuad);
  }

  void FindLocalSets(SCBlock* block) {
    adapter_.InitBlock(block);
    BlockLiveness& sets = Sets(block);
    const auto use = [&](uint32_t first, uint32_t count) {
      for (uint32_t unit = first; unit < first + count; ++unit)
        if (!sets.kill.Has(unit)) sets.liveIn.Add(unit);
    };
    const auto kill = [&](uint32_t first, uint32_t count) { sets.kill.AddRun(first, count); };
    const auto touch = [&](uint32_t first, uint32_t count) { wholeQuadUnits_->AddRun(first, count); };
    for (SCInst* inst : adapter_.Insts(block)) {
      if (inst->Has(SCINST_REMOVED)) continue;
      adapter_.VisitUses(inst, use);
      adapter_.VisitDefs(inst, kill);
      if (!IsWholeQuad(inst)) continue;
      adapter_.VisitUses(inst, touch);
      adapter_.VisitDefs(inst, touch);
    }
    adapter_.VisitPhiUses(block, use);
    if (wholeQuadUnits_) sets.wholeQuadIn.Copy(sets.liveIn);
  }

  // ---- between blocks ----

  // True when something changed.
  bool Sweep(bool first) {
    bool any = false;
    for (SCBlock* block : adapter_.Blocks()) {
      const bool changed = Update(block, first);
      Sets(block).changed = changed;
      any |= changed;
    }
    return any;
  }

  // What is live behind most blocks is what their one successor needs: they can do with its set. Null for
  // others.
  const BlockLiveness* OnlySuccessor(const SCBlock* block) const {
    const bool isOnly =
        block->succs.size() == 1 && (block->seqSuccs.empty() || !adapter_.FollowsSequencing());
    return isOnly && !wholeQuadUnits_ ? adapter_.Sets(block->succs[0]) : nullptr;
  }

  bool Update(SCBlock* block, bool first) {
    BlockLiveness& sets = Sets(block);
    if (const BlockLiveness* next = OnlySuccessor(block))
      return (first || next->changed) && next->liveIn.AddDifferenceTo(sets.liveIn, sets.kill);
    const bool merged =
        Merge(block, first, adapter_.FollowsSequencing(), &BlockLiveness::liveIn, sets.liveOut);
    const bool grew = merged && sets.liveOut.AddDifferenceTo(sets.liveIn, sets.kill);
    if (!wholeQuadUnits_) return grew;
    if (!IsInWholeQuadRegion(block)) {
      if (grew) sets.wholeQuadIn.Copy(sets.liveIn);
      return grew;
    }
    return (Merge(block, first, true, &BlockLiveness::wholeQuadIn, sets.wholeQuadOut) &&
            sets.wholeQuadOut.AddDifferenceTo(sets.wholeQuadIn, sets.kill)) ||
           grew;
  }

  // Adds what the successors need. False when there was none to look at.
  bool Merge(SCBlock* block, bool first, bool withSequencing, LiveSet BlockLiveness::*needed, LiveSet& into) {
    bool merged = false;
    const auto add = [&](SCBlock* succ) {
      const BlockLiveness* sets = adapter_.Sets(succ);
      if (!sets || !(first || sets->changed)) return;
      into |= sets->*needed;
      merged = true;
    };
    for (SCBlock* succ : block->succs) add(succ);
    if (withSequencing)
      for (SCBlock* succ : block->seqSuccs) add(succ);
    return merged;
  }

  // ---- code that runs with all lanes ----

  bool IsInWholeQuadRegion(SCBlock* block) {
    const BlockLiveness* header = block->region ? adapter_.Sets(block->region->header) : nullptr;
    return header && header->wholeQuad;
  }

  // Regions inside one that has such code count, too. Headers come before what is in their regions.
  void MarkRegions() {
    const Vector<SCBlock*>& blocks = adapter_.Blocks();
    for (uint32_t i = blocks.size(); i-- > 0;) {
      SCBlock* block = blocks[i];
      BlockLiveness& sets = Sets(block);
      sets.onSecondPath = IsOnSecondPath(block);
      const CFRegion* around =
          block->region && block->region->header == block ? block->region->parent : nullptr;
      if (around && !around->IsFuncRegion() && Sets(around->header).wholeQuad) sets.wholeQuad = true;
    }
  }

  // Follows the path back to the if's header as far as the next block that is known already.
  bool IsOnSecondPath(SCBlock* block) {
    const CFRegion* enclosing = FindEnclosingIf(block);
    if (!enclosing) return false;
    SCBlock* header = block->region->header;
    if (block->region != enclosing && block != header) return Sets(header).onSecondPath;
    SCBlock* before = block->GetPredecessor(0);
    if (block->IsLoopHeader() && before == block->region->footer) before = block->GetPredecessor(1);
    if (before == enclosing->header) return before->GetSuccessor(1) == block;
    for (const CFRegion* inner; before && (inner = FindEnclosingIf(before)) != enclosing;)
      before = inner ? inner->header : nullptr;
    return before && Sets(before).onSecondPath;
  }

  void AddWholeQuadLiveness() {
    for (SCBlock* block : adapter_.Blocks()) {
      BlockLiveness& sets = Sets(block);
      if (block->wholeQuad) {
        sets.liveIn |= sets.wholeQuadIn;
        sets.liveOut |= sets.wholeQuadOut;
      } else {
        sets.wholeQuadIn.AddCommonTo(sets.liveIn, *wholeQuadUnits_);
        sets.wholeQuadOut.AddCommonTo(sets.liveOut, *wholeQuadUnits_);
      }
    }
    for (SCBlock* block : adapter_.Blocks())
      if (block->wholeQuad) AddNeedsOfWaiting(block);
  }

  // The lanes of an if's first path wait while the wave runs the second, and those that have left a loop, or
  // one of its iterations, wait for the others. Calls visit(the block where they go on).
  template <class Visit>
  void ForEachEndOfWaiting(SCBlock* block, Visit&& visit) {
    bool onSecondPath;
    for (SCBlock* header = block; (header = FindEnclosingIfHeaderAndPath(header, &onSecondPath));)
      if (onSecondPath && adapter_.Sets(header->region->IfEnd())) visit(header->region->IfEnd());
    for (const CFRegion* region = block->region; region; region = region->parent) {
      if (!region->IsWhileLoop()) continue;
      for (SCBlock* end : {region->exit, FindEndOfIteration(region)})
        if (end != block && adapter_.Sets(end)) visit(end);
    }
  }

  // The footer, or the block before it that leaves the loop when only pixels are left that help others.
  static SCBlock* FindEndOfIteration(const CFRegion* loop) {
    SCBlock* before = loop->footer->GetPredecessor(0);
    return loop->footer->NumPreds() == 1 && HasSequencingEdge(before, loop->exit) ? before : loop->footer;
  }

  // What code for all lanes writes mustn't share a register with what waiting lanes need afterwards. They
  // have put their values into the registers of phis already.
  void AddNeedsOfWaiting(SCBlock* wholeQuad) {
    BlockLiveness& sets = Sets(wholeQuad);
    ForEachEndOfWaiting(wholeQuad, [&](SCBlock* end) {
      const auto need = [&](uint32_t first, uint32_t count) {
        sets.liveIn.AddRun(first, count);
        sets.liveOut.AddRun(first, count);
      };
      sets.liveIn |= Sets(end).liveIn;
      sets.liveOut |= Sets(end).liveIn;
      for (SCInst* inst : adapter_.Insts(end)) {
        if (!inst->IsPhi()) break;
        if (!inst->Has(SCINST_REMOVED)) adapter_.VisitDefs(inst, need);
      }
      Sets(end).wholeQuad = true;
      Sets(end).lanesWaited = true;
    });
  }

  SCBlock* FindEnclosingIfHeaderAndPath(SCBlock* block, bool* onSecondPath) {
    const CFRegion* enclosing = FindEnclosingIf(block);
    *onSecondPath = Sets(block).onSecondPath;
    return enclosing ? enclosing->header : nullptr;
  }

  Adapter& adapter_;
  LiveSet* wholeQuadUnits_;
};

template <class Adapter>
void BuildLiveness(Adapter& adapter) {
  Liveness<Adapter>(adapter).Solve();
}

}  // namespace sc
