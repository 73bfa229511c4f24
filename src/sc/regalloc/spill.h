#pragma once
#include "sc/core/hash.h"
#include "sc/regalloc/regalloc.h"

// Finds registers for a function that needs more of them than there are, one group at a time.
//
// It walks the blocks in the order in which they run and keeps track of what each register holds. When an
// instruction needs a register and none is free, a value is evicted: it just isn't in a register any more.
// The next instruction that reads it gets it back from memory or, when that is cheaper, computes it again.
// Only then is it stored, right behind its definition. Scalar values go to lanes of vector registers (or to
// scratch memory, see SCRegAlloc::scalarSpillsToScratch), vector values to scratch memory.
//
//   SCRegSpill(alloc).Spill();
class SCRegSpill {
 public:
  // For the allocator's current group and function.
  explicit SCRegSpill(SCRegAlloc& alloc);

  void Spill();
  // Lets wide scalar loads be repeated where they are used, instead of keeping their values.
  void Rematerialize();

 private:
  // By range, as numbered before the spiller began.
  struct RangeInfo {
    SCRegColor color;       // none: not in a register
    SCInst* def = nullptr;  // whose destination `dst` it's part of
    uint32_t dst = 0;
    bool pinned = false;      // not to be evicted now
    bool fixed = false;       // never
    SCInst* store = nullptr;  // what reloads read
    Vector<SCInst*>* reloads = nullptr;
  };

  // ---- spill.cpp: the walk ----

  void SpillBlock(SCBlock* block);
  void EnterBlock(SCBlock* block);
  void PlacePhis(SCBlock* block);
  void PlaceSources(SCInst* inst);
  void PlaceDestinations(SCInst* inst);

  // ---- register_search.cpp ----

  struct Search {
    bool allowEvict = true;
    bool relaxed = true;   // registers that the range should avoid are better than none
    bool mayFail = false;  // return -1; else the compile ends
  };
  int32_t FindUnusedRegsForRange(uint32_t range, uint32_t count, uint32_t alignment, LiveSet& live,
                                 BitSet& inUse, Search search);
  bool CanEvictAssignedRegs(uint32_t first, uint32_t count, const BitSet& inUse) const;
  void EvictAssignedRegs(uint32_t first, uint32_t count, BitSet& inUse, LiveSet& live);
  bool EvictSrcRangesNeedingReload(const SCInst* inst, BitSet& inUse, LiveSet& live);
  void EvictCallerSaveRegisters(const SCInst* call, BitSet& inUse, LiveSet& live);

  // ---- rematerialize.cpp ----

  bool CanRematerializeInst(const SCInst* inst, int depth) const;
  void MarkRematerialize();
  SCInst* CreateRM(SCInst* def, SCInst* before, LiveSet* live, BitSet* inUse, bool mayFail);

  // ---- spill_code.cpp ----

  void CreateSpill(SCInst* def, uint32_t dst);
  SCInst* CreateReload(SCInst* def, uint32_t dst, SCInst* before, SCBlock* block, LiveSet& live,
                       BitSet& inUse, int32_t color, bool mayFail);
  void CreatePhiSpill(SCInst* phi);

  // ---- backedges.cpp ----

  SCRegColor GetCurrentRangeColor(uint32_t range, const SCBlock* block) const;
  bool IsPhiInputLive(const SCInst* phi, uint32_t input) const;
  void ReloadBackedgeLiveRanges(SCBlock* latch);
  void ReconstructSSA();

  SCRegAlloc& alloc_;
  const SCRegGroups group_;
  SCRegContext& context_;
  const uint32_t numRegsAvail_;
  const uint32_t numRanges_;
  const uint32_t numLiveRanges_;

  Vector<RangeInfo> ranges_;
  Vector<uint32_t> physToRange_;  // by register, while it's in use
};

// Built in: spill.cpp, register_search.cpp, rematerialize.cpp, spill_code.cpp, backedges.cpp
