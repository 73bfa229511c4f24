#pragma once
#include "sc/analysis/liveness.h"
#include "sc/ir/cfg.h"
#include "sc/ir/subr_descriptor.h"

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
class RegisterAllocator;
struct RegContext;
struct BlockSpills;

enum RegGroup : int32_t { SCREGS_SCALAR, SCREGS_VECTOR, SCREGS_NONE };

// ---- what is known about operands ----

constexpr RegGroup GroupOf(SCRegType kind) {
  if (kind == SCREG_S_FIX || kind == SCREG_STEMP || kind == SCMEM_VALIDMASK) return SCREGS_SCALAR;
  return IsVectorReg(kind) ? SCREGS_VECTOR : SCREGS_NONE;
}
constexpr SCRegType TempKind(RegGroup group) { return group == SCREGS_SCALAR ? SCREG_STEMP : SCREG_VTEMP; }
constexpr SCRegType FixedKind(RegGroup group) { return group == SCREGS_SCALAR ? SCREG_S_FIX : SCREG_V_FIX; }
// The temporary kind for a fixed one; others stay.
constexpr SCRegType TempKindOf(SCRegType kind) {
  if (kind == SCREG_S_FIX) return SCREG_STEMP;
  if (kind == SCREG_M_FIX) return SCREG_MTEMP;
  return kind == SCREG_V_FIX ? SCREG_VTEMP : kind;
}

// How many registers the group has on this chip, for this kernel.
uint32_t GetNumRegs(const CompilerBase* compiler, RegGroup group);
// A physical register that exists.
bool IsPreAssignedReg(const CompilerBase* compiler, const SCOperand* operand);
// What copies so many dwords: merge, unless it's one.
SCOpcode GetMovOpc(SCRegType kind, uint32_t dwords);
// What brings a spilled dword of the group back, and what stores it.
constexpr SCOpcode GetReloadOpc(RegGroup group) {
  return group == SCREGS_SCALAR ? op::v_readlane_b32 : op::buffer_load_dword;
}
constexpr SCOpcode GetSpillOpc(RegGroup group) {
  return group == SCREGS_SCALAR ? op::v_writelane_b32 : op::buffer_store_dword;
}
// The number for a new temporary; -1 for SCREGS_NONE.
int32_t GetNewTempId(CompilerBase* compiler, RegGroup group);
// An immediate of 16 bits that isn't an inline constant: some scalar instructions hold it when they write
// over their first source.
bool OperandIsEncodedImmed(const SCOperand* operand, const CompilerBase* compiler);
// A vector instruction that changes the source while reading it.
bool InstHasSrcModifiers(const SCInst* inst, uint32_t src);
// A vector instruction that leaves bytes of its destination as they are.
bool WritesPartOfRegister(const SCInst* inst);
// What a call, or a trap that is handled like one, agrees on with its callee; or null.
SubrDescriptor* GetSubrDescriptor(const SCInst* inst);
// Which of its definition's destinations a source reads.
uint32_t GetDstIdOfSrcDef(const SCInst* inst, uint32_t src);

// What the instruction defines lies in its registers when the function begins.
bool DefinesInput(const SCInst* inst);
uint32_t CountM0Values(const SCCFG* cfg);

// Gives phis a block on each edge to them that has room for copies.
void SplitEdgesToPhis(SCCFG* cfg);

// ---- what hangs on an instruction ----

// The register of a range.
struct RegColor {
  RegColor() = default;
  explicit RegColor(int32_t reg) : reg(static_cast<int16_t>(reg)) {}

  // The spiller's two vector registers, which it gives to no value.
  static constexpr int16_t kSpillAddress = -2;
  static constexpr int16_t kSpillReload = -3;

  bool IsNone() const { return reg == -1; }
  bool operator==(const RegColor& other) const { return reg == other.reg; }
  bool operator!=(const RegColor& other) const { return reg != other.reg; }

  int16_t reg = -1;
};

// Dwords of one operand. Those behind the 64th are never in it, so that they count as used and alive.
class DwordMask {
 public:
  bool Has(uint32_t i) const { return i < 64 && (bits_ >> i & 1); }
  void Add(uint32_t i) {
    if (i < 64) bits_ |= uint64_t{1} << i;
  }
  void Clear() { bits_ = 0; }
  bool IsEmpty() const { return bits_ == 0; }

 private:
  uint64_t bits_ = 0;
};

