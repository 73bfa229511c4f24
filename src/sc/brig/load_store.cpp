// `ld` and `st`: values of all types, in the accesses that each kind of memory has.
#include <algorithm>

#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- the accesses of each kind of memory ----

namespace {

struct Access {
  AddrKind memKind;
  uint8_t size;  // in bytes
  SCOpcode load;
  SCOpcode loadSigned;
  SCOpcode store;
};

// By size within each kind. ADDR_SCRATCH has those of ADDR_BUFFER.
constexpr Access kAccesses[] = {
    {ADDR_DS, 1, op::ds_read_u8, op::ds_read_i8, op::ds_write_b8},
    {ADDR_DS, 2, op::ds_read_u16, op::ds_read_i16, op::ds_write_b16},
    {ADDR_DS, 4, op::ds_read_b32, op::ds_read_b32, op::ds_write_b32},
    {ADDR_DS, 8, op::ds_read_b64, op::ds_read_b64, op::ds_write_b64},
    {ADDR_BUFFER, 1, op::buffer_load_ubyte, op::buffer_load_sbyte, op::buffer_store_byte},
    {ADDR_BUFFER, 2, op::buffer_load_ushort, op::buffer_load_sshort, op::buffer_store_short},
    {ADDR_BUFFER, 4, op::buffer_load_dword, op::buffer_load_dword, op::buffer_store_dword},
    {ADDR_BUFFER, 8, op::buffer_load_dwordx2, op::buffer_load_dwordx2, op::buffer_store_dwordx2},
    {ADDR_BUFFER, 12, op::buffer_load_dwordx3, op::buffer_load_dwordx3, op::none},
    {ADDR_BUFFER, 16, op::buffer_load_dwordx4, op::buffer_load_dwordx4, op::buffer_store_dwordx4},
    {ADDR_FLAT, 1, op::flat_load_ubyte, op::flat_load_sbyte, op::flat_store_byte},
    {ADDR_FLAT, 2, op::flat_load_ushort, op::flat_load_sshort, op::flat_store_short},
    {ADDR_FLAT, 4, op::flat_load_dword, op::flat_load_dword, op::flat_store_dword},
    {ADDR_FLAT, 8, op::flat_load_dwordx2, op::flat_load_dwordx2, op::flat_store_dwordx2},
    {ADDR_FLAT, 12, op::flat_load_dwordx3, op::flat_load_dwordx3, op::flat_store_dwordx3},
    {ADDR_FLAT, 16, op::flat_load_dwordx4, op::flat_load_dwordx4, op::flat_store_dwordx4},
    {ADDR_SMEM, 4, op::s_load_dword, op::s_load_dword, op::none},
    {ADDR_SMEM, 8, op::s_load_dword, op::s_load_dword, op::none},
    {ADDR_SMEM, 16, op::s_load_dword, op::s_load_dword, op::none},
};

// What is known about an address. A vector's elements may lie behind any other element.
uint32_t AlignmentOf(const Addr& addr, uint32_t elementSize) {
  // This bit caps the result and keeps it from being 0: offset 24 gives 8, offset 0 gives 16. With
  // a register in the address, just what the instruction said counts, or the element's own size if
  // that is larger.
  constexpr uint64_t kSegmentAlignment = 16;
  if (addr.base) return std::max(elementSize, addr.alignment);
  const uint64_t offset = addr.offset | kSegmentAlignment;
  return std::max(elementSize, static_cast<uint32_t>(offset & -offset));
}

// The widest access that stays within so many bytes, or the narrowest when none does.
const Access& ChooseAccess(BrigTranslator& t, const Addr& addr, uint32_t bytes, uint32_t elementSize,
                           SCOpcode Access::*operation) {
  const AddrKind kind = addr.memKind == ADDR_SCRATCH ? ADDR_BUFFER : addr.memKind;
  // Only global memory takes accesses at any place, and the dwords of private memory don't follow one
  // another.
  if (addr.spaces & (SPACE_GROUP | SPACE_PRIVATE)) bytes = std::min(bytes, AlignmentOf(addr, elementSize));
  // Four dwords of private memory therefore take four accesses. In group memory at offset 8, the
  // same vector takes 8 bytes there and 8 more at 16.
  if (addr.spaces & SPACE_PRIVATE) bytes = std::min(bytes, 4u);
  const Access* best = nullptr;
  // Relies on rising sizes within a kind. The first entry is taken whatever its size, and a later
  // one replaces it if it still fits. One byte of scalar memory thus gets the dword load, and
  // LoadElements picks the byte from it.
  for (const Access& access : kAccesses) {
    if (access.memKind != kind || access.*operation == op::none) continue;
    if (!best || access.size <= bytes) best = &access;
  }
  if (!best) t.Fail(SCERR_BAD_PROGRAM, "A segment can't be accessed in this way");
  return *best;
}

// An alignment of 0 means that nothing is known, and stays so. Otherwise the lowest bit that is
// set in either number remains: 4 bytes behind a multiple of 16 lies a multiple of 4, 32 bytes
// behind it still one of 16.
Addr Behind(Addr addr, uint64_t bytes) {
  addr.offset += bytes;
  if (addr.alignment == 0) return addr;
  const uint64_t distance = bytes | addr.alignment;
  addr.alignment = static_cast<uint32_t>(distance & -distance);
  return addr;
}

uint32_t ElementSize(uint32_t type) { return getBitSize(type) / 8; }

}  // namespace

