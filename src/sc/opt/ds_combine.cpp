// Joins two data-share accesses with one address into an access with two offsets.
#include <algorithm>

#include "sc/analysis/register_room.h"
#include "sc/core/compiler.h"
#include "sc/ir/access_limits.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"

namespace sc {
namespace {

// ---- what the operations have in common ----

struct ShareOp {
  SCOpcode opcode;
  uint32_t unit;      // of the offsets, as a power of two
  SCOpcode paired;    // does it twice
  SCOpcode stride64;  // the same with offsets that count 64 times as much
};
// A stride64 row's unit is that of its plain form plus 6, as 2 + 6 = 8 for the 32-bit reads. Only
// rows with a paired opcode start a join; the others are here for their units or their stride64
// form.
constexpr ShareOp kShareOps[] = {
    {op::ds_read_b32, 2, op::ds_read2_b32, op::none},
    {op::ds_read_b64, 3, op::ds_read2_b64, op::none},
    {op::ds_read_i16, 1, op::none, op::none},
    {op::ds_read_u16, 1, op::none, op::none},
    {op::ds_read2_b32, 2, op::none, op::ds_read2st64_b32},
    {op::ds_read2_b64, 3, op::none, op::ds_read2st64_b64},
    {op::ds_read2st64_b32, 8, op::none, op::none},
    {op::ds_read2st64_b64, 9, op::none, op::none},
    {op::ds_write_b16, 1, op::none, op::none},
    {op::ds_write_b32, 2, op::ds_write2_b32, op::none},
    {op::ds_write_b64, 3, op::ds_write2_b64, op::none},
    {op::ds_write2_b32, 2, op::none, op::ds_write2st64_b32},
    {op::ds_write2_b64, 3, op::none, op::ds_write2st64_b64},
    {op::ds_write2st64_b32, 8, op::none, op::none},
    {op::ds_write2st64_b64, 9, op::none, op::none},
    {op::ds_wrxchg2_rtn_b32, 2, op::none, op::none},
    {op::ds_wrxchg2_rtn_b64, 3, op::none, op::none},
    {op::ds_wrxchg2st64_rtn_b32, 8, op::none, op::none},
    {op::ds_wrxchg2st64_rtn_b64, 9, op::none, op::none},
};
// Stands for each opcode outside the table. Its unit of 0 makes offsets count single bytes, and
// its lack of a paired form makes the pass skip the instruction.
constexpr ShareOp kOtherOp = {op::none, 0, op::none, op::none};
constexpr uint32_t kLog2Of64 = 6;

const ShareOp& FindShareOp(SCOpcode opcode) {
  for (const ShareOp& row : kShareOps)
    if (row.opcode == opcode) return row;
  return kOtherOp;
}

SCOpcode DsConvertToStride64(SCOpcode opcode) { return FindShareOp(opcode).stride64; }

// Takes offsets in bytes. With unit 2, the offsets 1024 and 2048 would be 256 and 512, which is
// too much, but in unit 8 they are 4 and 8.
bool FitInSomeUnit(uint32_t a, uint32_t b, uint32_t unit) {
  return Ds2ValidOffsets(a, b, unit) || Ds2ValidOffsets(a, b, unit + kLog2Of64);
}

// Looks only at the distance between the offsets, since ChooseBase can move the address up to the
// smaller one: 4100 and 4104 count as 0 and 4. Two stores to one offset stay apart, so that the
// later value still overwrites the earlier.
bool DsCanCombineOffsets(const SCInstDataShare* first, const SCInstDataShare* second) {
  if (first->IsStore() && first->offset0 == second->offset0) return false;
  const uint32_t least = std::min(first->offset0, second->offset0);
  return FitInSomeUnit(first->offset0 - least, second->offset0 - least, Ds2OffsetUnit(first));
}

// ---- accesses with one address ----

// Where the sources stand behind the address and the data.
uint32_t StateIndex(const SCInst* access) { return access->IsStore() ? 2 : 1; }
// A load's sources are address, state and M0; a store has its data between address and state. This
// holds for single accesses only, as a joined store has a second data source in front of the
// state.
SCOperand* GetState(const SCInst* access) { return access->GetSrcOperand(StateIndex(access)); }
SCOperand* GetM0(const SCInst* access) { return access->GetSrcOperand(StateIndex(access) + 1); }

// Lets ChooseBase tell whether a base is already defined where an access stands.
struct DsCombineInstPhaseData : SCInstPhaseData {
  explicit DsCombineInstPhaseData(uint32_t place) : place(place) {}
  uint32_t place;  // among the accesses of its block
};

// An address near the one that accesses read.
struct Base {
  SCOperand* operand;
  uint32_t distance;  // so much higher
  // Zero if it can be read by every access of the block.
  uint32_t place;     // of its definition
};

// What was found in the block so far for one address.
struct AddressRecord {
  explicit AddressRecord(Arena* arena) : accesses(arena, 2), bases(arena, 8) {}
  Vector<SCInstDataShare*> accesses;  // those that still are alone
  Vector<Base> bases;
};

struct ByAddressRead {
  static constexpr bool kOrderIsStable = false;
  static uint32_t Hash(const SCInst::src_desc& address) {
    // Must agree with Equal: immediates of one value may be different operands, so this relies on
    // HashSCOperand giving them the same hash.
    return HashSCOperand(address.operand) + 7u * address.subLoc;
  }
  static bool Equal(const SCInst::src_desc& a, const SCInst::src_desc& b) {
    return a.subLoc == b.subLoc &&
           (a.operand == b.operand || (a.operand->IsImmed() && b.operand->IsImmed(a.operand->Immed())));
  }
};

// Serves one block.
class DsCombiner {
 public:
  DsCombiner(SCCFG* cfg, RegisterRoom& room)
      : room_(room),
        arena_(&cfg->compiler->passArena),
        b_(cfg->compiler),
        addresses_(arena_),
        readers_(arena_) {}

