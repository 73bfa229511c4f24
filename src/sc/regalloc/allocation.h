#pragma once
#include "sc/analysis/liveness.h"
#include "sc/ir/subr_descriptor.h"
#include "sc/regalloc/records.h"
#include "sc/regalloc/regalloc.h"

// Gives every value a register of the chip.
//
// Scalar registers come first, then vector registers, each time for callees before their callers. A
// function's values are numbered (a value of n dwords is a range of n numbers, which replace the numbers of
// its temporary), liveness says where they are needed, and Color picks registers in the order in which the
// code runs. Since every value has one definition, that works without an interference graph; one is built
// afterwards, to let copies and their sources share registers. When there aren't enough registers, Spiller
// (spill.h) keeps values elsewhere.
//
// Phis play no part meanwhile: each input is read by a copy at the end of the block that it comes from. These
// copies have no registers of their own. Postprocess turns them into moves right into the phi's register.
namespace sc {

class InterferenceGraph;

uint32_t CountM0Values(const SCCFG* cfg);

// Gives phis a block on each edge to them that has room for copies.
void SplitEdgesToPhis(SCCFG* cfg);
// Code for whole quads writes its results for all their lanes, in each iteration of a loop. So lanes that
// leave it take copies of them along.
void CopyOutOfWholeQuads(SCCFG* cfg);

// ---- functions ----

// Numbers of ranges, by group: first the physical registers, then values that are read in other blocks, then
// those that stay in their block.
struct RegContext {
  explicit RegContext(Arena* arena, FuncRegion* func)
      : func(func), blocks{Vector<SCBlock*>(arena), Vector<SCBlock*>(arena)}, calls(arena), traps(arena) {}

  FuncRegion* func;
  uint32_t rangeCount[2] = {};  // the next free number
  uint32_t fixedCount[2] = {};  // one past the highest physical register that the function writes
  Vector<SCBlock*> blocks[2];   // each behind its successors; for scalars, along sequencing edges, too
  Vector<SCBlock*> calls;       // blocks that end in a call
  Vector<SCInst*> traps;        // that are handled like calls
  bool spilled[2] = {};
  // The registers that the function saves for its callers.
  int32_t firstCalleeSave[2] = {};
  int32_t endCalleeSave[2] = {};
  int32_t scalarSlots[2] = {};  // the first and one past the last

  SubrDescriptor* Subr() const { return func->subr; }
  // The function's own spill slots. They come behind those of the functions that it calls.
  int32_t& SlotsBegin(RegGroup group) { return group == SCREGS_SCALAR ? scalarSlots[0] : Subr()->spillBegin; }
  int32_t& SlotsEnd(RegGroup group) { return group == SCREGS_SCALAR ? scalarSlots[1] : Subr()->spillEnd; }
  BitSet& Clobbered(RegGroup group) const { return ClobberedBy(Subr(), group); }
  BitSet& Used(RegGroup group) const {
    return group == SCREGS_SCALAR ? Subr()->usedScalars : Subr()->usedVectors;
  }
  static BitSet& ClobberedBy(SubrDescriptor* subr, RegGroup group) {
    return group == SCREGS_SCALAR ? subr->clobberedScalars : subr->clobberedVectors;
  }

  // Numbers for a new range.
  int32_t NewRange(RegGroup group, uint32_t dwords) {
    const uint32_t first = rangeCount[group];
    rangeCount[group] = first + dwords;
    return static_cast<int32_t>(first);
  }
};

// How many registers may be used.
class RegistersAvailable {
 public:
  explicit RegistersAvailable(const CompilerBase* compiler);

  uint32_t TotalRegs(RegGroup group) const;
  uint32_t SpillingRegAvail(RegGroup group) const;  // less the spiller's own
  // Functions leave some to their callers until they have to spill.
  uint32_t ColoringRegAvail(RegGroup group, const RegContext& context) const;
  uint32_t GetNumCalleeSavedRegs(const RegContext& context) const;
  // The register behind RegColor::kSpillAddress or kSpillReload; other colours stay.
  RegColor GetReservedRangeColor(RegColor color) const;

  // Given out last: scalar ones for the scratch set-up and the valid mask, vector ones for spilled scalars.
  uint32_t reserved[2] = {};
  uint32_t vectorBase = 0;  // vector registers that the kernel's interface takes