// ---- elements and the registers that hold several ----

SCInst* BrigTranslator::GenExtend32to64(const AnyOperand& dst, const AnyOperand& src, bool isSigned) {
  // The upper dword is 0 for unsigned values and 32 copies of the sign bit for others: -2 gets
  // 0xFFFFFFFF, 5 gets 0. For a scalar source the sign is computed in a scalar register, too.
  if (!isSigned) return GenOp(dst, op::merge, src, 0);
  SCInst* sign =
      src.IsScalar() ? GenOp(STemp(4), op::s_ashr_i32, src, 31) : GenOp(VTemp(4), op::v_ashr_i32, src, 31);
  return GenOp(dst, op::merge, src, sign);
}

// Fits a register to the type that it is stored as. Of a 64-bit register stored as a byte, the low
// dword is left; a 32-bit one stored as 64 bits is extended by the type's sign. Bits above a byte
// or short aren't cleared, so whoever packs them has to mask them.
AnyOperand BrigTranslator::GenCastOperand(const AnyOperand& src, uint32_t type) {
  const uint32_t size = std::max(4u, ElementSize(type));
  if (size < src.size()) return src.Piece(0, size);
  if (size == 8 && src.size() == 4) return GenExtend32to64(VTemp(8), src, IsSignedType(type));
  return src;
}

namespace {

// A byte or short of a dword, extended by its type.
SCInst* ExtractNarrow(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& dword, uint32_t byte,
                      uint32_t type) {
  const uint32_t first = 8 * byte;
  const uint32_t bits = getBitSize(type);
  const bool isSigned = t.IsSignedType(type);
  if (!dword.IsScalar()) return t.GenOp(dst, isSigned ? op::v_bfe_i32 : op::v_bfe_u32, dword, first, bits);
  // Scalar extracts take both numbers in one operand, the width from bit 16 on: for the short at
  // byte 2 that is 16 | 16 << 16. Vector ones take them apart.
  const SCOpcode extract = isSigned ? op::s_bfe_i32 : op::s_bfe_u32;
  if (dst.IsScalar()) return t.GenOp(dst, extract, dword, first | bits << 16);
  return t.GenMov(dst, t.GenOp(STemp(4), extract, dword, first | bits << 16));
}

// The element that begins with a byte of a value.
SCInst* ExtractElement(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& value, uint32_t byte,
                       uint32_t type) {
  const uint32_t size = ElementSize(type);
  const bool extends = size <= 4 && dst.size() == 8;
  if (size >= 4) {
    const AnyOperand element = value.Piece(byte, size);
    return extends ? t.GenExtend32to64(dst, element, t.IsSignedType(type)) : t.GenMov(dst, element);
  }
  const AnyOperand dword = value.Dword(byte / 4);
  if (!extends) return ExtractNarrow(t, dst, dword, byte % 4, type);
  const AnyOperand temp = dword.IsScalar() ? STemp(4) : VTemp(4);
  return t.GenExtend32to64(dst, ExtractNarrow(t, temp, dword, byte % 4, type), t.IsSignedType(type));
}

}  // namespace

