// Addresses, and single accesses with the tokens that keep them in order.
#include <algorithm>

#include "sc/brig/translator.h"
#include "sc/ir/access_limits.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- addresses ----

namespace {

// Turns the address operands of BRIG instructions into Addr records and generates the loads,
// stores and fences that use them. DecomposeAddrOperand picks an access kind and a set of memory
// spaces from the segment; PerLaneAddr and UniformAddr then convert between vector and scalar
// forms where a caller needs the other one. GenMemoryOp lets InitPlace split the address between
// instruction fields and sources, and ties the access to the tokens of its spaces, which stand for
// the state of memory and keep loads and stores in order. FindFirstGlobalWrite finds the place in
// the code from which global memory may have changed.
AddrKind GlobalAccess(const BrigTranslator& t, bool wide) {
  const bool needsFlat = wide && !t.compiler->target->facts.wideBuffers;
  return t.flatForGlobal || needsFlat ? ADDR_FLAT : ADDR_BUFFER;
}

// The spaces decide which tokens AddMemoryTokens gives the access. With 0 it gets none, so no
// store is kept before or after it.
void SetMemory(Addr* addr, AddrKind kind, uint32_t spaces) {
  addr->memKind = kind;
  addr->spaces = spaces;
}

// In group and private memory the chip's sum of register and offset doesn't wrap around, but a program's
// does: its register may hold a negative number. FoldAddressOffsets takes the addition back where it
// doesn't.
void AddOffsetToBase(BrigTranslator& t, Addr* addr, uint32_t offset) {
  // An offset above INT32_MAX is a negative number and stays where it is.
  if (!addr->base || offset == 0 || offset > INT32_MAX) return;
  addr->base = t.GenOp(VTemp(4), op::v_add_i32, AnyOperand(addr->base).lo32(), offset)->Dst();
  // Base plus offset stays the same modulo 2^32. With a variable at 64, an operand offset of 8 and
  // a register holding -8, the chip would add 0xFFFFFFF8 and 72; now the base is 0 and the offset
  // 64.
  addr->offset = static_cast<uint32_t>(addr->offset - offset);
}

}  // namespace

bool BrigTranslator::Uses64BitAddresses(uint32_t segment) const {
  switch (segment) {
    case BRIG_SEGMENT_PRIVATE:
    case BRIG_SEGMENT_SPILL:
    case BRIG_SEGMENT_ARG:
    case BRIG_SEGMENT_EXTSPACE0:
      return false;
    default:
      return largeModel;
  }
}