// What decides on a destination's register.
enum RegRule : uint8_t {
  SCRULE_FREE,
  SCRULE_PHYSICAL,     // register `arg`
  SCRULE_SAME_AS_SRC,  // the register of source `arg`, whose value must end here
  SCRULE_LIKE_SRC      // the same, if it's free
};

struct DstDesc {
  RegRule rule = SCRULE_FREE;
  bool physicalScalar = false;  // SCRULE_PHYSICAL: the register is a scalar one
  uint8_t alignment = 0;        // 2 or 4: the first register is a multiple of it; 0: any
  bool global = false;          // a physical register, or read in other blocks: takes part in liveness
  uint16_t arg = 0;
  RegColor color;  // the spiller's choice
  DwordMask dead;  // dwords that nobody reads

  // Doesn't weaken a rule that is there.
  void Prefer(uint32_t src) {
    if (rule == SCRULE_PHYSICAL || rule == SCRULE_SAME_AS_SRC) return;
    rule = SCRULE_LIKE_SRC;
    arg = static_cast<uint16_t>(src);
  }
  void Require(uint32_t src) {
    rule = SCRULE_SAME_AS_SRC;
    arg = static_cast<uint16_t>(src);
  }
  void Pin(RegGroup group, int32_t reg) {
    rule = SCRULE_PHYSICAL;
    physicalScalar = group == SCREGS_SCALAR;
    arg = static_cast<uint16_t>(reg);
  }
};

struct InstRegAllocData : SCInstPhaseData {
  DstDesc* dsts = nullptr;        // one for each destination
  DwordMask* lastUses = nullptr;  // for each source: dwords whose value ends here

  bool touches[2] = {};     // reads or writes registers of the group
  bool fixed = false;       // the spiller leaves its results where they are
  bool noRange = false;     // its destinations have no registers of their own
  bool keep = false;        // stays, even if nobody reads it
  bool keepsAlive = false;  // see KeepAlive
  bool branchPhi = false;   // see InsertBranchPhi
  // Stands before the scratch set-up copy: code that stores its value has to wait for that.
  bool beforeScratchSetup = false;
  // Set by the spiller.
  bool rematerializable = false;  // computed again instead of stored
  bool spillAddress = false;

  SCInst* tiedTo = nullptr;  // of a phi's copy or a branch: the phi

  // Of the spiller's code: the range that it serves, and the slot that it accesses or -1.
  int32_t spillRange = -1;
  int32_t spillSlot = -1;
  void SetSpillInfo(uint32_t range, int32_t slot) {
    spillRange = static_cast<int32_t>(range);
    spillSlot = slot;
  }
  bool IsSpillCode() const { return spillRange >= 0; }
};

inline InstRegAllocData* RegData(const SCInst* inst) { return inst->Data<InstRegAllocData>(); }

// Reads an input of a phi, at the end of the block from which it comes.
inline bool IsPhiCopy(const SCInst* inst) { return RegData(inst)->tiedTo && !inst->IsCF(); }
// Only keeps its source alive.
inline bool IsConstraintCopy(const SCInst* inst) { return RegData(inst)->keepsAlive; }
// The slot that a spill or a reload of the group accesses; -1 for other instructions.
inline int32_t GetSpillSlot(const SCInst* inst, RegGroup group) {
  return inst->Is(GetReloadOpc(group), GetSpillOpc(group)) ? RegData(inst)->spillSlot : -1;
}

// The registers in which a function finds what its callers hand over. They are taken from its start on.
template <class Visit>
void ForEachArgumentRegister(const SCBlock* entry, RegGroup group, Visit&& visit) {
  for (const SCInst* inst : entry->insts)
    for (uint32_t i = 0; i < inst->NumDsts() && DefinesInput(inst); ++i) {
      const SCOperand* dst = inst->GetDstOperand(i);
      const DstDesc& desc = RegData(inst)->dsts[i];
      if (!dst || dst->kind != TempKind(group) || desc.rule != SCRULE_PHYSICAL) continue;
      for (uint32_t k = 0; k < dst->DwordSize(); ++k) visit(desc.arg + k);
    }
}

// ---- what hangs on a block ----

struct BlockRegAllocData : SCBlockPhaseData {
  explicit BlockRegAllocData(Arena* arena) : merges(arena), phiCopies(arena), constraintCopies(arena) {}

  RegContext* context = nullptr;  // of the block's function

  BlockLiveness* live = nullptr;  // from the last BuildLiveness, for one group
  BlockSpills* spill = nullptr;   // while the spiller runs
  bool wholeQuad = false;         // the region that the block heads has code for all lanes
  uint32_t phiInput = 0;          // which input of the phis behind it comes from here