// `first` counts elements, not bytes. `last`, if given, receives for each element the instruction
// that defines its destination, which may be an extraction, an extension or a move behind the
// load.
void BrigTranslator::GenSplitOperand(const AnyOperand* dsts, uint32_t count, uint32_t first, SCInst* load,
                                     uint32_t type, SCInst** last) {
  for (uint32_t i = 0; i < count; ++i) {
    SCInst* inst = ExtractElement(*this, dsts[i], load, (first + i) * ElementSize(type), type);
    if (last) last[i] = inst;
  }
}

namespace {

// Up to a dword of bytes or shorts, the first in the lowest bits.
AnyOperand PackNarrow(BrigTranslator& t, const AnyOperand* srcs, uint32_t count, uint32_t type) {
  const uint32_t bits = getBitSize(type);
  const uint32_t mask = (1u << bits) - 1;
  const AnyOperand last = t.GenCastOperand(srcs[count - 1], type);
  // In a whole dword, the last one's other bits are shifted out.
  AnyOperand packed = count * bits == 32 ? last : t.GenOp(op::v_and_b32, mask, last);
  // Goes from the last element to the first: bytes a, b, c become c, then c << 8 | b, then (c << 8
  // | b) << 8 | a. v_bfi takes the bits under the mask from the element and the others from the
  // shifted rest, so what lies above an element's own bits doesn't matter.
  for (uint32_t i = count - 1; i-- > 0;)
    packed =
        t.GenOp(op::v_bfi_b32, mask, t.GenCastOperand(srcs[i], type), t.GenOp(op::v_lshl_b32, packed, bits));
  return packed;
}

}  // namespace

AnyOperand BrigTranslator::GenJoinOperands(const AnyOperand* srcs, uint32_t count, uint32_t type) {
  if (count == 1) return GenCastOperand(srcs[0], type);
  const uint32_t size = ElementSize(type);
  const uint32_t perDword = size < 4 ? 4 / size : 1;
  assert(count <= 4);
  AnyOperand pieces[4];
  uint32_t pieceCount = 0;
  // Three shorts make two pieces, the first with two of them and the second with the third, whose
  // upper half is cleared. An element of a dword or more is a piece by itself.
  for (uint32_t i = 0; i < count; i += perDword)
    pieces[pieceCount++] = size < 4 ? PackNarrow(*this, srcs + i, std::min(perDword, count - i), type)
                                    : GenCastOperand(srcs[i], type);
  return pieceCount == 1 ? pieces[0] : GenOpList(VTemp(), op::merge, pieces, pieceCount);
}

// ---- loads ----