Addr BrigTranslator::DecomposeAddrOperand(Inst inst, uint32_t i) {
  const OperandAddress operand = inst.operand(i);
  if (!operand) Fail(SCERR_BAD_PROGRAM, "An instruction lacks its address");
  const DirectiveVariable symbol = operand.symbol();
  const HSAVariable* variable = symbol ? UseVariable(symbol) : nullptr;
  uint32_t segment = getSegment(inst);
  // An instruction that names no segment takes that of its variable.
  if (segment == BRIG_SEGMENT_NONE && symbol) segment = symbol.segment();

  Addr addr;
  // The operand's type alone isn't enough: private, spill and argument addresses stay narrow even
  // in the large model.
  addr.wide = operand.type() == BRIG_TYPE_B64 && Uses64BitAddresses(segment);
  if (!operand.reg().empty()) addr.base = symbols.function()->Reg(operand.reg());
  addr.offset = operand.offset() + (variable ? variable->offset : 0);
  // Narrow offsets count modulo 2^32. Without a variable, -4 becomes 0xFFFFFFFC, which
  // InitMemoryOpBuf knows as negative because it exceeds INT32_MAX.
  if (!addr.wide) addr.offset = static_cast<uint32_t>(addr.offset);
  switch (segment) {
    case BRIG_SEGMENT_FLAT:
      SetMemory(&addr, ADDR_FLAT, SPACE_ALL);
      break;
    case BRIG_SEGMENT_GLOBAL:
    case BRIG_SEGMENT_READONLY:
      SetMemory(&addr, GlobalAccess(*this, addr.wide), SPACE_GLOBAL);
      break;
    case BRIG_SEGMENT_KERNARG:
      // Kernel arguments are read-only, so their loads need no token.
      SetMemory(&addr, ADDR_SMEM, 0);
      addr.pointer = Value(HSAValue::KernargAddress).operand();
      break;
    case BRIG_SEGMENT_GROUP:
    case BRIG_SEGMENT_EXTSPACE0:
      SetMemory(&addr, ADDR_DS, SPACE_GROUP);
      break;
    case BRIG_SEGMENT_PRIVATE:
    case BRIG_SEGMENT_SPILL:
      SetMemory(&addr, ADDR_SCRATCH, SPACE_PRIVATE);
      if (!variable || !variable->dwords) break;
      // InitPlace refuses this kind, as it does ADDR_ARG, so callers have to deal with both before
      // they come to GenMemoryOp.
      SetMemory(&addr, ADDR_SPILL, 0);
      addr.dwords = variable->dwords;
      break;
    case BRIG_SEGMENT_ARG:
      // A register can't be picked by the value of another one.
      if (addr.base || !variable) break;
      if (!variable->sc) {
        // An argument without a value of its own lives in scratch memory. An offset at or past its
        // end gets no access kind here.
        if (operand.offset() < variable->size) SetMemory(&addr, ADDR_SCRATCH, SPACE_PRIVATE);
        break;
      }
      SetMemory(&addr, ADDR_ARG, 0);
      addr.base = variable->sc;
      // The base is now the argument's own value, so the offset counts from its start and the
      // variable's place in the segment drops out.
      addr.offset = operand.offset();
      break;
    default:
      break;
  }
  // LDA only computes the address, so no sum of the chip's is involved. The variable's own offset
  // isn't passed on: it stays in the offset field.
  if ((addr.memKind == ADDR_DS || addr.memKind == ADDR_SCRATCH) && inst.opcode() != BRIG_OPCODE_LDA)
    AddOffsetToBase(*this, &addr, static_cast<uint32_t>(operand.offset()));
  return addr;
}

// The pointer's size decides whether the address is wide, not the memory model.
Addr BrigTranslator::GlobalAddr(const AnyOperand& pointer, uint64_t offset) {
  Addr addr;
  addr.wide = pointer.size() == 8;
  SetMemory(&addr, GlobalAccess(*this, addr.wide), SPACE_GLOBAL);
  addr.base = pointer.operand();
  addr.offset = offset;
  return addr;
}

// The load gets no token, so this suits only data that doesn't change while the kernel runs.
Addr BrigTranslator::AqlDataAddr(const AnyOperand& pointer, uint64_t offset) {
  Addr addr;
  SetMemory(&addr, ADDR_SMEM, 0);
  addr.wide = true;
  addr.pointer = pointer.operand();
  addr.offset = offset;
  return addr;
}

// Gives a scalar address the form that vector accesses take, by adding the scalar pointer to the
// base of each lane. The offset is carried over unchanged, and other kinds come back as they are.
Addr BrigTranslator::PerLaneAddr(const Addr& addr) {
  if (addr.memKind != ADDR_SMEM) return addr;
  Addr perLane = addr;
  perLane.wide = largeModel;
  SetMemory(&perLane, GlobalAccess(*this, perLane.wide), SPACE_GLOBAL);
  perLane.pointer = nullptr;
  if (!addr.pointer) return perLane;
  const uint32_t size = perLane.wide ? 8 : 4;
  // In the small model the low half of the pointer is the whole address.
  const AnyOperand pointer = AnyOperand(addr.pointer).Piece(0, size);
  const SCInst* base = addr.base
                           ? GenOpWithCarry(VTemp(size), op::v_add_i32, op::v_addc_u32, addr.base, pointer)
                           : GenMov(VTemp(size), pointer);
  perLane.base = base->Dst();
  return perLane;
}