  Vector<SCInst*> merges;            // to be made into moves
  Vector<SCInst*> phiCopies;         // for the phis of the successor; they act all at once
  Vector<SCInst*> constraintCopies;  // they keep values alive, and go away
};

inline BlockRegAllocData* RegData(const SCBlock* block) { return block->Data<BlockRegAllocData>(); }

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

// What a destination's rule comes to.
struct Constraint {
  bool constrained = false;
  bool required = false;
  RegColor color;      // where it has to lie; none while its source has no register
  int32_t range = -1;  // the source's first; -1 for a physical register
  uint32_t dwords = 0;
};

// Which registers each range must not take. Ranges without any have none of the sets.
using RegRangeToPhysicalMap = Vector<BitSet*>;
using RelatedRangeMap = Vector<Vector<uint32_t>*>;

// What the last step leaves to the steps behind it. Lies in the compile's long-lived memory.
class AllocatedRegisters {
 public:
  explicit AllocatedRegisters(SCCFG* cfg);

  void AllocateRegisters();

  bool UseScratch() const { return programUsesScratch || spilledToScratch; }
  // 0 when none is used, too.
  uint32_t GetHighestAssignedReg(RegGroup group) const;
  uint32_t GetHighestAssignedRegVector() const { return GetHighestAssignedReg(SCREGS_VECTOR); }
  // Makes `assigned` tell the registers that the whole program names now.
  void FindAssignedRegisters();

  // Takes out the code that sets up scratch memory: all of it, or only the copy that the allocator added.
  // With `now` unset, merges are only marked as removed.
  void RemoveUnusedScratchInit(bool onlyMerge, bool now);

  SCCFG* const cfg;
  BitSet assigned[2];
  SCInst* scratchSetup = nullptr;  // the merge that copies scratch base and wave offset, or null
  bool programUsesScratch = false;
  bool spilledToScratch = false;
  bool scratchInputShared = false;  // the scratch base's input is read by others
};

class RegisterAllocator {
 public:
  explicit RegisterAllocator(AllocatedRegisters* result);

  void AllocateRegisters();

  // ---- ranges ----

  // The first range that a source reads; -1 for what isn't in a register of the group, and for copies that
  // have no range. With `globalOnly`, also for values that stay in their block.
  int32_t GetSrcRangeId(const SCInst* inst, uint32_t src, RegGroup group, bool globalOnly = false) const;
  // `colorOf(range)` says where a range lies.
  template <class ColorOf>
  Constraint RegConstraint(const SCInst* inst, uint32_t dst, RegGroup group, ColorOf&& colorOf) const;

  // Numbers the values of the current group and function.
  void RenumberCurrentGroup();
  void AllocateRangeInfoStorage();
  // The registers that a range of the current group must not take, to add some.
  BitSet& Forbidden(uint32_t range);

  // For the current group of the current function.
  void BuildLiveness();
  void BuildLivenessForSpills();

  // Removes what nobody reads, notes last uses, dead dwords and registers that ranges must not take.
  enum class Delete : uint8_t { All, SpillCode };
  void RemoveDeadInstsPrepareForColor(Delete which);
  // Lets each copy for a phi read a whole value of the phi's group, and no other phi of its block. Ranges
  // have to be numbered anew.
  void PrepareForSpill();

  // Copies that may be coalesced, by how likely it is that they share registers with their sources.
  struct CopyClasses {
    explicit CopyClasses(Arena* arena) : wide(arena), single(arena), equal(arena) {}
    Vector<SCInst*> wide;  // their source is part of a larger value, or merges of values from several places
    Vector<SCInst*> single;  // one dword
    Vector<SCInst*> equal;   // they do already
  };
  void ClassifyInstructions(CopyClasses& classes);

  // ---- colours ----

  // Picks a register for each range of the current group. False when there are too few. In reserved mode
  // ranges get what the spiller chose for them (DstDesc::color).
  bool Color(bool reservedMode);
  // Sets the function's registers in the instructions: those that Color picked, or the spiller's.
  void AssignRegister(RegGroup group);
  void AssignRegisterFromSpill(RegGroup group);
  void ResetAssignedRegisters(RegGroup group);
  // Lets spills of the current group share slots whose values aren't needed at the same time.
  void ReallocateSpills();