namespace {

// An element that is wider than what the memory gives at once.
void LoadInPieces(BrigTranslator& t, const AnyOperand& dst, uint32_t size, const Access& access,
                  const Addr& addr, SCInst** last) {
  // Four suffice, as the widest element has 16 bytes and a piece has at least 4. The destination
  // is written once, by the merge, after all pieces have been read.
  AnyOperand pieces[4];
  uint32_t count = 0;
  for (uint32_t from = 0; from < size; from += access.size)
    pieces[count++] = t.GenMemoryOp(access.load, VTemp(access.size), Behind(addr, from), {});
  SCInst* whole = t.GenOpList(dst, op::merge, pieces, count);
  if (last) *last = whole;
}

// As many elements as one access gives. Returns their number.
uint32_t LoadElements(BrigTranslator& t, const AnyOperand* dsts, uint32_t count, uint32_t type,
                      const Access& access, Addr addr, SCInst** last) {
  const SCOpcode opcode = t.IsSignedType(type) ? access.loadSigned : access.load;
  const uint32_t size = ElementSize(type);
  const uint32_t registerSize = std::max<uint32_t>(access.size, 4);
  const bool scalar = addr.memKind == ADDR_SMEM;
  const uint32_t skipped = scalar ? addr.offset % 4 : 0;
  addr.offset -= skipped;
  // Goes straight into the destination if nothing has to be cut out or widened to 64 bits. The
  // opcode for signed types has extended a byte or short to 32 bits by itself.
  if (access.size == size && skipped == 0 && (dsts->size() == registerSize || dsts->size() == 0)) {
    SCInst* load = t.GenMemoryOp(opcode, *dsts, addr, {});
    if (last) *last = load;
    return 1;
  }
  SCInst* load = t.GenMemoryOp(opcode, scalar ? STemp(registerSize) : VTemp(registerSize), addr, {});
  // Loads of bytes and shorts fill a dword.
  if (access.size == size && size < 4 && !scalar && dsts->size() == 8) {
    SCInst* whole = t.GenExtend32to64(*dsts, load, t.IsSignedType(type));
    if (last) *last = whole;
    return 1;
  }
  // An access may hold more elements than are wanted, such as a scalar dword for three bytes, or
  // fewer, and then the caller goes on behind them. Of two shorts at scalar offset 6, the dword at
  // 4 gives (4 - 2) / 2 = 1, and the other comes from offset 8.
  const uint32_t taken = std::min((access.size - skipped) / size, count);
  t.GenSplitOperand(dsts, taken, skipped / size, load, type, last);
  return taken;
}

// Scalar loads take whole dwords, and add no more than 32 bits to a pointer.
bool SuitsScalarLoad(const Addr& addr, uint32_t elementSize) {
  // An offset that is a multiple of the element's size, up to 4, also means that no byte or short
  // crosses from one dword into the next, which the extraction counts on. What fails here is
  // loaded with an address per lane.
  return !addr.base && addr.offset % std::min(elementSize, 4u) == 0 &&
         (!addr.pointer || addr.offset <= UINT32_MAX);
}

}  // namespace

void BrigTranslator::GenLoad(const AnyOperand* dsts, uint32_t count, uint32_t type, const Addr& addr,
                             SCInst** last) {
  const uint32_t size = ElementSize(type);
  Addr place = addr;
  if (addr.memKind == ADDR_SMEM && !SuitsScalarLoad(addr, size)) place = PerLaneAddr(addr);
  // The first elements may replace the address of the others.
  const auto isBase = [&](const AnyOperand& dst) { return place.base && dst.operand() == place.base; };
  // A single element needs no copy of the address: its destination is written by the last
  // instruction, even when it is loaded in pieces.
  if (count > 1 && std::any_of(dsts, dsts + count, isBase))
    place.base = GenMov(VTemp(place.base->size), place.base)->Dst();

  for (uint32_t i = 0; i < count;) {
    const Access& access = ChooseAccess(*this, place, (count - i) * size, size, &Access::load);
    SCInst** lastOfElement = last ? last + i : nullptr;
    uint32_t taken = 1;
    if (access.size < size)
      LoadInPieces(*this, dsts[i], size, access, place, lastOfElement);
    else
      taken = LoadElements(*this, dsts + i, count - i, type, access, place, lastOfElement);
    place = Behind(place, taken * size);
    i += taken;
  }
}

SCInst* BrigTranslator::GenLoad(const AnyOperand& dst, uint32_t type, const Addr& addr) {
  SCInst* last = nullptr;
  GenLoad(&dst, 1, type, addr, &last);
  return last;
}

void BrigTranslator::GenMinimalLoad3(const AnyOperand (&dsts)[3], uint32_t type, const Addr& addr) {
  // Empty places at both ends are cut off. With just y wanted, one element is read, at one
  // element's size behind the address; with x and z, all three are read and y goes to a temporary.
  // If all are empty, the count is 0 and nothing is read.
  uint32_t first = 0;
  uint32_t end = 3;
  while (first < end && dsts[first].IsNone()) ++first;
  while (first < end && dsts[end - 1].IsNone()) --end;
  const AnyOperand withoutGap[] = {dsts[0], dsts[1].IsNone() ? STemp(4) : dsts[1], dsts[2]};
  GenLoad(withoutGap + first, end - first, type, Behind(addr, first * ElementSize(type)));
}