// Reads the address from the first active lane, so the caller must know that the lanes agree on
// it. A scalar address without a base is already uniform.
Addr BrigTranslator::UniformAddr(const Addr& addr) {
  if (addr.memKind == ADDR_SMEM && !addr.base) return addr;
  Addr place = PerLaneAddr(addr);
  if (place.spaces != SPACE_GLOBAL) Fail(SCERR_BAD_PROGRAM, "Only global memory has values for all lanes");
  SetMemory(&place, ADDR_SMEM, 0);
  // Without a base the offset is the whole address, and InitSMEMRD loads it into a scalar
  // register.
  if (!place.base) return place;

  // Scalar loads ignore the lowest two bits of the base and of the offset, and the offset has no sign. Their
  // sum has 64 bits, and doesn't wrap around where a short one does: when a variable's address is the offset,
  // and a negative index the base. No variable or buffer lies within the first offsets.
  AnyOperand base = AnyOperand(place.base).Piece(0, place.wide ? 8 : 4);
  const bool wrapsAround = !place.wide && place.offset >= kBufferOffsets;
  // In these cases base and offset are added beforehand. A base of 2 and an offset of 2 would be
  // read at 0 instead of 4, as each loses its low bits. A narrow base of -4 with an offset of
  // 0x10000 means 0xFFFC, but a sum of 64 bits gives 0x10000FFFC.
  if (place.offset % 4 != 0 || place.offset > INT32_MAX || wrapsAround) {
    base = GenAddrValue(place);
    place.offset = 0;
  }
  const SCInst* low = GenOp(STemp(4), op::v_readfirstlane_b32, base.lo32());
  const AnyOperand high =
      place.wide ? AnyOperand(GenOp(STemp(4), op::v_readfirstlane_b32, base.hi32())) : AnyOperand(0);
  // The scalar load takes a pointer of 64 bits, so a narrow address gets a high half of zero.
  place.pointer = GenOp(STemp(8), op::merge, low, high)->Dst();
  place.base = nullptr;
  return place;
}

// ---- what scalar loads may read ----

namespace {

// Whether global memory may hold something else afterwards, written by this work-item or one that it waits
// for.
bool MayChangeGlobalMemory(const Inst& inst) {
  switch (inst.opcode()) {
    case BRIG_OPCODE_ST:
      return getSegment(inst) == BRIG_SEGMENT_GLOBAL || getSegment(inst) == BRIG_SEGMENT_FLAT;
    // Atomic operations count whatever their segment is. At worst this puts the first write too
    // early, which costs scalar loads but not correctness.
    case BRIG_OPCODE_ATOMIC:
    case BRIG_OPCODE_ATOMICNORET:
    case BRIG_OPCODE_STIMAGE:
    case BRIG_OPCODE_ATOMICIMAGE:
    case BRIG_OPCODE_ATOMICIMAGENORET:
    case BRIG_OPCODE_BARRIER:
    case BRIG_OPCODE_SYNC:
    case BRIG_OPCODE_CALL:
    case BRIG_OPCODE_SYSCALL:
      return true;
    default:
      return false;
  }
}

}  // namespace

// Leaves in firstGlobalWrite the lowest BRIG offset from which global memory may have changed, or
// UINT32_MAX if nothing changes it. One walk notes the first write and the jumps, and the loop
// below then moves the result back.
void BrigTranslator::FindFirstGlobalWrite() {
  struct Jump {
    uint32_t from;
    uint32_t to;
  };
  Vector<Jump> jumps(&compiler->passArena);
  firstGlobalWrite = UINT32_MAX;
  ForEachInst(kernel->directive, [&](const Inst& inst) {
    if (MayChangeGlobalMemory(inst)) firstGlobalWrite = std::min(firstGlobalWrite, inst.brigOffset());
    if (inst.opcode() != BRIG_OPCODE_BRN && inst.opcode() != BRIG_OPCODE_CBR) return;
    // A conditional branch has its condition first and its label second.
    if (const OperandLabelRef target = inst.operand(inst.opcode() == BRIG_OPCODE_CBR ? 1 : 0))
      jumps.push_back({inst.brigOffset(), DirectiveLabel(target.ref()).code()});
  });
  // Loops bring later writes before earlier instructions.
  while (!jumps.empty()) {
    // Taking the jumps from the last to the first makes one pass enough, provided they were
    // collected in code order. With a write at 100 and jumps from 120 to 50 and from 60 to 20, the
    // first lowers the result to 50, and only then does the second count and lower it to 20.
    // Forward jumps change nothing.
    const Jump jump = jumps.pop_back();
    if (jump.from >= firstGlobalWrite) firstGlobalWrite = std::min(firstGlobalWrite, jump.to);
  }
}

