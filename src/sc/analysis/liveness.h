#pragma once
#include "sc/analysis/live_set.h"
#include "sc/ir/cfg.h"

// Which values are needed where, found by walking the blocks of a function backwards until nothing changes.
// What a value is, the adapter says: BuildLiveness serves the register allocator's ranges, its spill slots,
// and the registers of a program that is not yet allocated.

// What the solver finds for a block.
struct SCBlockLiveness {
  SCBlockLiveness(Arena* arena, uint32_t units)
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
  bool wholeQuad = false;  // the region that the block heads has such code
};

// An adapter has:
//
//   Arena* arena();                          for the solver's own needs
//   uint32_t NumUnits();                     units are numbers below it
//   bool FollowsSequencing();                scalar values live along sequencing edges, too
//   LiveSet* WholeQuadUnits();               units that code for all lanes touches; null: not tracked
//   const Vector<SCBlock*>& Blocks();        of one function, each behind its successors
//   SCBlockLiveness* Sets(SCBlock* block);   null for blocks outside the function
//   void InitBlock(SCBlock* block);          makes empty sets
//   void VisitUses(SCInst* inst, F use);     use(first unit, count) for what an instruction reads
//   void VisitDefs(SCInst* inst, F def);     and for what it writes
//   void VisitPhiUses(SCBlock* block, F use);  what the phis behind a block read from it
template <class Adapter>
void BuildLiveness(Adapter& adapter);

// The header of the nearest if around a block (of the next one out, for an if header), or null.
// `onSecondPath` tells whether the block lies on the way through the header's successor 1.
SCBlock* SCFindEnclosingIfHeaderAndPath(SCBlock* block, bool* onSecondPath);

// The largest number of 32-bit registers that are live at once, calls included. Indexed by block id.
struct SCPressure {
  uint32_t scalars;
  uint32_t vectors;
};
void ComputeBlockPressureForCFG(SCCFG* cfg, Vector<SCPressure>* pressures);

// Built in: liveness_solver.h (BuildLiveness; include it where you instantiate), liveness.cpp (the rest)