  // Goes through the block once. An access is either joined with an earlier one or kept in its
  // address's record for later ones to find.
  bool Run(SCBlock* block) {
    bool changed = false;
    for (SCInst* inst : block->insts) {
      // Must come before Visit, because CanCombine expects the access's own read of a memory state
      // to be in the count.
      CountReaders(inst);
      auto* access = inst->As<SCInstDataShare>();
      // Accesses that are already paired have no paired form in the table, so they are passed over
      // here too.
      if (!access || FindShareOp(access->Opcode()).paired == op::none) continue;
      access->phaseData = arena_->New<DsCombineInstPhaseData>(++place_);
      changed |= Visit(access);
    }
    for (SCInst* inst : block->insts)
      if (inst->AccessDataShare()) inst->phaseData = nullptr;
    return changed;
  }

 private:
  void CountReaders(const SCInst* inst) {
    for (const SCInst::src_desc& source : inst->Srcs())
      if (source.operand && (source.operand->kind == SCMEM_LDS || source.operand->kind == SCMEM_GDS))
        readers_.Replace(source.operand, readers_.Lookup(source.operand) + 1);
  }

  // Returns whether the access was joined. A joined pair isn't put back into the record, so it
  // never takes part in another join.
  bool Visit(SCInstDataShare* access) {
    const SCInst::src_desc address = access->Srcs()[0];
    AddressRecord* record = addresses_.Lookup(address);
    if (!record) addresses_.Insert(address, record = arena_->New<AddressRecord>(arena_));
    // Accesses far back rarely fit, and there may be very many.
    constexpr uint32_t kMostTried = 32;
    const uint32_t count = record->accesses.size();
    // Goes from the newest to the oldest: with 40 accesses in the record, the indices 39 down to 8
    // are tried.
    for (uint32_t i = count; i > 0 && count - i < kMostTried; --i) {
      SCInstDataShare* earlier = record->accesses[i - 1];
      if (!CanCombine(earlier, access)) continue;
      record->accesses.RemoveAt(i - 1);
      access->IsStore() ? CombineStores(earlier, access, record) : CombineLoads(earlier, access, record);
      return true;
    }
    record->accesses.push_back(access);
    return false;
  }

  // Loads must read the same memory state, which means that no store known to them lies between.
  // They may have only one result, since CombineLoads hands on just the first.
  bool CanCombine(const SCInstDataShare* earlier, const SCInstDataShare* access) const {
    if (!earlier->Is(access->Opcode()) || earlier->gds != access->gds || GetM0(earlier) != GetM0(access) ||
        !DsCanCombineOffsets(earlier, access))
      return false;
    if (access->IsLoad())
      return GetState(earlier) == GetState(access) && earlier->NumDsts() == 1 && access->NumDsts() == 1;
    // Nobody may see the memory between the two; others may wait for what roots write.
    const bool follows = GetState(access) == earlier->Dst();
    // If the access reads the state that the earlier store wrote, the one reader counted so far is
    // the access itself. If both read the same older state, nobody may have read the earlier
    // store's result yet.
    return (follows || GetState(access) == GetState(earlier)) &&
           readers_.Lookup(earlier->Dst()) == (follows ? 1 : 0) && !IsRoot(earlier) && !IsRoot(access);
  }