// ---- one access ----

namespace {

// What an access reads to find its place.
struct PlaceSources {
  AnyOperand address;
  // These follow the data in the instruction's sources. Entries left empty add no source.
  AnyOperand behindData[2];
};

PlaceSources InitMemoryOpDS(BrigTranslator& t, SCInstDataShare* access, Addr addr) {
  addr.wide = false;
  // An offset too large for the instruction's field is added to the address as a whole.
  if (addr.offset < kDataShareOffsets) {
    access->offset0 = static_cast<uint32_t>(addr.offset);
    addr.offset = 0;
  }
  return {t.GenAddrValue(addr), {}};
}

PlaceSources InitMemoryOpFlat(BrigTranslator& t, SCInstFlatAddress* access, const Addr& addr) {
  AnyOperand address = t.GenAddrValue(addr);
  access->addr64 = addr.wide || t.compiler->OptFlagIsOn(SCFLAG_FLAT_64);
  // The instruction reads 64 bits here, so a narrow address gets zeros above it.
  if (access->addr64 && !addr.wide)
    address = address.IsImmed() ? AnyOperand(address.immed()) : t.GenOp(VTemp(8), op::merge, address, 0);
  // A flat address that may point into private memory also depends on the register that locates
  // scratch memory.
  if (!(addr.spaces & SPACE_PRIVATE)) return {address, {}};
  return {address, {t.Value(HSAValue::FlatScratch)}};
}

PlaceSources InitMemoryOpBuf(BrigTranslator& t, SCInstMemBuf* access, Addr addr) {
  access->scratch = addr.memKind == ADDR_SCRATCH;
  // A negative offset has to meet its base before the chip looks at the sum.
  const bool negative = !addr.wide && addr.offset > INT32_MAX;
  // The field takes the remainder and the address gets the rest: kBufferOffsets + 12 leaves 12
  // here. A negative offset goes to the address whole.
  access->offset = negative ? 0 : addr.offset % kBufferOffsets;
  addr.offset -= access->offset;
  const bool hasAddress = addr.base || addr.offset != 0;
  access->addr64 = hasAddress && addr.wide;
  access->offen = hasAddress && !addr.wide;
  const AnyOperand address = hasAddress ? t.GenAddrValue(addr) : AnyOperand(0);
  if (access->scratch)
    return {address, {t.Value(HSAValue::PrivateBuffer), t.Value(HSAValue::PrivateWaveOffset)}};
  // The 0 stands where scratch accesses have their wave offset, so both forms have the same
  // sources in the same places.
  return {address, {t.Value(HSAValue::GlobalBuffer), 0}};
}

// Reads the pointer and the offset but not the base. A scalar address with a base has to go
// through PerLaneAddr or UniformAddr first.
PlaceSources InitSMEMRD(BrigTranslator& t, const Addr& addr) {
  if (!addr.pointer) return {t.GenOp(STemp(8), op::s_mov_b64, addr.offset), {0}};
  if (addr.offset > UINT32_MAX) t.Fail(SCERR_BAD_PROGRAM, "A value lies outside of its segment");
  return {addr.pointer, {static_cast<uint32_t>(addr.offset)}};
}

PlaceSources InitPlace(BrigTranslator& t, SCInst* inst, const Addr& addr) {
  switch (addr.memKind) {
    case ADDR_DS:
      return InitMemoryOpDS(t, inst->As<SCInstDataShare>(), addr);
    case ADDR_FLAT:
      return InitMemoryOpFlat(t, inst->As<SCInstFlatAddress>(), addr);
    case ADDR_BUFFER:
    case ADDR_SCRATCH:
      return InitMemoryOpBuf(t, inst->As<SCInstMemBuf>(), addr);
    case ADDR_SMEM:
      return InitSMEMRD(t, addr);
    case ADDR_ARG:
    case ADDR_SPILL:
    case ADDR_NONE:
      break;
  }
  t.Fail(SCERR_INTERNAL, "A segment has no such access");
}

void AddSource(BrigTranslator& t, SCInst* inst, const AnyOperand& source) {
  if (!source.IsNone()) t.GenSrcOperand(source, inst, inst->NumSrcs());
}

}  // namespace

