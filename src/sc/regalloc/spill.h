#pragma once
#include "sc/ir/builder.h"
#include "sc/regalloc/allocation.h"
#include "sc/regalloc/holders.h"

// Finds registers for a function that needs more of them than there are, one group at a time.
//
// The spiller walks the blocks in the order in which they run and keeps track of what each register holds.
// When an instruction needs a register and none is free, a value is evicted: it just isn't in one any more.
// The next instruction that reads it gets it back from its slot or, when it follows from constants, computes
// it again. Only then is it stored, right behind its definition; a phi, at the end of each edge to it. The
// slots of vector values lie in scratch memory. Where those of scalar values lie is settled in the end
// (PlaceScalarSpills).
//
// A value in registers is held by an operand: that of its definition, of a reload, or of a phi that joins
// these. A block counts on a holder when every edge to it has the same one. Back edges aren't known yet at
// the loop's start; what they turn out not to have is repaired in the end (ReconstructSSA).
//
//   Spiller(regAlloc).Spill();
namespace sc {

// A result of an instruction, as it was before the spiller began.
struct SpillValue {
  explicit SpillValue(Arena* arena) : readIn(arena) {}

  SCOperand* operand = nullptr;
  SCInst* def = nullptr;
  DstDesc* desc = nullptr;
  uint32_t range = 0;  // its first
  uint32_t dwords = 0;
  int32_t slot = -1;    // of its first dword, once it is stored
  bool fixed = false;   // never to be evicted
  bool pinned = false;  // not to be evicted now

  SCOperand* holder = nullptr;      // has it in registers now
  SCOperand** spillInst = nullptr;  // by dword: what its stores write

  // ---- when it is needed again ----

  Vector<uint32_t> readIn;  // positions of blocks, ascending
  uint32_t nextUse = 0;     // in the block `nextUseIn`, counted from its end; 0: none
  uint32_t distance = 0;    // to the next reader behind the block `distanceFrom`
  const SCBlock* nextUseIn = nullptr;
  const SCBlock* distanceFrom = nullptr;

  // ---- for questions about paths between blocks; valid while the stamp is the spiller's ----

  uint32_t stamp = 0;
  SCOperand* found = nullptr;     // its holder
  uint32_t preds = 0;             // that have it
  bool predsDiffer = false;       // not all of them in that holder
  bool isOverwritten = false;     // for lanes that waited, or still do
  bool isLost = false;            // the holder doesn't hold it any more
  SCOperand* restored = nullptr;  // what was loaded in its place
};

// What the spiller knows about a block.
struct BlockSpills {
  explicit BlockSpills(Arena* arena) : preds(arena), lost(arena) {}

  // By the positions of its first and its last block.
  struct Loop {
    uint32_t first;
    uint32_t last;
    Loop* outer;
  };
  // A holder that the block counted on in vain, and the reload or phi that stands for it at the block's end,
  // or null.
  struct Lost {
    SCOperand* holder;
    SCOperand* restored;
    uint16_t first;  // of the holder's registers
    uint16_t dwords;
    bool isOnAllEdges;  // in some holder
  };

  uint32_t position = 0;  // in the layout, and so in the walk
  const Loop* loop = nullptr;
  Vector<BlockSpills*> preds;  // from which the group's values come here

  bool phisPlanned = false;
  bool phiInputsPlaced = false;  // for the phis behind it
  bool done = false;
  Holders atEntry;  // on which the block counts
  Holders atExit;
  Vector<Lost> lost;
  BitSet* lostAtEntry = nullptr;  // the registers under which they stand in `atEntry`; null for none
  uint32_t lostInRound = 0;       // when the last ones were found
};

// The ranges that are live where the walk stands. It asks for most of them in each block, so an answer and a
// new start take no longer when there are many.
class LiveRanges {
 public:
  LiveRanges(Arena* arena, uint32_t count) : marks_(arena->NewArray<uint32_t>(count)) {}

  bool Has(uint32_t range) const { return marks_[range] == mark_; }
  void AddRun(uint32_t first, uint32_t count) { std::fill_n(marks_ + first, count, mark_); }
  void Remove(uint32_t range) { marks_[range] = 0; }
  void Assign(const LiveSet& live) {
    ++mark_;
    live.ForEach([this](uint32_t range) { marks_[range] = mark_; });
  }