  static bool IsRoot(const SCInst* inst) { return inst->block->cfg->IsInRootSet(inst); }

  // ---- addresses ----

  // Gives the access two offsets, and an address from which they can be written.
  void SetOffsets(SCInstDataShare* access, uint32_t first, uint32_t second, AddressRecord* record) {
    // Has to happen before the conversion to stride64 below, since the table has such forms only
    // for paired opcodes.
    access->SetOpcode(FindShareOp(access->Opcode()).paired);
    const uint32_t unit = Ds2OffsetUnit(access);
    const Base base = ChooseBase(access, first, second, unit, record);
    if (base.operand) access->SetSrcOperandSublocSize(0, base.operand, 0, 4);
    // From here on the offsets are relative to the chosen base; the distance is 0 if the access
    // keeps its address.
    first -= base.distance;
    second -= base.distance;
    // ChooseBase made sure that one of the two units fits, so failing in the plain one means that
    // the 64 times larger one works.
    if (!Ds2ValidOffsets(first, second, unit)) access->SetOpcode(DsConvertToStride64(access->Opcode()));
    // Asks for the unit again, because the opcode may just have become the stride64 form.
    access->SetOffset0(first >> Ds2OffsetUnit(access));
    access->SetOffset1(second >> Ds2OffsetUnit(access));
  }

  // Without an operand: the address that the access has.
  Base ChooseBase(SCInstDataShare* access, uint32_t first, uint32_t second, uint32_t unit,
                  AddressRecord* record) {
    // This is the access that remains: the earlier of two loads, but the later of two stores. A
    // base made for a later access may be defined behind an earlier load, hence the comparison of
    // places below.
    uint32_t place = access->Data<DsCombineInstPhaseData>()->place;
    if (FitInSomeUnit(first, second, unit)) return {nullptr, 0, 0};
    for (const Base& base : record->bases)
      if (base.place <= place && base.distance <= std::min(first, second) &&
          FitInSomeUnit(first - base.distance, second - base.distance, unit))
        return base;

    // The smaller offset becomes 0 and the other the difference, which DsCanCombineOffsets has
    // checked. For 32-bit accesses at 2000 and 2004 the base is 2000 higher and the offsets are 0
    // and 1; a later pair at 2008 and 2012 reuses it with 2 and 3.
    const uint32_t distance = std::min(first, second);
    const SCSource address(access, 0);
    SCOperand* operand = nullptr;
    // A constant address needs no addition: the sum is written into the access, and its operand
    // serves later pairs as a base.
    if (access->SrcIsImmed(0)) {
      access->SetSrcImmed(0, static_cast<uint32_t>(access->GetSrcImmed(0)) + distance);
      operand = access->GetSrcOperand(0);
    } else {
      // Before a loop that doesn't change the address.
      SCInst* def = access->GetSrcDef(0);
      // The room is asked last, so that it is only asked for sums that could really move out of
      // the loop.
      const bool isKnownBefore = def && def->block && def->block->LoopDepth() < access->block->LoopDepth() &&
                                 room_.TakeVector(access->block->region->GetLoopAround());
      isKnownBefore ? b_.Behind(def) : b_.Before(access);
      operand = b_.vop(op::v_add_i32, address, distance)->Dst();
      // The sum now stands in a block outside this loop, ahead of every access here.
      if (isKnownBefore) place = 0;
    }
    record->bases.push_back({operand, distance, operand->IsImmed() ? 0 : place});
    return record->bases.back();
  }

  // ---- pairs ----

  // The earlier one loads both values.
  void CombineLoads(SCInstDataShare* earlier, SCInstDataShare* access, AddressRecord* record) {
    // The earlier place is the right one, as readers of the first value may stand between the two
    // loads.
    SetOffsets(earlier, earlier->offset0, access->offset0, record);
    // Taken before the load gets its new result, because Dst() gives another operand afterwards.
    SCOperand* const results[] = {earlier->Dst(), access->Dst()};
    const uint32_t size = results[0]->size;
    b_.After(earlier);
    const SCOpcode move = size == 4 ? op::v_mov_b32 : op::v_mov_b64;
    SCInst* const moves[] = {b_.run(move), b_.run(move)};
    // The moves define the old results, so that their readers needn't be changed.
    for (uint32_t i : {0u, 1u}) moves[i]->SetDstOperand(0, results[i]);
    // One register range for both values: for 32-bit loads it has 8 bytes, of which the moves read
    // bytes 0 to 3 and 4 to 7.
    SCOperand* both = b_.add(earlier, SCREG_VTEMP, static_cast<uint16_t>(2 * size));
    for (uint32_t i : {0u, 1u})
      moves[i]->SetSrcOperandSublocSize(0, both, static_cast<uint16_t>(i * size),
                                        static_cast<uint16_t>(size));
    access->block->Remove(access);
  }