// Returns the instruction that defines dst, which is a move rather than the access when a scalar
// load has to fill a vector register. The sources are the address, the data and what InitPlace
// puts behind them; the tokens follow last.
SCInst* BrigTranslator::GenMemoryOp(SCOpcode opcode, const AnyOperand& dst, const Addr& addr,
                                    const AnyOperand& data, MemoryScopeEnum scope, MemoryOrderEnum order,
                                    const AnyOperand& secondData) {
  SCInst* inst = MakeInst(opcode);
  const PlaceSources place = InitPlace(*this, inst, addr);
  for (const AnyOperand& source : {place.address, data, secondData, place.behindData[0], place.behindData[1]})
    AddSource(*this, inst, source);

  const bool throughScalar = addr.memKind == ADDR_SMEM && !dst.IsScalar();
  // Scalar loads write whole scalar registers, hence the 4 bytes at least. The result has to be
  // set before the tokens, which AddDstSym appends behind the destinations that are there.
  if (!dst.IsNone()) GenDstOperand(throughScalar ? STemp(std::max(4u, dst.size())) : dst, inst, 0);
  // Nothing may pass an access by which work-items wait for each other, not even another load.
  const bool writes = inst->IsStore() || inst->IsAtomic() || order != SCORDER_NONE;
  // A plain load only reads the tokens, so loads may pass each other. A store also defines them,
  // which ties later accesses to it.
  AddMemoryTokens(inst, writes ? addr.spaces : 0, addr.spaces);
  // Other work-items may wait for what an atomic operation writes, even when its own is done.
  if (inst->IsAtomic() || order != SCORDER_NONE) cfg->AddToRootSet(inst);
  if (auto* access = inst->As<SCInstHsaMem>()) {
    const bool small = inst->IsStore() && inst->GetMemWriteWidth() < 4;
    access->scope = scope;
    // This replaces only the order noted on the instruction. The tokens and the root set above
    // still follow the order that the caller gave.
    access->order =
        small && compiler->OptFlagIsOn(SCFLAG_COHERENT_SMALL_STORES) ? SCORDER_SMALL_STORE : order;
  }
  AppendToIRList(inst);
  return throughScalar ? GenMov(dst, inst) : inst;
}

namespace {

void AddDstSym(BrigTranslator& t, SCInst* inst, HSAValue token) {
  t.GenDstOperand(t.Value(token), inst, inst->NumDsts());
}
void AddSrcSym(BrigTranslator& t, SCInst* inst, HSAValue token) { AddSource(t, inst, t.Value(token)); }

// A flat access has the bits of several spaces and gets the token of each, so it keeps its order
// with accesses to any of them.
void ApplyTokens(BrigTranslator& t, SCInst* inst, uint32_t spaces, decltype(&AddSrcSym) add) {
  for (const MemoryToken& memory : kMemoryTokens)
    if (spaces & memory.space) add(t, inst, memory.token);
}

}  // namespace

void BrigTranslator::AddMemoryTokens(SCInst* inst, uint32_t writes, uint32_t reads) {
  ApplyTokens(*this, inst, writes, AddDstSym);
  ApplyTokens(*this, inst, reads, AddSrcSym);
  // Data share instructions read M0 implicitly. As a source, its value has to be set before them.
  if (inst->AccessDataShare()) AddSrcSym(*this, inst, HSAValue::M0);
  // Global memory outlives the kernel, so writes to it stay even if no later instruction reads
  // their token. Private memory counts as well when a debugger may look at it.
  const uint32_t lasting = SPACE_GLOBAL | (compiler->EnableDebugSupport() ? SPACE_PRIVATE : 0u);
  if (writes & lasting) cfg->AddToRootSet(inst);
}

SCInstInternalMisc* BrigTranslator::GenFence(uint32_t spaces) {
  SCInst* fence = MakeInst(op::fence);
  // The fence reads and defines the tokens, so it comes after earlier writes to these spaces and
  // before later accesses.
  AddMemoryTokens(fence, spaces, spaces);
  // A fence stays, even if nobody accesses the memory behind it.
  cfg->AddToRootSet(AppendToIRList(fence));
  return fence->As<SCInstInternalMisc>();
}

}  // namespace sc