 private:
  static constexpr uint32_t kHeldBack = 10;
  uint32_t limits_[2];
  bool capVectors_;
};

// ---- the allocator ----

// Which registers each range must not take. Ranges without any have none of the sets.
using RegRangeToPhysicalMap = Vector<BitSet*>;
using RelatedRangeMap = Vector<Vector<uint32_t>*>;

// Copies that may be coalesced, by how likely it is that they share registers with their sources.
struct CopyClasses {
  explicit CopyClasses(Arena* arena) : wide(arena), single(arena), equal(arena) {}
  Vector<SCInst*> wide;    // their source is part of a larger value, or merges of values from several places
  Vector<SCInst*> single;  // one dword
  Vector<SCInst*> equal;   // they do already
};

// What the steps work on, each for the current group of the current function.
struct AllocationState {
  explicit AllocationState(AllocatedRegisters* result);

  // The registers that a range of the current group must not take, to add some.
  BitSet& Forbidden(uint32_t range);
  bool CanCoalesce() const;
  // How many registers coalescing may use.
  uint32_t NumberOfRegistersToUse() const;

  // ---- the instructions that matter ----

  // Every walk along the blocks waits for the memory of one instruction after the other. So one notes in
  // `listed` those for which wanted(inst) is true, in the order in which the code runs, and others go through
  // these.
  template <class Wanted>
  void ListInsts(Wanted&& wanted) {
    listed.clear();
    const Vector<SCBlock*>& postOrder = context->blocks[SCREGS_SCALAR];
    for (uint32_t i = postOrder.size(); i-- > 0;) {
      RegData(postOrder[i])->firstListed = listed.size();
      for (SCInst* inst : postOrder[i]->insts)
        if (wanted(inst)) listed.push_back(inst);
      RegData(postOrder[i])->endListed = listed.size();
    }
  }
  // The listed instructions of a block. Some may have been removed since.
  struct InstRange {
    SCInst* const* first;
    SCInst* const* last;
    SCInst* const* begin() const { return first; }
    SCInst* const* end() const { return last; }
  };
  InstRange Listed(const SCBlock* block) const {
    const BlockRegAllocData* data = RegData(block);
    return {listed.begin() + data->firstListed, listed.begin() + data->endListed};
  }

  // ---- scratch memory ----

  struct SpillArea {
    static constexpr uint32_t kLargestOffset = 4095;  // that an instruction can hold
    // In bytes, for one lane.
    uint32_t OffsetOf(int32_t slot) const { return 4 * (offset + static_cast<uint32_t>(slot)); }

    int32_t buffer = -1;           // number of the scratch buffer
    uint32_t offset = 0;           // of its first dword
    SCInst* definition = nullptr;  // of its memory token
    SCOperand* resource = nullptr;
    SCOperand* waveOffset = nullptr;
  };
  // Made when first asked for.
  const SpillArea& SpillingScratchBase();
  bool SpillsToScratch(RegGroup of) const { return of == SCREGS_VECTOR || scalarSpillsToScratch; }
  // A run of registers that no value got.
  int32_t TakeRegisters(RegGroup of, uint32_t count, uint32_t alignment);

  // ---- state ----

  SCCFG* const cfg;
  CompilerBase* const compiler;
  AllocatedRegisters* const result;
  Arena* const arena;          // the pass's
  Arena* const livenessArena;  // emptied by each BuildLiveness

  RegGroup group = SCREGS_SCALAR;  // what is being allocated ...
  RegContext* context = nullptr;   // ... of this function
  Vector<RegContext*> functions;   // callees before their callers, the main program last
  RegistersAvailable available;

  // By range of the current group, valid until it is numbered anew.
  struct RangeInfo {
    explicit RangeInfo(Arena* arena) : colors(arena), forbidden(arena), related(arena) {}
    Vector<RegColor> colors;
    RegRangeToPhysicalMap forbidden;
    // Ranges that should get the same register, in the order in which they were found; null for none. Used
    // when there are too many ranges to coalesce.
    RelatedRangeMap related;
  };
  RangeInfo ranges[2];
  uint32_t globalCount = 0;  // the ranges that are read in other blocks come first

  BitSet relativeRegs[2];            // physical registers that are accessed by index
  Vector<SCInst*> listed;            // since RenumberCurrentGroup, what reads or writes the group
  int32_t firstFree[2] = {-1, -1};   // a register for breaking cycles of moves; -1: none
  Vector<SCInst*> validMaskWriters;  // pixel shaders only
  SpillArea spillArea;