  // The later one stores both values.
  void CombineStores(SCInstDataShare* earlier, SCInstDataShare* access, AddressRecord* record) {
    // The earlier offset goes first, and so must the earlier data below, since offsets and data
    // belong together by their order.
    SetOffsets(access, earlier->offset0, access->offset0, record);
    const SCInst::src_desc data = earlier->Srcs()[1];
    // Makes room at index 1, from the end so that no source is overwritten before it is copied: M0
    // goes from 3 to 4, the state from 2 to 3, the data from 1 to 2.
    for (uint32_t i = access->NumSrcs(); i > 1; --i) access->CopySrcOperand(i, i - 1, access);
    access->SetSrcOperandSublocSize(1, data.operand, data.subLoc, data.size);
    // The access may have read the earlier store's result, which it is about to define itself; it
    // has to start from the state before both.
    access->SetSrcOperand(3, GetState(earlier));
    // Both states of memory keep a definition: later accesses may read either.
    b_.After(access).into(access->Dst(), op::mem_merge, earlier->Dst());
    // Only after the merge was built, which needed the access's old result as its own.
    access->SetDstOperand(0, earlier->Dst());
    earlier->block->Remove(earlier);
  }

  RegisterRoom& room_;
  Arena* const arena_;
  SCBuilder b_;
  InternalAssociatedList<SCInst::src_desc, AddressRecord*, ByAddressRead> addresses_;
  InternalAssociatedList<const SCOperand*, uint32_t> readers_;  // of states of memory, so far
  // The first access gets 1, which leaves 0 for what is defined ahead of them all.
  uint32_t place_ = 0;
};

bool AccessesDataShare(const SCBlock* block) {
  for (const SCInst* inst : block->insts)
    if (inst->As<SCInstDataShare>()) return true;
  return false;
}

}  // namespace

uint32_t Ds2OffsetUnit(const SCInst* inst) { return FindShareOp(inst->Opcode()).unit; }

bool Ds2ValidOffsets(uint32_t a, uint32_t b, uint32_t shift) {
  constexpr uint32_t kLargest = 255;
  // Both must be multiples of the unit and at most 255 units: with a shift of 2, multiples of 4 up
  // to 1020.
  return ((a | b) & ((1u << shift) - 1)) == 0 && a >> shift <= kLargest && b >> shift <= kLargest;
}

bool DsOffsetFits(const SCInst* inst, uint32_t added) {
  const auto* share = inst->As<SCInstDataShare>();
  if (!share || share->Is(op::ds_append, op::ds_consume, op::ds_ordered_count, op::ds_swizzle_b32))
    return false;
  // A single offset counts bytes, so the sum is compared directly.
  if (!share->DoubleReference()) return share->offset0 + added < kDataShareOffsets;
  const uint32_t unit = Ds2OffsetUnit(share);
  // Two offsets are stored in units and go back to bytes first: 0 and 1 of a 32-bit pair, with 8
  // added, are 8 and 12 and fit, while adding 2 would break the alignment.
  return Ds2ValidOffsets((share->offset0 << unit) + added, (share->offset1 << unit) + added, unit);
}

// Expects an amount that DsOffsetFits accepted for this instruction; the shift would drop any part
// of a unit.
void AddToDsOffset(SCInst* inst, uint32_t added) {
  auto* share = inst->As<SCInstDataShare>();
  const bool hasTwo = share->DoubleReference();
  // Signed, so that a wrapped negative amount lowers the offsets: -8 in units of 4 bytes gives -2.
  const int32_t units = static_cast<int32_t>(added) >> (hasTwo ? Ds2OffsetUnit(share) : 0);
  share->offset0 += static_cast<uint32_t>(units);
  if (hasTwo) share->offset1 += static_cast<uint32_t>(units);
}

bool DsCombine(SCCFG* cfg) {
  // Shared by all blocks, while each block gets a combiner of its own; accesses are therefore
  // joined only within a block.
  RegisterRoom room(cfg);
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    if (AccessesDataShare(block)) changed |= DsCombiner(cfg, room).Run(block);
  return changed;
}

}  // namespace sc
