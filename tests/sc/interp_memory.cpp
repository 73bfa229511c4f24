/*
 * Fills the table with the handlers for memory, choosing Load, Store or Atomic by an opcode's
 * flags and setting those for pairs by name. A handler gets a host pointer from Target or
 * PairTarget, which work out the address and ask IROp for the right kind of memory, and then
 * copies bytes. Signs and the kind of atomic are read from the mnemonic, so a new opcode works
 * only if its name fits the parts searched for here.
 */
#include <algorithm>
#include <string_view>

#include "sc/interp.h"

// Loads, stores and atomics. What they do follows from their class and name.

namespace {

bool HasPart(const SCInst& inst, std::string_view part) {
  return std::string_view(inst.Info().mnemonic).find(part) != std::string_view::npos;
}

uint64_t BufferAddress(const IROp& o, const SCInstMemBuf& access) {
  const uint32_t descriptor = static_cast<uint32_t>(access.ResourceIndex());
  // The source behind the descriptor is an offset that is added to the constant one in the
  // instruction.
  uint64_t address = access.offset + o.U32(descriptor + 1);
  if (access.addr64 || access.offen) address += o.U64(0);
  // Scratch accesses leave before the descriptor is read, so neither its base nor its stride
  // counts for them.
  if (access.scratch) return address;
  const IRValue buffer = o.Descriptor(descriptor, 16);
  if (access.idxen) {
    uint32_t stride;
    std::memcpy(&stride, buffer.bytes.data() + 4, sizeof(stride));
    // The stride is in bits 16 to 29 of the second dword. Index 3 with stride 16 adds 48.
    address += o.U64(0) * (stride >> 16 & 0x3fff);
  }
  if (access.addr64 && access.block->cfg->compiler->targetChip >= SCCHIP_BRIMMEL)
    o.Fault("the chip has no 64-bit addresses behind a descriptor");
  uint64_t base;
  std::memcpy(&base, buffer.bytes.data(), sizeof(base));
  // The base has 48 bits; the 16 above them belong to the stride's dword and must not get into the
  // address.
  return address + (base & 0xffffffffffff);
}

uint8_t* Target(const IROp& o, size_t bytes) {
  if (const auto* share = o.inst.As<SCInstDataShare>()) {
    // Added in 64 bits, so an offset that passes 4 GiB doesn't wrap round to the start of group
    // memory.
    const uint64_t address = uint64_t{o.U32(0)} + share->offset0;
    if (address % bytes != 0) o.Fault("the address isn't aligned");
    return o.Group(address, bytes);
  }
  if (o.inst.IsFlatMemoryOp()) return o.Flat(o.U64(0), bytes);
  if (const auto* buffer = o.inst.As<SCInstMemBuf>()) {
    const uint64_t address = BufferAddress(o, *buffer);
    // The wave's share of private memory begins at 0 here.
    return buffer->scratch ? o.Private(address, bytes) : o.Flat(address, bytes);
  }
  // Scalar accesses overlook the lowest bits of both.
  return o.Flat((o.U64(0) & ~uint64_t{3}) + (o.U32(1) & ~3u), bytes);
}

// Bytes and shorts are extended to a dword.
void Load(IROp& o) {
  const size_t size =
      o.inst.Class() == SCInstClass::ScalarMemLoad ? o.inst.Dst()->size : o.inst.GetMemReadWidth();
  const uint8_t* from = Target(o, size);
  IRValue value;
  std::copy_n(from, size, value.bytes.begin());
  // "read_i" also matches loads of whole dwords, which the test for a size below 4 keeps from
  // being extended.
  const bool isSigned = HasPart(o.inst, "sbyte") || HasPart(o.inst, "sshort") || HasPart(o.inst, "read_i");
  // The last byte read holds the sign, as the lowest byte comes first. A signed byte 0x80 becomes
  // 0xffffff80.
  if (size < 4 && isSigned && from[size - 1] & 0x80)
    std::fill(value.bytes.begin() + static_cast<ptrdiff_t>(size), value.bytes.begin() + 4, uint8_t{0xff});
  o.SetBytes(value, std::max<size_t>(size, 4));
}

void Store(IROp& o) {
  const size_t size = o.inst.GetMemWriteWidth();
  // Checked before copying, so bytes that the source doesn't have are never stored.
  if (o.inst.GetSrcSize(1) < size) o.Fault("the data are too short");
  const IRValue data = o.Bytes(1);
  std::copy_n(data.bytes.begin(), size, Target(o, size));
}

// A pair's offsets count elements, or 64 of them.
uint8_t* PairTarget(const IROp& o, size_t size, uint32_t offset) {
  // Offset 3 with dwords means byte 12, or 768 in the st64 forms.
  const uint64_t address = o.U32(0) + uint64_t{offset} * size * (HasPart(o.inst, "st64") ? 64 : 1);
  if (address % size != 0) o.Fault("the address isn't aligned");
  return o.Group(address, size);
}

void LoadPair(IROp& o) {
  const auto& pair = *o.inst.As<SCInstDataShare>();
  // The destination holds both elements, the one at offset0 in its lower half. They needn't be
  // neighbours in memory.
  const size_t size = o.inst.Dst()->size / 2;
  IRValue value;
  std::copy_n(PairTarget(o, size, pair.offset0), size, value.bytes.begin());
  std::copy_n(PairTarget(o, size, pair.offset1), size, value.bytes.begin() + size);
  o.SetBytes(value, 2 * size);
}

void StorePair(IROp& o) {
  const auto& pair = *o.inst.As<SCInstDataShare>();
  const size_t size = o.inst.GetSrcSize(1);
  // Where both offsets are equal, the second value is the one that stays.
  std::copy_n(o.Bytes(1).bytes.begin(), size, PairTarget(o, size, pair.offset0));
  std::copy_n(o.Bytes(2).bytes.begin(), size, PairTarget(o, size, pair.offset1));
}

template <class T>
T Changed(const IROp& o, T old, T data) {
  using Signed = std::make_signed_t<T>;
  const auto has = [&](std::string_view part) { return HasPart(o.inst, part); };
  // Only max and min need the sign; wrapped sums and differences have the same bits either way.
  const bool isSigned = has("_i32") || has("_i64") || has("smax") || has("smin");
  const bool less = isSigned ? static_cast<Signed>(old) < static_cast<Signed>(data) : old < data;
  if (has("_add")) return old + data;
  if (has("rsub")) return data - old;
  if (has("_sub")) return old - data;
  if (has("max")) return less ? data : old;
  if (has("min")) return less ? old : data;
  if (has("_and")) return old & data;
  if (has("xor")) return old ^ data;
  if (has("_or")) return old | data;
  // Counts up to data and starts again: with data 5, 4 becomes 5 and 5 becomes 0. The decrement
  // below runs the other way, from 0 back to data.
  if (has("inc")) return old >= data ? 0 : old + 1;
  if (has("dec")) return old == 0 || old > data ? data : old - 1;
  if (has("swap") || has("xchg")) return data;
  // No value is returned behind this call, so Fault must not come back.
  o.Fault("the interpreter lacks this atomic operation");
}

// The data share takes the compared value first, the others the new one.
template <class T>
T Exchanged(const IROp& o, T old) {
  if (o.inst.AccessDataShare()) {
    return old == static_cast<T>(o.U64(1)) ? static_cast<T>(o.U64(2)) : old;
  }
  T values[2];
  std::memcpy(values, o.Bytes(1).bytes.data(), sizeof(values));
  // With 7 in memory, the pair 9, 7 stores 9. If the comparison fails, the old value is given back
  // and written again.
  return old == values[1] ? values[0] : old;
}

template <class T>
void AtomicOn(IROp& o) {
  uint8_t* place = Target(o, sizeof(T));
  T old;
  std::memcpy(&old, place, sizeof(T));
  const bool compares = HasPart(o.inst, "cmpswap") || HasPart(o.inst, "cmpst");
  // Compared swaps must be sorted out first: "cmpswap" contains "swap", and Changed would take it
  // for an exchange without a condition.
  const T now = compares ? Exchanged(o, old) : Changed(o, old, static_cast<T>(o.U64(1)));
  std::memcpy(place, &now, sizeof(T));
  // The old value is handed back only if the destination is a real one and not a token that orders
  // memory accesses.
  if (o.inst.Dst() && !IsMemoryToken(o.inst.Dst()->kind)) o.Set(old);
}

void Atomic(IROp& o) {
  // The width decides the type: 8 bytes work on a qword, anything else on a dword.
  const size_t size = o.inst.AccessDataShare() ? o.inst.GetSrcSize(1) : o.inst.GetMemWriteWidth();
  size == 8 ? AtomicOn<uint64_t>(o) : AtomicOn<uint32_t>(o);
}

}  // namespace

void AddMemoryOps(IROpTable& table) {
  for (int i = 0; i < op::kCount; ++i) {
    const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(static_cast<SCOpcode>(i));
    if (!(info.flags & (SCOP_MEMORY | SCOP_DATA_SHARE)) ||
        info.flags & (SCOP_IMAGE | SCOP_TWO_ADDRESSES | SCOP_GWS))
      continue;
    const auto at = static_cast<size_t>(i);
    // Later lines win, so an opcode flagged as an atomic gets Atomic even if it is also flagged as
    // a load or store.
    if (info.flags & SCOP_LOAD) table[at] = Load;
    if (info.flags & SCOP_STORE) table[at] = Store;
    if (info.flags & SCOP_ATOMIC) table[at] = Atomic;
  }
  for (const SCOpcode load : {op::ds_read2_b32, op::ds_read2_b64, op::ds_read2st64_b32, op::ds_read2st64_b64})
    table[load] = LoadPair;
  for (const SCOpcode store :
       {op::ds_write2_b32, op::ds_write2_b64, op::ds_write2st64_b32, op::ds_write2st64_b64})
    table[store] = StorePair;
}
