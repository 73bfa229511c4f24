// Units and read ports of groups.
#include "sc/dump/older/group.h"

#include <algorithm>
#include <iterator>

#include "sc/dump/older/format.h"

namespace sc::older {

bool HasTransUnit(const ChipFacts& chip) { return chip.generation != SCGEN_QUEN; }

// The unit in the operation's facts is only the start: an operation marked Trans may still run on
// x, y, z or w on some chips, and the switch sorts these out. An operation without facts counts as
// not needing t.
bool NeedsTransUnit(const AluInst& inst, const ChipFacts& chip) {
  const AluOpFacts* facts = inst.Facts();
  if (!facts || facts->unit != AluUnit::Trans) return false;
  const ChipGeneration generation = chip.generation;
  if (!inst.isOp2) return generation != SCGEN_QUEN;
  switch (static_cast<Op2>(inst.number)) {
    case Op2::RCP_INT_TW:
    case Op2::RCP_UINT_TW:
      return generation >= SCGEN_MARB;
    case Op2::F_TO_I:
      return generation < SCGEN_MARB;
    case Op2::ASHR:
    case Op2::LSHR:
    case Op2::LSHL:
      return generation == SCGEN_DOVR;
    case Op2::I_TO_F:
    case Op2::U_TO_F:
    case Op2::F_TO_U:
      return generation != SCGEN_QUEN;
    // This holds for QUEN too, although it has no unit t. CheckSpreadOps relies on that to find
    // the operations that must be spread over slots.
    default:
      return true;
  }
}

// Each row gives the cycles of sources 0, 1 and 2. Vector swizzle 3 is {1, 0, 2}, so source 0 is
// read in cycle 1, source 1 in cycle 0 and source 2 in cycle 2. The source must be 0 to 2, as it
// isn't checked.
int ReadCycle(uint32_t bankSwizzle, int source, bool isTransUnit) {
  constexpr int8_t kVector[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}};
  constexpr int8_t kTrans[][3] = {{2, 1, 0}, {1, 2, 2}, {2, 1, 2}, {2, 2, 1}};
  if (isTransUnit) return bankSwizzle < std::size(kTrans) ? kTrans[bankSwizzle][source] : -1;
  return bankSwizzle < std::size(kVector) ? kVector[bankSwizzle][source] : -1;
}

Fault Group::Add(const AluInst& inst) {
  const int slot = static_cast<int>(slots_.size());
  const int wanted = inst.dstChannel;
  const bool needsTrans = HasTransUnit(*chip_) && NeedsTransUnit(inst, *chip_);
  // An operation goes to the unit of its destination channel and falls back to t if that is taken.
  // Of two operations that write x, the first gets unit 0 and the second unit 4; a third finds
  // both taken and gets a fault.
  int unit = needsTrans || owners_[wanted] >= 0 ? kTransUnit : wanted;
  Fault fault;
  if (unit == kTransUnit && !HasTransUnit(*chip_)) {
    fault.text =
        Format("Error: ALU.%c have already been allocated to op %d", "xyzw"[wanted], owners_[wanted]);
  } else if (unit == kTransUnit && owners_[kTransUnit] >= 0) {
    fault.text = needsTrans
                     ? Format("Error: ALU.Trans has already been allocated to scalar op %d", slot)
                     : Format("Error: ALU.%c and ALU.Trans have already been allocated to scalar op %d",
                              "xyzw"[wanted], slot);
  }
  // A faulty operation takes no unit from others but is still stored below, so that it appears in
  // the listing.
  if (fault)
    unit = kNoUnit;
  else
    owners_[unit] = slot;
  slots_.push_back({inst, unit});
  return fault;
}

namespace {

// Whether both do the same, wherever the result goes.
bool AreReplicas(const AluInst& a, const AluInst& b) {
  // Channel and write mask are left out because they may differ between replicas. The destination
  // register is compared, so it may not.
  return a.isOp2 == b.isOp2 && a.number == b.number && a.predicateSelect == b.predicateSelect &&
         a.bankSwizzle == b.bankSwizzle && a.updateExecMask == b.updateExecMask &&
         a.updatePredicate == b.updatePredicate && a.executeMaskOp == b.executeMaskOp &&
         a.dstGpr == b.dstGpr && a.dstRelative == b.dstRelative && a.outputModifier == b.outputModifier &&
         a.clamp == b.clamp && std::equal(std::begin(a.sources), std::end(a.sources), std::begin(b.sources));
}

}  // namespace

// Looks for the first writing slot whose operation needs spreading, then wants four slots for an
// integer multiply and at least three for the rest. The slots must repeat the first one.
Fault Group::CheckSpreadOps() const {
  if (HasTransUnit(*chip_)) return {};
  const auto spread = std::find_if(slots_.begin(), slots_.end(), [this](const Slot& slot) {
    return slot.inst.writeMask && NeedsTransUnit(slot.inst, *chip_);
  });
  if (spread == slots_.end()) return {};
  const AluInst& inst = spread->inst;
  const bool isMultiply = inst.Is(Op2::MULLO_INT) || inst.Is(Op2::MULHI_INT) || inst.Is(Op2::MULLO_UINT) ||
                          inst.Is(Op2::MULHI_UINT);
  if (isMultiply && slots_.size() != 4)
    return {Format("Error: opcode %d must be issued to x, y, z, w slots\n", inst.number)};
  if (slots_.size() < 3) return {Format("Error: opcode %d must be issued to x, y, z slots\n", inst.number)};
  const AluInst& first = slots_[0].inst;
  // With four slots, the last belongs to the spread operation only if it has the same opcode as
  // the first. Otherwise w is free for something else and only x, y and z are compared.
  const bool coversAll = isMultiply || (slots_.size() == 4 && slots_[3].inst.number == first.number);
  for (int i = 1; i < (coversAll ? 4 : 3); ++i) {
    if (!AreReplicas(first, slots_[i].inst))
      return {Format("Error: opcode %d sources must be replicated in all slots\n", inst.number)};
  }
  return {};
}