  bool moveHints;
  enum class Budget : uint8_t { Balanced, Tight, All } budget = Budget::Balanced;
  bool wholeQuadMode = false;  // there is code that runs with all lanes
  bool scalarSpillsToScratch;  // not into lanes
  bool m0Arguments = false;    // M0 is loaded again from scalar registers, after they have been assigned
  bool fixedWritesOutsideEntry = false;

  // Above this, the interference graph takes too much memory.
  static constexpr uint32_t kMaxCoalescedRanges = 46339;
};

// Lets spills of the current group share slots whose values aren't needed at the same time.
void ReallocateSpills(AllocationState& alloc);
void BuildLivenessForSpills(AllocationState& alloc);

// What nobody reads: all of it, or only what the spiller made.
enum class Delete : uint8_t { All, SpillCode };

// The steps, in files by their topic. regalloc.cpp has their order.
class RegisterAllocator : AllocationState {
 public:
  explicit RegisterAllocator(AllocatedRegisters* result) : AllocationState(result) {}

  void AllocateRegisters();

 private:
  // ---- ranges ----

  // Numbers the values of the current group and function.
  void RenumberCurrentGroup();
  void AllocateRangeInfoStorage();
  void BuildLiveness();

  // Removes what nobody reads, notes last uses, dead dwords and registers that ranges must not take. True
  // when something was removed.
  bool RemoveDeadInstsPrepareForColor(Delete which);
  // Lets each copy for a phi read a whole value of the phi's group, and no other phi of its block. Ranges
  // have to be numbered anew when it returns true.
  bool PrepareForSpill();

  void ClassifyInstructions(CopyClasses& classes);

  // ---- colours ----

  // Picks a register for each range of the current group. False when there are too few. In reserved mode
  // ranges get what the spiller chose for them (DstDesc::color).
  bool Color(bool reservedMode);
  // Sets the function's registers in the instructions: those that Color picked, or the spiller's.
  void AssignRegister(RegGroup group);
  void AssignRegisterFromSpill(RegGroup group);
  void ResetAssignedRegisters(RegGroup group);

  // Gives copies the registers of their sources, where that does no harm.
  void Coalesce();
  // Only the ranges in `mergeable` get edges. The others keep their registers, so it's enough to forbid these
  // to their neighbours. The graph lasts as long as the liveness.
  InterferenceGraph* BuildGraph(const BitSet& mergeable);

  // ---- phis ----

  // Turns merges and the copies for phis into moves, and removes the copies that only kept registers apart.
  void Postprocess();

  // ---- functions ----

  bool AllocateFunctionBoundaries();
  void ConnectCallsInFuncReg(RegContext& context);
  // Notes what the functions that the current one calls need of the current group.
  void MergeCallees();
  bool InsertCalleeSaveCode();

  // ---- scratch memory and single registers ----

  // When all functions have their scalar registers, and when they have all registers.
  void ReserveLaneHolders();
  void PlaceScalarSpills();
  void AssignScratchForSpill();
  void AssignVMask();
  void RematerializeM0();
  void SetWqmRegion(SCBlock* block);

  void InitAllocator();
  void InitFunction(FuncRegion* func);
  void NoteRegisters(const SCInst* inst);
  void NoteBoundary(SCInst* inst);
  void SplitM0Definition(SCInst* inst);

  void Preprocess();
  void CarryM0Input(SCInst* inst);
  void PrepareBoundary(SCInst* inst);
  void ReleaseFixedDestinations(SCInst* inst);
  void ConstrainRegisters(SCInst* inst);
  void PreferSourceOfMove(SCInst* inst);
  void KeepForOtherLanes(SCInst* read);
  void CopyScratchInit();

  void AssignRangeId(SCInst* inst, uint32_t dst);
  // Makes a source's value known in other blocks than its own, with new numbers.
  void AssignNewGlobalRange(const SCInst* inst, uint32_t src);

  bool AllocateOneFunctionBoundary(RegContext& function);
  void ConnectCallReg(RegContext& function, SCBlock* block);
  void ConnectTrapReg(SCInst* trap);

  SCInst* ReloadM0(SCInst* reader, uint32_t src);

  void Allocate();
  void ReserveScalars();
  void AllocateFunction(RegContext& function);
  bool ColorGroup();
  void AnalyzeRanges(Delete which);
  void SpillGroup();
  void SettleScratch();
  void CleanUp();

  bool rangesChanged = false;  // since AnalyzeRanges, or by it: another round would find something else
};

}  // namespace sc
