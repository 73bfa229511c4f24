#pragma once
#include "sc/core/live_set.h"
#include "sc/ir/cfg.h"

// Which values are needed where, found by walking the blocks of a function backwards until nothing changes.
// What a value is, the adapter says: BuildLiveness serves the register allocator's ranges, its spill slots,
// and the registers of a program that is not yet allocated.
namespace sc {

// What the solver finds for a block.
struct BlockLiveness {
  BlockLiveness(Arena* arena, uint32_t units)
      : liveIn(arena, units),
        liveOut(arena, units),
        kill(arena, units),
        wholeQuadIn(arena, units),
        wholeQuadOut(arena, units) {}

  LiveSet liveIn;
  LiveSet liveOut;
  LiveSet kill;  // written in the block
  // What code needs that runs with all lanes. Used while the adapter tracks such code.
  LiveSet wholeQuadIn;
  LiveSet wholeQuadOut;
  bool wholeQuad = false;  // the region that the block heads has such code; an adapter may know that before
  bool onSecondPath = false;  // of the if around it, through the header's successor 1; for such code only
  bool lanesWaited = false;   // while code for all lanes ran; they go on here
  bool changed = false;       // more was live at its start when the solver last looked
};

// An adapter has:
//
//   bool FollowsSequencing();                scalar values live along sequencing edges, too
//   LiveSet* WholeQuadUnits();               units that code for all lanes touches; null: not tracked
//   const Vector<SCBlock*>& Blocks();        of one function, each behind its successors
//   BlockLiveness* Sets(SCBlock* block);   null for blocks outside the function
//   void InitBlock(SCBlock* block);          makes empty sets
//   Range Insts(SCBlock* block);             all instructions that read or write a unit, in their order
//   void VisitUses(SCInst* inst, F use);     use(first unit, count) for what an instruction reads
//   void VisitDefs(SCInst* inst, F def);     and for what it writes
//   void VisitPhiUses(SCBlock* block, F use);  what the phis behind a block read from it
template <class Adapter>
void BuildLiveness(Adapter& adapter);

// The nearest if around a block, for the header of an if the next one out; or null.
CFRegion* FindEnclosingIf(const SCBlock* block);

// The largest number of 32-bit registers that are live at once, indexed by block id. Values that stay in one
// block count only if `all` is set. Calls count with what the function needs, when that stands behind the
// caller.
struct Pressure {
  uint32_t scalars;
  uint32_t vectors;
};
void ComputeBlockPressureForCFG(SCCFG* cfg, Vector<Pressure>* pressures, bool all = false);

}  // namespace sc