 private:
  uint32_t* marks_;  // by range
  uint32_t mark_ = 1;
};

class Spiller {
 public:
  // For the allocator's current group and function.
  explicit Spiller(AllocationState& regAlloc);

  void Spill();
  // Lets wide scalar loads be repeated where they are used, instead of keeping their values. True when there
  // are any.
  bool Rematerialize();

 private:
  using Value = SpillValue;
  static BlockSpills& State(const SCBlock* block) { return *RegData(block)->spill; }

  // ---- spill.cpp: the walk ----

  void FindValues();
  void DescribeBlocks();
  void FindPreds(const SCBlock* block);
  void SpillBlock(SCBlock* block);
  void EnterBlock(const SCBlock* block);
  void HoldArguments(const SCBlock* block);
  void FindEnteringValues();
  void NoteEntry();
  void PlaceEntryPhis();
  bool ReachesOnAllEdges(const Value& value, uint32_t knownPreds) const;
  void FindOverwritten();
  void FindNextUses();
  void LeaveBlock();

  void Visit(SCInst* inst);
  void PlaceSources(SCInst* inst);
  bool BringBack(SCInst* inst, const Vector<Value*>& values);
  void EndSources(const SCInst* inst);
  void ReleaseSources(const SCInst* inst);
  void PlaceDestinations(SCInst* inst);
  int32_t BoundRegister(const SCInst* inst, uint32_t dst) const;
  void PlacePhysical(const SCInst* inst, uint32_t dst);
  void PlaceDestination(Value* value, int32_t reg);
  void EndDeadResults(const SCInst* inst);

  bool IsConcerned(const SCInst* inst) const {
    return !inst->Has(SCINST_REMOVED) && RegData(inst)->touches[group_];
  }
  // Spill code has its registers.
  bool IsVisited(const SCInst* inst) const { return IsConcerned(inst) && !RegData(inst)->IsSpillCode(); }
  // The value that an operand is or holds. Null for what isn't one of the group.
  Value* ValueOf(const SCOperand* operand) const;
  Value* ValueRead(const SCInst* inst, uint32_t src) const { return ValueOf(inst->GetSrcOperand(src)); }
  Value* ValueIn(const SCOperand* holder) const { return rangeInfo_[holder->num]; }
  // Any of its dwords, and all of them.
  template <class Live>
  static bool IsLive(const Value& value, const Live& live) {
    for (uint32_t k = 0; k < value.dwords; ++k)
      if (live.Has(value.range + k)) return true;
    return false;
  }
  template <class Live>
  static bool IsWhole(const Value& value, const Live& live) {
    for (uint32_t k = 0; k < value.dwords; ++k)
      if (!live.Has(value.range + k)) return false;
    return true;
  }
  // Takes back all answers that were noted in values.
  void NewStamp() { ++stamp_; }

  // ---- spill_phis.cpp ----

  Value* TargetOf(const SCInst* copy) const;
  void PlanPhis(const SCBlock* block, const Vector<SCInst*>& copies);
  void PlanPhi(Value* phi, bool mayEvict);
  void Plan(Value* phi, int32_t reg);
  bool IsPhiInputLive(const SCInst* copy) const;
  bool MayTakeOver(const Value& phi, const Value& input) const;
  void PlacePhis();
  void PlacePhiInputs();
  void StoreInputsOfSpilledPhis();
  bool BringBackPhiInputs();

  // ---- register_search.cpp ----

  static constexpr uint64_t kImpossible = ~uint64_t{0};
  struct Run {
    int32_t first = -1;
    uint64_t cost = kImpossible;
    bool Evicts() const;
  };

  // A run of registers for the value, free now; -1 when none can be freed.
  int32_t FindUnusedRegsForRange(const Value& value);
  Run FindCheapestRun(const Value& value);
  uint64_t CostOf(const Value& value, uint32_t first);
  uint64_t EvictWeight(Value* value);
  uint32_t DistanceToReader(const Value& value) const;
  bool MayEvict(const Value& value) const;
  bool CanEvictAssignedRegs(uint32_t first, uint32_t count) const;
  void Hold(Value* value, SCOperand* holder);
  void Evict(Value* value);
  void EvictAssignedRegs(uint32_t first, uint32_t count);
  void EvictAll();
  void EvictCallerSaveRegisters(const SCInst* call);
  void EvictReloads(int32_t firstId);
  void EvictValuesReadHere();
  void EndDword(Value* value, uint32_t dword);
  void FreePhysical(uint32_t reg);
  static int32_t GetCurrentRangeColor(const Value& value, const SCOperand* holder);