// ---- stores ----

void BrigTranslator::GenStore(const AnyOperand* srcs, uint32_t count, uint32_t type, const Addr& addr) {
  const uint32_t size = ElementSize(type);
  uint64_t offset = 0;
  for (uint32_t i = 0; i < count;) {
    const Access& access =
        ChooseAccess(*this, Behind(addr, offset), (count - i) * size, size, &Access::store);
    // An element that is wider than the access, such as 8 bytes in private memory, gives 4 / 8 = 0
    // but is still taken whole. The inner loop then stores it as two dwords.
    const uint32_t taken = std::max(1u, std::min(count - i, access.size / size));
    const AnyOperand data = GenJoinOperands(srcs + i, taken, type);
    const uint32_t pieceSize = std::max<uint32_t>(access.size, 4);
    for (uint32_t from = 0; from < taken * size; from += access.size)
      GenMemoryOp(access.store, {}, Behind(addr, offset + from), data.Piece(from, pieceSize));
    i += taken;
    offset += taken * size;
  }
}

// ---- arguments of calls ----

namespace {

// Replaces a part of a register.
void WritePart(BrigTranslator& t, SCOperand* reg, uint32_t from, const AnyOperand& value) {
  // To replace bytes 4 to 7 of a 16-byte register, the old bytes 0 to 3, the value and the old
  // bytes 8 to 15 are merged. If the value covers the register, nothing old is read.
  const uint32_t end = from + value.size();
  if (from == 0 && end >= reg->size) {
    t.GenMov(reg, value);
    return;
  }
  AnyOperand pieces[3];
  uint32_t count = 0;
  if (from > 0) pieces[count++] = AnyOperand(reg).Piece(0, from);
  pieces[count++] = value;
  if (end < reg->size) pieces[count++] = AnyOperand(reg).Piece(end, reg->size - end);
  t.GenOpList(reg, op::merge, pieces, count);
}

// Replaces a byte or short of a register.
void WriteNarrow(BrigTranslator& t, SCOperand* reg, uint32_t from, const AnyOperand& value, uint32_t size) {
  // A short for byte 6 is shifted left by 16 and put into dword 1 under the mask 0xFFFF0000, and
  // that dword is written back at byte 4. The dword's lower half keeps its old bits.
  const uint32_t shift = from % 4 * 8;
  const uint32_t mask = ((1u << 8 * size) - 1) << shift;
  const AnyOperand shifted = shift ? AnyOperand(t.GenOp(VTemp(4), op::v_lshl_b32, value, shift)) : value;
  SCInst* dword = t.GenOp(VTemp(4), op::v_bfi_b32, mask, shifted, AnyOperand(reg).Dword(from / 4));
  WritePart(t, reg, from / 4 * 4, dword);
}

// `argumentSize` is that of the variable, whose register may be larger.
void StoreArgument(BrigTranslator& t, const AnyOperand* srcs, uint32_t count, uint32_t type, const Addr& addr,
                   uint64_t argumentSize) {
  const uint32_t size = ElementSize(type);
  auto from = static_cast<uint32_t>(addr.offset);
  // A store that covers the whole variable has nothing to keep, so its bytes or shorts are packed
  // and written at once. In any other case a packed dword could overwrite neighbours, and they go
  // in one by one.
  const bool isWhole = from == 0 && count * size >= argumentSize;
  if (size >= 4 || isWhole) return WritePart(t, addr.base, from, t.GenJoinOperands(srcs, count, type));
  for (uint32_t i = 0; i < count; ++i, from += size)
    WriteNarrow(t, addr.base, from, t.GenCastOperand(srcs[i], type), size);
}

// ---- spill variables in registers ----

AnyOperand SpillRegister(BrigTranslator& t, const Addr& addr, uint32_t dword) {
  // `dwords` names a register of the function for each dword of the variable: at offset 8, dword 1
  // is entry 3.
  return t.symbols.function()->Reg(addr.dwords[addr.offset / 4 + dword]);
}

void LoadSpilled(BrigTranslator& t, const AnyOperand* dsts, uint32_t count, uint32_t type, const Addr& addr) {
  // Expects elements of whole dwords; for a byte or short this would be 0, and no register would
  // be read.
  const uint32_t dwords = ElementSize(type) / 4;
  for (uint32_t i = 0; i < count; ++i) {
    AnyOperand pieces[4];
    for (uint32_t j = 0; j < dwords; ++j) pieces[j] = SpillRegister(t, addr, i * dwords + j);
    const AnyOperand value = dwords == 1 ? pieces[0] : t.GenOpList(VTemp(), op::merge, pieces, dwords);
    ExtractElement(t, dsts[i], value, 0, type);
  }
}

void StoreSpilled(BrigTranslator& t, const AnyOperand* srcs, uint32_t count, uint32_t type,
                  const Addr& addr) {
  const uint32_t dwords = ElementSize(type) / 4;
  for (uint32_t i = 0; i < count; ++i) {
    const AnyOperand value = t.GenCastOperand(srcs[i], type);
    for (uint32_t j = 0; j < dwords; ++j) t.GenMov(SpillRegister(t, addr, i * dwords + j), value.Dword(j));
  }
}

}  // namespace

