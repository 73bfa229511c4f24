#pragma once
#include "sc/ir/cfg.h"

// What the register allocator knows about operands, and what it notes on instructions and blocks.
namespace sc {

struct BlockLiveness;
struct BlockSpills;
struct RegContext;
class SubrDescriptor;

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
  uint32_t firstListed = 0;       // see AllocationState::ListInsts
  uint32_t endListed = 0;

  Vector<SCInst*> merges;            // to be made into moves
  Vector<SCInst*> phiCopies;         // for the phis of the successor; they act all at once
  Vector<SCInst*> constraintCopies;  // they keep values alive, and go away
};

inline BlockRegAllocData* RegData(const SCBlock* block) { return block->Data<BlockRegAllocData>(); }

// ---- making records ----

// Every new instruction needs a record, and parts of it anew when its operands have changed.
// AllocateDstInfo forgets the rules.
InstRegAllocData* MakeRecord(CompilerBase* compiler, SCInst* inst);
void AllocateDstInfo(CompilerBase* compiler, SCInst* inst);
void AllocateLastUse(CompilerBase* compiler, SCInst* inst);

// The first range that a source reads; -1 for what isn't in a register of the group, and for copies that
// have no range. With `globalOnly`, also for values that stay in their block.
int32_t GetSrcRangeId(const CompilerBase* compiler, const SCInst* inst, uint32_t src, RegGroup group,
                      bool globalOnly = false);

}  // namespace sc
