#pragma once
#include "sc/ir/builder.h"
#include "sc/regalloc/regalloc.h"

// Finds registers for a function that needs more of them than there are, one group at a time.
//
// It walks the blocks in the order in which they run and keeps track of what each register holds. When an
// instruction needs a register and none is free, a value is evicted: it just isn't in a register any more.
// The next instruction that reads it gets it back from memory or, when it's a constant, computes it again.
// Only then is it stored, right behind its definition. Scalar values go to lanes of vector registers, vector
// values to scratch memory.
//
// A block counts on a value's register when every way to it has the value there. Ways back into a loop aren't
// known yet at the loop's start; where one of them turns out not to have the value, the blocks that counted
// on it get it back before they read it.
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
  // A result of an instruction, as it was before the spiller began.
  struct Value {
    SCInst* def = nullptr;
    uint32_t dst = 0;
    uint32_t range = 0;  // its first
    uint32_t dwords = 0;
    uint32_t order = 0;     // of its block, in the order in which blocks run
    bool fixed = false;     // never to be evicted
    bool constant = false;  // computed again instead of stored
    bool pinned = false;    // not to be evicted now

    SCInst* current = nullptr;  // whose result has it in registers now: the definition or a reload
    uint32_t nextUse = 0;       // in this block, counted from its end; 0: none
    const SCBlock* usedIn = nullptr;

    SCInst** stores = nullptr;  // by dword
    int32_t slot = -1;          // in scratch memory
    int32_t inputSlot = -1;     // of a phi in memory: where the ways to it leave the value

    const SCBlock* leftFrom = nullptr;  // the block at whose end it was seen last
    // How it reaches the block that is being entered.
    const SCBlock* seenIn = nullptr;
    SCInst* entering = nullptr;
    uint32_t ways = 0;

    SCInst* repaired = nullptr;           // a reload ...
    const SCBlock* repairedIn = nullptr;  // ... for this block
  };

  struct Held {
    Value* value;
    SCInst* by;  // whose result it is
  };
  struct Lost {
    Value* value;
    const SCBlock* in;
  };
  struct BlockState {
    BlockState(Arena* arena, uint32_t ranges) : atExit(arena), counted(arena, ranges), lost(arena, ranges) {}
    uint32_t order = 0;
    bool done = false;
    Vector<Held> atExit;
    // First ranges of values that the block expects where their definitions put them, and of those that
    // aren't there on every way.
    LiveSet counted;
    LiveSet lost;
  };

  // ---- spill.cpp: the walk ----

  void FindValues();
  void SpillBlock(SCBlock* block, uint32_t order);
  void EnterBlock(SCBlock* block, uint32_t order);
  void HoldArguments(const SCBlock* block);
  void FindEnteringValues(const SCBlock* block, BlockState* state);
  bool ReachesOnAllWays(const Value& value, const SCBlock* block, uint32_t knownWays) const;
  void FindNextUses(const SCBlock* block);
  void LeaveBlock(SCBlock* block);

  void PlacePhis(SCBlock* block);
  bool HasAllInputs(const SCInst* phi) const;
  void Visit(SCInst* inst);
  void PlacePhiInputs(SCBlock* block);
  void PlaceSources(SCInst* inst);
  bool BringBack(SCInst* inst, const Vector<Value*>& values);
  void BringBackAll(SCInst* inst, const Vector<Value*>& values);
  static void UseCurrent(SCInst* inst, uint32_t src, const Value* value);
  void EndSources(const SCInst* inst);
  void ReleaseSources(const SCInst* inst);
  void PlaceDestinations(SCInst* inst);
  int32_t BoundRegister(const SCInst* inst, uint32_t dst) const;
  void PlacePhysical(const SCInst* inst, uint32_t dst);
  void PlaceDestination(SCInst* inst, uint32_t dst, int32_t reg);
  void EndDeadResults(const SCInst* inst);

  bool IsConcerned(const SCInst* inst) const {
    return !inst->Has(SCINST_REMOVED) && RegData(inst)->touches[group_];
  }
  // Spill code has its registers.
  bool IsVisited(const SCInst* inst) const { return IsConcerned(inst) && !RegData(inst)->IsSpillCode(); }
  // Null for what isn't a value of the group.
  Value* ValueRead(const SCInst* inst, uint32_t src) const;
  // Lanes follow the first edges only, the wave the others, too.
  template <class Visit>
  void ForEachWayTo(const SCBlock* block, Visit&& visit) const {
    for (const SCBlock* from : block->preds) visit(from);
    if (group_ == SCREGS_SCALAR)
      for (const SCBlock* from : block->seqPreds) visit(from);
  }
  template <class Visit>
  void ForEachWayFrom(const SCBlock* block, Visit&& visit) const {
    for (const SCBlock* to : block->succs) visit(to);
    if (group_ == SCREGS_SCALAR)
      for (const SCBlock* to : block->seqSuccs) visit(to);
  }

  // ---- register_search.cpp ----

  static constexpr uint64_t kImpossible = ~uint64_t{0};

  // A run of registers for the value, free now; -1 when none can be freed.
  int32_t FindRegisters(const Value& value);
  uint64_t CostOf(const Value& value, uint32_t first) const;
  bool MayEvict(const Value& value) const;
  void Hold(Value* value, SCInst* by);
  void Evict(Value* value);
  void EvictRun(uint32_t first, uint32_t count);
  void EvictClobbered(const SCInst* call);
  void EndDword(Value* value, uint32_t dword);
  void FreePhysical(uint32_t reg);
  static int32_t RegisterOf(const Value& value, const SCInst* by);

  // ---- spill_code.cpp ----

  // Where code for an instruction's sources goes. Copies for phis act all at once, so it stands before them.
  SCBuilder PlaceFor(SCInst* inst) const;
  SCBuilder PlaceBehind(const Value& value) const;
  SCInst* Record(SCInst* inst, SCRegColor color, uint32_t range);
  SCSource AddressOf(SCBuilder& b, uint32_t offset, SCRegColor color);
  void Store(Value* value);
  SCInst* StoreDword(SCBuilder& b, int32_t slot, const SCSource& source, uint32_t range);
  SCInst* LoadDword(SCBuilder& b, Value* value, uint32_t dword, SCRegColor color);
  SCInst* Repeat(SCBuilder& b, const Value& value, SCRegColor color);
  // Only the dwords that are live.
  SCInst* Reload(SCBuilder& b, Value* value, int32_t reg, const LiveSet& live);
  bool ReloadBefore(SCInst* inst, Value* value);
  int32_t NewSlots(uint32_t count);
  // Keeps a phi in memory: every way to it stores the value there.
  void SpillPhi(SCInst* phi, Value* value);
  void StorePhiInput(SCInst* copy, const Value& phi);

  // ---- loops.cpp ----

  void FindLostValues(const SCBlock* block);
  void Lose(const SCBlock* block, Value* value);
  void RestoreLostValues();
  void RestoreLostValues(SCBlock* block, const LiveSet& lost);

  // ---- rematerialize.cpp ----

  bool IsWideLoad(const Value& value) const;
  void ChooseLoads(const SCBlock* block);
  Value* FindWidestLoad() const;
  void RepeatLoads(SCBlock* block);

  SCRegAlloc& alloc_;
  const SCRegGroups group_;
  SCRegContext& context_;
  Arena* const arena_;
  const uint32_t numRegs_;
  const uint32_t numRanges_;

  Vector<Value*> values_;       // by range
  Vector<BlockState*> blocks_;  // by id, null before the block is entered
  Vector<Lost> lost_;           // to be followed to further blocks

  // ---- at the current instruction ----

  Vector<Value*> owners_;  // by register, null: free
  Value physical_;         // owns what the program itself put into a register
  BitSet laneRegs_;        // hold spilled scalars
  LiveSet live_;
  Vector<uint32_t> nextUses_;  // of the sources still to come in the block, the last first
  Vector<Value*> sources_;     // of the instruction
  bool phiInputsPlaced_ = false;
  bool takeAny_ = false;  // registers that values should avoid are as good as others
  bool scratchIsReady_;  // its set-up has run
};

// Built in: spill.cpp, register_search.cpp, spill_code.cpp, loops.cpp, rematerialize.cpp