// ---- ld and st ----

namespace {

bool CanAccess(BrigTranslator& t, const Addr& addr, uint32_t count, uint32_t type) {
  const uint32_t size = ElementSize(type);
  switch (addr.memKind) {
    case ADDR_NONE:
      return false;
    case ADDR_FLAT:
      return t.compiler->target->OpcodeIsSupported(op::flat_load_dword);
    case ADDR_ARG:
      // The offset is compared first, so that the subtraction can't wrap round. In a register of 8
      // bytes, two dwords at offset 4 don't pass, as 8 is more than 8 - 4.
      return addr.offset % std::min(size, 4u) == 0 && addr.offset <= addr.base->size &&
             count * size <= addr.base->size - addr.offset;
    default:
      return true;
  }
}

// Scalar loads go through a cache that doesn't see what the kernel writes.
bool IsUnchanged(const BrigTranslator& t, InstMem inst) {
  if (inst.segment() == BRIG_SEGMENT_READONLY) return true;
  // In the kernel's own code, the place in the program is compared with that of the first write. A
  // called function may run after a write that stands elsewhere, so its place says nothing.
  return inst.segment() == BRIG_SEGMENT_GLOBAL && t.symbols.function() == t.kernel &&
         inst.brigOffset() < t.firstGlobalWrite;
}

// Whether all lanes read the same, so that one scalar load serves them.
bool IsUniform(BrigTranslator& t, InstMem inst, const Addr& addr, uint32_t count) {
  if (inst.width() == BRIG_WIDTH_NONE || !IsUnchanged(t, inst)) return false;
  // The enumeration counts powers of two, from 1 for a single lane: a width of 64 has the number
  // 7, which gives 1 << 6 = 64 lanes. The named widths have higher numbers and so count as more
  // lanes than a wave has. The cap keeps the shift defined.
  const uint64_t lanes = uint64_t{1} << std::min<uint32_t>(inst.width() - 1, 63);
  const uint32_t size = ElementSize(inst.type());
  // A byte or short whose address has a register part may begin inside a dword, and a scalar load
  // can't begin there.
  const bool isAligned = size >= 4 || !addr.base;
  return isAligned && count * size >= 4 &&
         lanes >= static_cast<uint64_t>(t.compiler->target->GetWaveFrontSize());
}

// Images and samplers are objects in memory, and a register holds the address of one. The runtime places the
// objects themselves in these segments; elsewhere lie addresses that the program put there.
bool IsObject(InstMem inst) {
  const uint32_t type = inst.type();
  if (BrigTranslator::GetTypeSize(type) == ElementSize(type)) return false;
  return inst.segment() == BRIG_SEGMENT_KERNARG || inst.segment() == BRIG_SEGMENT_GLOBAL ||
         inst.segment() == BRIG_SEGMENT_READONLY;
}

// An aligned vector begins at a multiple of its size; one of three elements takes the room of four.
void NoteAlignment(Addr* addr, InstMem inst, uint32_t count) {
  const uint32_t room = count == 3 ? 4 : count;
  // Three dwords thus count as aligned to 16. Without the modifier nothing is noted, and
  // AlignmentOf goes by the element's size at least.
  if (inst.modifier().aligned()) addr->alignment = room * ElementSize(inst.type());
}

bool ReadsGroupPointer(BrigTranslator& t, InstMem inst) {
  const OperandAddress place = inst.operand(1);
  if (inst.segment() != BRIG_SEGMENT_KERNARG || !place.symbol() || !place.reg().empty() ||
      place.offset() != 0)
    return false;
  return t.UseVariable(place.symbol())->isGroupPointer;
}

void Load(BrigTranslator& t, InstMem inst) {
  AnyOperand dsts[4];
  const uint32_t count = t.GenBrigVecOperand(dsts, inst, 0);
  Addr addr = t.DecomposeAddrOperand(inst, 1);
  NoteAlignment(&addr, inst, count);
  const uint32_t type = inst.type();
  if (!CanAccess(t, addr, count, type)) return t.Unsupported(inst, MissingPart::Address);
  if (IsObject(inst)) {
    // Nothing is read from memory here: the destination receives the object's address. The objects
    // of a vector follow one another at their size in memory, not at the size that the value has
    // in a register.
    const uint32_t size = t.GetTypeSize(type);
    for (uint32_t i = 0; i < count; ++i)
      t.GenMovTruncate(dsts[i], t.GenAddrValue(t.PerLaneAddr(Behind(addr, i * size))));
  } else if (addr.memKind == ADDR_ARG) {
    for (uint32_t i = 0; i < count; ++i)
      ExtractElement(t, dsts[i], addr.base, static_cast<uint32_t>(addr.offset) + i * ElementSize(type), type);
  } else if (addr.memKind == ADDR_SPILL) {
    LoadSpilled(t, dsts, count, type, addr);
  } else if (IsUniform(t, inst, addr, count)) {
    Addr uniform = t.UniformAddr(addr);
    // Later stores have to stay behind it.
    if (inst.segment() == BRIG_SEGMENT_GLOBAL) uniform.spaces = SPACE_GLOBAL;
    t.GenLoad(dsts, count, type, uniform);
  } else {
    SCInst* last[4] = {};
    t.GenLoad(dsts, count, type, addr, last);
    if (!ReadsGroupPointer(t, inst)) return;
    // The destination may be a copy or a part of what a scalar load brought. So if the last
    // instruction isn't that load, the definition of its first source is looked at. If neither is
    // a scalar load, nothing is marked.
    SCInst* load = last[0]->Is(op::s_load_dword) ? last[0] : last[0]->GetSrcDef(0);
    if (load && load->Is(op::s_load_dword)) load->Set(SCINST_IN_BOUNDS);
  }
}

void Store(BrigTranslator& t, InstMem inst) {
  AnyOperand srcs[4];
  const uint32_t count = t.GenBrigVecOperand(srcs, inst, 0);
  // With no value to store, this returns before the address is taken apart, so no code is made for
  // it.
  if (srcs[0].IsNone()) return;
  Addr addr = t.DecomposeAddrOperand(inst, 1);
  NoteAlignment(&addr, inst, count);
  const uint32_t type = inst.type();
  if (!CanAccess(t, addr, count, type) || IsObject(inst)) return t.Unsupported(inst, MissingPart::Address);
  if (addr.memKind == ADDR_SPILL) return StoreSpilled(t, srcs, count, type, addr);
  if (addr.memKind != ADDR_ARG) return t.GenStore(srcs, count, type, addr);
  // The variable's own size is passed on because that of the register may be larger: a store of
  // all 3 bytes of a variable would otherwise look like a partial one in a register of 4.
  StoreArgument(t, srcs, count, type, addr, t.UseVariable(OperandAddress(inst.operand(1)).symbol())->size);
}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Load>(BRIG_OPCODE_LD),
    BrigHandler::Of<Store>(BRIG_OPCODE_ST),
};

}  // namespace

const BrigHandlers kMemoryHandlers = kRows;

}  // namespace sc