  // ---- spill_code.cpp ----

  // Where code for an instruction's sources goes. Copies for phis act all at once, so it stands before them.
  SCBuilder GetReloadInstPosition(SCInst* inst) const;
  SCInst* Record(SCInst* inst, RegColor color, uint32_t range);
  SCSource AddressOf(SCBuilder& b, int32_t slot, RegColor color);
  void CreateOneSpill(SCBuilder& b, Value* value, uint32_t dword, const SCSource& source);
  SCInst* CreateOneVectorSpill(SCBuilder& b, const Value& value, uint32_t dword, const SCSource& source);
  SCInst* CreateOneScalarSpill(SCBuilder& b, const Value& value, uint32_t dword, const SCSource& source);
  SCInst* CreateOneReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color);
  SCInst* CreateOneVectorReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color);
  SCInst* CreateOneScalarReload(SCBuilder& b, const Value& value, uint32_t dword, RegColor color);
  void CreateSpill(Value* value);
  // Only the dwords that are live. Returns the new holder.
  SCOperand* CreateReload(SCInst* reader, Value* value, int32_t reg);
  SCOperand* NoteHolder(SCInst* inst, Value* value);
  void ReloadInto(SCInst* reader, Value* value, int32_t reg);
  // Keeps a phi out of registers: every edge to it stores the value.
  void CreatePhiSpill(Value* phi);
  void StorePhiInput(SCInst* copy, Value* phi);

  // ---- ssa_repair.cpp ----

  bool MayGetPhis(const SCBlock* block) const;
  bool MayGetPhi(const SCBlock* block, const Value& value) const;
  SCOperand* CreateReloadPhi(SCBlock* block, Value* value, int32_t reg);
  void KeepReloadPhis();
  void KeepIfReloadPhi(const SCOperand* holder);
  SCOperand* GetBlkLastReloadInst(const SCBlock* block, const Value* value) const;
  void EmitOrFixupBackedgePhiReload(SCInst* copy, Value* value);
  void ReconstructSSA();
  void NoteExit(const BlockSpills& pred);
  bool FindLostHolders(BlockSpills* block, uint32_t round);
  void AddLost(BlockSpills* block, uint32_t round);
  void NoteRestored(const BlockSpills& pred);
  void FindRestored(SCBlock* block);
  bool ReadsLostValue(const BlockSpills& block) const;
  void RestoreLostValues(SCBlock* block);

  // ---- rematerialize.cpp ----

  static bool CanRematerializeInst(const SCInst* inst, uint32_t depth);
  void MarkRematerialize();
  static bool IsRecomputed(const Value& value) { return RegData(value.def)->rematerializable; }
  SCInst* CreateRecomputed(SCInst* reader, const Value& value, RegColor color);
  bool IsWideLoad(const Value& value) const;
  void ChooseLoads(const SCBlock* block, LiveSet& live);
  Value* FindWidestLoad(const LiveSet& live) const;
  bool RepeatLoads(SCBlock* block);

  AllocationState& regAlloc_;
  const RegGroup group_;
  RegContext& context_;
  Arena own_;  // what the spiller knows goes with it
  Arena* const arena_ = &own_;
  const uint32_t numRegsAvail_;

  Vector<Value*> rangeInfo_;  // by range, for those of reloads, too
  uint32_t stamp_ = 0;
  Vector<SCInst*> reloadPhis_;  // that join the holders of a value
  Vector<SCInst*> keptPhis_;    // those that are read, while their inputs are still to be found

  // ---- at the current instruction ----

  SCBlock* block_ = nullptr;
  Vector<Value*> physToRange_;  // by register, null: free
  Vector<SCOperand*> holders_;  // for the maps at the ends of blocks
  Value physical_;              // owns what the program itself put into a register
  BitSet avoidRegs_;            // promised to phis
  LiveRanges live_;
  BitSet found_;               // registers whose holders a block has lost
  Vector<SCBlock*> layout_;    // the blocks by their positions
  Vector<uint32_t> nextUses_;  // of the sources still to come in the block, the last first
  Vector<Value*> sources_;     // of the instruction
  Vector<Value*> work_;
  Vector<Value*> queued_;  // for phis at the block's entry
  bool relaxed_ = false;   // registers that values should avoid are as good as others
  bool scratchIsReady_;    // its set-up has run, or isn't needed
};

}  // namespace sc