// In each cycle a channel can deliver one register. R1.x and R2.x clash in the same cycle, while
// R1.x and R2.y don't, and a second read of R1.x shares the port. After a clash the port stays
// with its first register.
Fault Group::ReserveRegister(int gpr, int channel, int cycle) {
  if (cycle < 0) return {"Error: The bank swizzle has no cycle for a GPR load."};
  int& port = registerPorts_[cycle][channel];
  if (port >= 0 && port != gpr) {
    return {Format("Error: Another scalar op (gpr %d) has already used GPR read port %d for chan %d (gpr %d)",
                   port, cycle, channel, gpr)};
  }
  port = gpr;
  return {};
}

Fault Group::ReserveConstant(int constant, int channel) {
  // Where ports deliver pairs, x and y become pair 0, z and w pair 1. C5.x and C5.y then share a
  // port, while C5.z needs another.
  if (chip_->readsConstantPairs) channel /= 2;
  for (auto& port : constantPorts_) {
    // Ports fill from the front, so a port that already holds this constant is met before a free
    // one and no constant takes two.
    if (port.constant >= 0 && (port.constant != constant || port.channel != channel)) continue;
    port = {constant, channel};
    return {};
  }
  return {Format("Error: All cfile read ports are used, cannot reference c%d, %s %d", constant,
                 chip_->readsConstantPairs ? "channel pair" : "chan", channel)};
}

Fault Group::ReserveVectorReads(const AluInst& inst) {
  for (int i = 0; i < inst.NumSources(); ++i) {
    const AluSource& source = inst.sources[i];
    const int cycle = ReadCycle(inst.bankSwizzle, i, false);
    Fault fault;
    if (source.select < kWindow0) {
      // A second source that equals the first is read along with it and takes no port in its own
      // cycle.
      const bool isShared =
          i == 1 && source.select == inst.sources[0].select && source.channel == inst.sources[0].channel;
      if (!isShared) fault = ReserveRegister(source.select, source.channel, cycle);
    } else if (IsConstantFile(source.select)) {
      fault = ReserveConstant(source.select - kConstantFile, source.channel);
    } else if (IsLdsQueue(source.select) || IsLdsDirect(source.select)) {
      // A and B are told apart by parity, so the A selects, whether they pop, don't pop or are
      // direct, must share the parity of kQueueA. A has to be read in cycle 0 and B in cycle 1.
      const bool isA = source.select % 2 == kQueueA % 2;
      if (cycle != (isA ? 0 : 1)) {
        fault.text =
            isA ? "Error: bad bank swizzle for LDS_*_A source" : "Error: bad bank swizzle for LDS_*_B source";
      }
    }
    if (fault) return fault;
  }
  return {};
}

// Constants are counted first because they occupy the earliest cycles, whatever their place among
// the sources. Only then can the register reads be checked against them.
Fault Group::ReserveTransReads(const AluInst& inst) {
  int constants = 0;
  for (int i = 0; i < inst.NumSources(); ++i) {
    const AluSource& source = inst.sources[i];
    const bool isConstant =
        (source.select >= kZero && source.select <= kLiteral) || IsConstantFile(source.select);
    if (!isConstant) continue;
    if (++constants > 2) return {"Error: More than two references to a constant in trans operation."};
    if (IsConstantFile(source.select)) ReserveConstant(source.select - kConstantFile, source.channel);
  }
  Fault conflict;
  for (int i = 0; i < inst.NumSources(); ++i) {
    const AluSource& source = inst.sources[i];
    if (IsParameter(source.select) || IsLdsQueue(source.select) || IsLdsDirect(source.select))
      return {"Error: trans operation cannot take LDS source"};
    if (source.select >= kWindow0) continue;
    const int cycle = ReadCycle(inst.bankSwizzle, i, true);
    // With one constant, cycle 0 is taken: swizzle 0 reads its third source there and fails, while
    // swizzle 1 reads in cycles 1, 2 and 2 and passes. With two constants only cycle 2 is left.
    if (cycle >= 0 && cycle < constants) {
      return {Format("Error: Cycle %d for GPR load conflicts with constant load in trans operation.", cycle)};
    }
    const Fault fault = ReserveRegister(source.select, source.channel, cycle);
    // A clash over a port is just a warning here, but a swizzle without a cycle is an error. The
    // loop goes on after a clash so that later sources still take their ports and can show a real
    // error.
    if (fault && !conflict) conflict = {fault.text, cycle >= 0};
  }
  return conflict;
}

Fault Group::ReserveReads(const Slot& slot) {
  return slot.unit == kTransUnit ? ReserveTransReads(slot.inst) : ReserveVectorReads(slot.inst);
}

}  // namespace sc::older