  bool CanCoalesce() const;
  // Gives copies the registers of their sources, where that does no harm.
  void Coalesce();
  // Only the ranges in `mergeable` get edges. The others keep their registers, so it's enough to forbid these
  // to their neighbours. The graph lasts as long as the liveness.
  InterferenceGraph* BuildGraph(const BitSet& mergeable);
  // How many registers coalescing may use.
  uint32_t NumberOfRegistersToUse() const;

  // ---- copies and constraints ----

  // Every new instruction needs a record, and parts of it anew when its operands have changed.
  // AllocateDstInfo forgets the rules.
  InstRegAllocData* MakeRecord(SCInst* inst);
  void AllocateDstInfo(SCInst* inst);
  void AllocateLastUse(SCInst* inst);

  // Copies what source `src` reads into a new temporary of a kind, before or after the instruction.
  SCInst* CopySource(SCInst* inst, uint32_t src, SCRegType kind, bool before);
  // Lets the instruction write a new temporary, and a copy behind it the former operand.
  SCInst* CopyDestination(SCInst* inst, uint32_t dst);

  void ConstrainDstToPhysical(SCInst* inst, uint32_t dst, RegGroup group, int32_t reg);
  void ConstrainSrcToPhysical(SCInst* inst, uint32_t src, RegGroup group, int32_t reg);
  void ConstrainDstSrcSame(SCInst* inst, uint32_t src);
  void ConstrainDstSrcDifferent(SCInst* inst, uint32_t src);
  void ZeroDstRegister(SCInst* inst);
  // Lets a copy that has no other use keep its source alive.
  void KeepAlive(SCInst* copy);

  // ---- phis ----

  // Lets every input be read by a copy at the end of its block.
  void TransformPhi(SCInst* phi);
  // Branches that may have to jump far need scalar registers. A phi in the block that they lead to keeps the
  // same ones free for all of them. Null when there is no such branch.
  SCInst* InsertBranchPhi(SCBlock* block);
  void AssignBranchRegister(SCBlock* block);
  // Turns merges and the copies for phis into moves, and removes the copies that only kept registers apart.
  void Postprocess();

  // ---- functions ----

  bool AllocateFunctionBoundaries();
  void ConnectCallsInFuncReg(RegContext& context);
  // Notes what the functions that the current one calls need of the current group.
  void MergeCallees();
  bool InsertCalleeSaveCode();
  void AllocateShaderPhysicals(SCBlock* block);

  // ---- scratch memory and single registers ----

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
  // When all functions have their scalar registers, and when they have all registers.
  void ReserveLaneHolders();
  void PlaceScalarSpills();
  void AssignScratchForSpill();
  void AssignVMask();
  void RematerializeM0();
  void SetWqmRegion(SCBlock* block);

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

  BitSet relativeRegs[2];            // physical registers that are accessed by index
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

 private:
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
  void CreateCopyInst(SCInst* copy, SCInst* inst, bool before);

  void AssignRangeId(SCInst* inst, uint32_t dst);
  // Makes a source's value known in other blocks than its own, with new numbers.
  void AssignNewGlobalRange(const SCInst* inst, uint32_t src);

  bool AllocateOneFunctionBoundary(RegContext& function);
  void ConnectCallReg(RegContext& function, SCBlock* block);
  void ConnectTrapReg(SCInst* trap);
  static void MoveToStart(SCInst* copy, SCBlock* block);

  SCInst* ReloadM0(SCInst* reader, uint32_t src);

  void Allocate();
  void ReserveScalars();
  void AllocateFunction(RegContext& function);
  bool ColorGroup();
  void AnalyzeRanges(Delete which);
  void SpillGroup();
  void SettleScratch();
  void CleanUp();
};

template <class ColorOf>
Constraint RegisterAllocator::RegConstraint(const SCInst* inst, uint32_t dst, RegGroup of,
                                            ColorOf&& colorOf) const {
  const DstDesc& desc = RegData(inst)->dsts[dst];
  Constraint constraint;
  constraint.required = desc.rule == SCRULE_PHYSICAL || desc.rule == SCRULE_SAME_AS_SRC;
  if (desc.rule == SCRULE_PHYSICAL) {
    constraint.constrained = true;
    constraint.color.reg = static_cast<int16_t>(desc.arg);
  } else if (desc.rule != SCRULE_FREE) {
    constraint.range = GetSrcRangeId(inst, desc.arg, of);
    constraint.constrained = constraint.range >= 0;
    constraint.dwords = inst->GetSrcDwordSize(desc.arg);
    if (constraint.constrained) constraint.color = colorOf(static_cast<uint32_t>(constraint.range));
  }
  return constraint;
}

}  // namespace sc
