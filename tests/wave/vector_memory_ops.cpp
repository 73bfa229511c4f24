// Instructions on buffers and on flat addresses.
#include <array>

#include "atomics.h"
#include "formats.h"
#include "lanes.h"
#include "vector_memory.h"

namespace wave {

namespace {

using B = hx5_field;

// ---- Private memory ----

// Words of neighbouring lanes lie next to each other.
uint64_t privatePlace(const Wave& w, unsigned lane, uint64_t offset, unsigned size) {
  // Private memory is interleaved in elements of this size, whatever the size of the access.
  constexpr unsigned element = 4;
  if (!kcl::fits(offset, size, w.group.kernel.privateBytes))
    throw Trouble("accesses " + std::to_string(size) + " bytes at " + hex(offset) +
                  " of private memory, which has " + std::to_string(w.group.kernel.privateBytes));
  // The next element of this lane is laneCount elements away, so a single pointer can't cover
  // both. An access of 2 bytes at offset 3 fails, and so does one of 8 bytes anywhere.
  if (offset % element + size > element)
    throw Trouble("accesses private memory at " + hex(offset) + " across its elements of 4 bytes");
  // The result counts from the start of the wave's private memory. Lane 3 with offset 9 gets 8 *
  // laneCount + 3 * 4 + 1.
  return offset / element * element * laneCount + lane * element + offset % element;
}

// ---- Buffers ----

struct Resource : Descriptor<4> {
  // Reading the descriptor also checks the hazard of scalar registers written shortly before.
  Resource(Wave& w, const Instruction& i) : Descriptor(readDescriptor<4>(w, i.get(B::SRSRC))) {}

  uint64_t base() const { return uint64_t{get(buffer_field::baseHigh)} << 32 | get(buffer_field::baseLow); }
  uint32_t stride() const { return get(buffer_field::stride); }
  bool swizzles() const { return get(buffer_field::swizzles); }
  // Counts records if there is a stride, and bytes if the stride is 0.
  uint32_t records() const { return get(buffer_field::records); }
  bool addsLane() const { return get(buffer_field::addsLane); }
  // The codes 0 to 3 stand for 2, 4, 8 and 16 bytes.
  uint32_t elementBytes() const { return 2u << get(buffer_field::elementSize); }
  // The codes 0 to 3 stand for 8, 16, 32 and 64 records.
  uint32_t indexStride() const { return 8u << get(buffer_field::indexStride); }
};

// Records are grouped by the index stride, and within a group the same element of all its records
// lies together. With a stride of 16, elements of 4 and an index stride of 8, index 10 and offset
// 6 give (1 * 16 + 4) * 8 + 2 * 4 + 2 = 170.
uint64_t swizzled(const Resource& r, uint64_t index, uint64_t offset, unsigned size) {
  uint64_t element = r.elementBytes(), stride = r.indexStride();
  // The following byte of the record lies elsewhere once the element ends, so an access has to
  // stay within one.
  if (offset % element + size > element)
    throw Trouble("accesses " + std::to_string(size) + " bytes across the elements of a swizzled buffer");
  return (index / stride * r.stride() + offset / element * element) * stride + index % stride * element +
         offset % element;
}

// Finds a pointer for each active lane, but neither loads nor stores. The address registers are
// done with on return, so the caller may then issue and overwrite them.
LaneBytes bufferBytes(Wave& w, const Instruction& i, unsigned size, bool writes) {
  Resource r(w, i);
  unsigned offsetCode = i.get(B::SOFFSET);
  uint64_t scalarOffset = w.value32(i, offsetCode), constant = i.get(B::OFFSET);
  // Codes from 128 on aren't scalar registers and can't have this hazard.
  if (offsetCode < 128) w.hazards.check(Hazard::ScalarToVectorMemory, offsetCode);
  bool wide = i.get(B::ADDR64), hasOffset = i.get(B::OFFEN), hasIndex = i.get(B::IDXEN);
  // The last case is a bool: one register if there is either an offset or an index, none without
  // both.
  unsigned registers = wide || (hasOffset && hasIndex) ? 2 : hasOffset || hasIndex;
  // The null pointer is never read, as each use below depends on the same flags.
  const uint32_t* address = registers ? w.readVector(i.get(B::VADDR), registers) : nullptr;
  // Private memory is recognized by its base address, together with the flag that adds the lane.
  // Its places then come from privatePlace instead of the descriptor's strides.
  bool isPrivate = r.addsLane() && w.group.privateWaveBytes && r.base() == w.group.privateAddress;

  const bool ends = w.group.kernel.endsBuffers;
  // Outlives the call because the returned pointers may lead here. The next call on the same
  // thread overwrites it, so a caller must finish with one result before it asks for another.
  thread_local uint8_t found[laneCount][16];  // where a buffer ends
  LaneBytes bytes;
  bytes.lanes = w.exec();
  bytes.size = size;
  bytes.each([&](unsigned l, uint8_t*) {
    uint64_t place;
    if (wide) {
      // A 64-bit address skips the checks against the number of records. Only the lookup in memory
      // at the end applies.
      place = (uint64_t{address[laneCount + l]} << 32 | address[l]) + constant;
    } else {
      uint64_t index = (hasIndex ? address[l] : 0) + (r.addsLane() ? l : 0);
      // With both, the index is in the first register and the offset in the second. An offset
      // alone is in the first.
      uint64_t offset = (hasOffset ? address[hasIndex ? laneCount + l : l] : 0) + constant;
      if (isPrivate) {
        place = privatePlace(w, l, offset, size);
      } else if (r.swizzles()) {
        place = swizzled(r, index, offset, size);
      } else {
        place = index * r.stride() + offset;
      }
      // The scalar offset is added to the finished place, so it takes no part in the swizzling or
      // in the choice of the element.
      const uint64_t start = place + scalarOffset;
      // With a stride only the index counts: of 10 records, index 9 is inside and 10 is not,
      // whatever the offset.
      bool inside = r.stride() ? index < r.records() : kcl::fits(start, size, r.records());
      uint64_t left = 0;
      // For linear buffers the size in bytes replaces the test of the index. If the buffer ends at
      // 100, 8 bytes at 96 have 4 left and aren't inside.
      if (ends && !r.swizzles() && !isPrivate) {
        const uint64_t end = sizeOfBuffer(w.group.kernel.chip, r.stride(), r.records());
        left = start < end ? end - start : 0;
        inside = left >= size;
      }
      // Loads that cross the end get their bytes from found. A store that lies wholly behind the
      // end goes there, too, and so never reaches the buffer. One that begins before the end and
      // crosses it goes on to the exception below.
      if (!inside && ends && !(writes && left > 0)) {
        w.group.memory.copyUntilEnd(r.base() + start, left, found[l], sizeof found[l]);
        bytes.at[l] = found[l];
        return;
      }
      // Private memory is exempt, as privatePlace has already checked its bounds.
      if (!inside && !isPrivate)
        throw Trouble("accesses record " + std::to_string(r.stride() ? index : place) + " of a buffer of " +
                      std::to_string(r.records()));
    }
    bytes.at[l] = w.group.memory.at(r.base() + scalarOffset + place, size, writes);
  });
  return bytes;
}

// ---- Flat addresses ----

uint8_t* flatPrivate(Wave& w, unsigned lane, uint64_t offset, unsigned size) {
  // The number of the register pair depends on the chip.
  unsigned flatScratch = w.group.kernel.chip == Chip::Brimmel ? 102 : 104;
  // The register's value isn't used for the address. It only has to differ from leftover, which
  // marks it as not set.
  if (w.scalar[flatScratch] == leftover)
    throw Trouble("accesses private memory by a flat address, but flat_scratch isn't set");
  uint64_t place = privatePlace(w, lane, offset, size);
  // Each wave has privateWaveBytes of its own, one after the other, and privatePlace counts from
  // the start of the wave's part.
  return w.group.memory.at(w.group.privateAddress + uint64_t{w.index} * w.group.privateWaveBytes + place,
                           size, true);
}

// The offset counts from the start of the group aperture, which corresponds to byte 0 of the
// group's memory.
uint8_t* flatShared(Wave& w, uint32_t offset, unsigned size) {
  if (!kcl::fits(offset, size, w.group.shared.size()))
    throw Trouble("accesses group memory at " + hex(offset) + " by a flat address; it has " +
                  std::to_string(w.group.shared.size()) + " bytes");
  return w.group.shared.data() + offset;
}

// The address's distance from the aperture's start, if it lies there.
std::optional<uint32_t> inAperture(const Wave& w, uint64_t address, uint32_t aperture) {
  constexpr uint32_t smallApertureBytes = 1 << 20;
  bool isLarge = w.group.kernel.model == Model::Large;
  // In the large model the aperture is the upper half of the address and spans 4 GiB; in the small
  // one it is the address itself and spans 1 MiB. Below the start the subtraction wraps to a huge
  // number, so one comparison covers both ends. For the large aperture 0x10, address 0x1000000020
  // gives 0x20.
  uint64_t offset = address - (isLarge ? uint64_t{aperture} << 32 : aperture);
  if (offset >= (isLarge ? uint64_t{1} << 32 : smallApertureBytes)) return {};
  return static_cast<uint32_t>(offset);
}

// Each lane decides for itself where its address leads, so one instruction may reach group,
// private and ordinary memory at once.
LaneBytes flatBytes(Wave& w, const Instruction& i, unsigned size, bool writes) {
  bool isLarge = w.group.kernel.model == Model::Large;
  const uint32_t* rows = w.readVector(i.get(B::VADDR), isLarge ? 2 : 1);
  LaneBytes bytes;
  bytes.lanes = w.exec();
  bytes.size = size;
  bytes.order = Order::Flat;
  bytes.each([&](unsigned l, uint8_t*) {
    uint64_t address = (isLarge ? uint64_t{rows[laneCount + l]} << 32 : 0) | rows[l];
    auto inGroup = inAperture(w, address, groupAperture), inPrivate = inAperture(w, address, privateAperture);
    // One lane in an aperture is enough to make the whole access Mixed, and no later lane turns it
    // back.
    if (inGroup || inPrivate) bytes.order = Order::Mixed;
    bytes.at[l] = inGroup     ? flatShared(w, *inGroup, size)
                  : inPrivate ? flatPrivate(w, l, *inPrivate, size)
                              : w.group.memory.at(address, size, writes);
  });
  return bytes;
}

// ---- What both have in common ----

bool isFlat(const Instruction& i) { return i.raw.encoding->id == hx5_enc::FLAT; }

// All accesses of this file get their pointers here. Atomics call it directly, and so they neither
// check for late writers nor are noted as stores.
LaneBytes laneBytes(Wave& w, const Instruction& i, unsigned size, bool writes) {
  if (i.get(B::LDS)) throw Trouble("goes past the registers to group memory, which the executor lacks");
  return isFlat(i) ? flatBytes(w, i, size, writes) : bufferBytes(w, i, size, writes);
}

// A coherent load may meet another wave's store on purpose, as atomics do. Others rely on a barrier.
LaneBytes loadedBytes(Wave& w, const Instruction& i, unsigned size) {
  LaneBytes bytes = laneBytes(w, i, size, false);
  const auto& writers = w.group.lateWriters;
  // The check goes byte by byte, so it is skipped if no late store is on record.
  if (writers.empty() || i.get(B::GLC)) return bytes;
  bytes.each([&](unsigned, const uint8_t* at) {
    // A load may cover bytes from several writers, or from none, so each byte is looked up by its
    // own address.
    for (unsigned n = 0; n < size; ++n)
      if (auto writer = writers.find(at + n); writer != writers.end())
        w.group.checkArrival(at + n, writer->second, w.index);
  });
  return bytes;
}

// The store is noted before its bytes are written, which is enough, since the note needs only the
// places.
LaneBytes storedBytes(Wave& w, const Instruction& i, unsigned size) {
  LaneBytes bytes = laneBytes(w, i, size, true);
  w.noteStore(bytes);
  return bytes;
}

// Buffer instructions load into the registers that their stores read from. Flat ones have a
// separate field.
unsigned resultRegister(const Instruction& i) { return i.get(isFlat(i) ? B::VDST : B::VDATA); }

// The register after the result tells of pages that aren't there: none.
unsigned statusWords(const Instruction& i) { return i.get(B::TFE); }
// words is the width of the result without the status. Callers add statusWords to the width they
// issue, so that this register belongs to the access, too.
void clearStatus(Wave& w, const Instruction& i, unsigned words, const LaneBytes& bytes) {
  if (statusWords(i)) bytes.each([&](unsigned l, uint8_t*) { w.vector[resultRegister(i) + words][l] = 0; });
}

template <class T>
void loadSmall(Wave& w, const Instruction& i) {
  // The order is the same in all loads: find the places, issue, then write registers. The result
  // may overwrite the address registers, which are no longer needed by then.
  LaneBytes bytes = loadedBytes(w, i, sizeof(T));
  issueVectorMemory(w, i, bytes.order, 1 + statusWords(i), 0);
  uint32_t* to = w.vector[resultRegister(i)];
  // Signed types extend their sign through int32_t, unsigned ones fill up with zeros.
  bytes.each([&](unsigned l, uint8_t* at) { to[l] = static_cast<uint32_t>(int32_t{loadAs<T>(at)}); });
  clearStatus(w, i, 1, bytes);
}
template <class T>
void storeSmall(Wave& w, const Instruction& i) {
  // Data are read before issue, which may hand their registers to the access.
  const uint32_t* data = w.readVector(i.get(B::VDATA), 1);
  LaneBytes bytes = storedBytes(w, i, sizeof(T));
  issueVectorMemory(w, i, bytes.order, 0, 1);
  bytes.each([&](unsigned l, uint8_t* at) { storeAs(at, static_cast<T>(data[l])); });
}
template <unsigned words>
void load(Wave& w, const Instruction& i) {
  LaneBytes bytes = loadedBytes(w, i, words * 4);
  issueVectorMemory(w, i, bytes.order, words + statusWords(i), 0);
  uint32_t* to = w.vector[resultRegister(i)];
  bytes.each([&](unsigned l, uint8_t* at) {
    // Registers hold a word for all lanes, so the words of one lane are laneCount entries apart.
    for (unsigned n = 0; n < words; ++n) to[n * laneCount + l] = loadAs<uint32_t>(at + 4 * n);
  });
  clearStatus(w, i, words, bytes);
}
template <unsigned words>
void store(Wave& w, const Instruction& i) {
  const uint32_t* data = w.readVector(i.get(B::VDATA), words);
  LaneBytes bytes = storedBytes(w, i, words * 4);
  issueVectorMemory(w, i, bytes.order, 0, words);
  bytes.each([&](unsigned l, uint8_t* at) {
    for (unsigned n = 0; n < words; ++n) storeAs(at + 4 * n, data[n * laneCount + l]);
  });
}

// kind is the prefix of the names. The functions are the same for buffers and flat addresses, as
// laneBytes tells them apart by the encoding.
void addTransfers(Table& t, const std::string& kind) {
  t[kind + "_load_ubyte"] = {loadSmall<uint8_t>};
  t[kind + "_load_sbyte"] = {loadSmall<int8_t>};
  t[kind + "_load_ushort"] = {loadSmall<uint16_t>};
  t[kind + "_load_sshort"] = {loadSmall<int16_t>};
  t[kind + "_load_dword"] = {load<1>};
  t[kind + "_load_dwordx2"] = {load<2>};
  t[kind + "_load_dwordx3"] = {load<3>};
  t[kind + "_load_dwordx4"] = {load<4>};
  t[kind + "_store_byte"] = {storeSmall<uint8_t>};
  t[kind + "_store_short"] = {storeSmall<uint16_t>};
  t[kind + "_store_dword"] = {store<1>};
  t[kind + "_store_dwordx2"] = {store<2>};
  t[kind + "_store_dwordx3"] = {store<3>};
  t[kind + "_store_dwordx4"] = {store<4>};
}

// ---- Atomics ----

// `data` has one value, or with `compares` the new value and behind it the expected one.
template <class T, bool compares, class Function>
Operation atomic(Function f) {
  // One copy for each set of template arguments, because the lambda below can't capture. Each
  // function must therefore have a type of its own.
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
            constexpr unsigned words = sizeof(T) / 4;
            const uint32_t* data = w.readVector(i.get(B::VDATA), compares ? 2 * words : words);
            // from counts registers: 0 for the first value, words for the one behind it. A value
            // of 8 bytes has its low half in the lower register.
            auto value = [&](unsigned from, unsigned l) {
              const uint32_t* rows = data + from * laneCount;
              if constexpr (words == 2) return T{rows[laneCount + l]} << 32 | rows[l];
              return static_cast<T>(rows[l]);
            };
            LaneBytes bytes = laneBytes(w, i, sizeof(T), true);
            bool returns = i.get(B::GLC);
            issueVectorMemory(w, i, bytes.order, returns ? words : 0, compares ? 2 * words : words);
            uint32_t* to = w.vector[resultRegister(i)];
            bytes.each([&](unsigned l, uint8_t* at) {
              // Tests the pointer itself, after all offsets have been added.
              if (reinterpret_cast<uintptr_t>(at) % sizeof(T)) throw Trouble("isn't aligned");
              T old = loadAs<T>(at);
              // Without compares the function gets its one value twice. Lanes run in turn, so a
              // lane sees what an earlier one stored at the same address.
              storeAs(at, static_cast<T>(kept(old, value(0, l), value(compares ? words : 0, l))));
              // Writes the low word first. Without GLC the loop doesn't run, and the result
              // registers stay as they are.
              for (unsigned n = 0; returns && n < words; ++n)
                to[n * laneCount + l] = static_cast<uint32_t>(uint64_t{old} >> 32 * n);
            });
          },
          Floats::Exact};
}

template <class T>
void addAtomics(Table& t, const std::string& kind) {
  eachAtomic<T>([&](std::string name, auto f) {
    std::string full = kind + "_atomic_" + name + (sizeof(T) == 8 ? "_x2" : "");
    // Only these two take an expected value and thus twice as many data registers.
    bool compares = name == "cmpswap" || name == "fcmpswap";
    t[full] = compares ? atomic<T, true>(f) : atomic<T, false>(f);
  });
}

// ---- Typed elements ----

Format formatOf(Wave& w, const Instruction& i) {
  using namespace buffer_field;
  // Typed instructions bring their own format, others take the descriptor's. The selection of
  // components comes from the descriptor in both cases.
  const Resource r(w, i);
  if (i.raw.encoding->id == hx5_enc::MTBUF) return {i.get(B::DFMT), i.get(B::NFMT), r.get(selects)};
  return {r.get(dataFormat), r.get(numberFormat), r.get(selects)};
}

template <unsigned count, bool halves>
void loadFormat(Wave& w, const Instruction& i) {
  Format format = formatOf(w, i);
  // The format decides how many bytes are read, while count decides how many registers are
  // written.
  LaneBytes bytes = loadedBytes(w, i, format.bytes());
  issueVectorMemory(w, i, bytes.order, count + statusWords(i), 0);
  uint32_t* to = w.vector[resultRegister(i)];
  bytes.each([&](unsigned l, uint8_t* at) {
    auto loaded = format.load(at);
    for (unsigned c = 0; c < count; ++c) {
      uint32_t value = loaded[c];
      // Each component still has a register of its own, with the half in its low 16 bits. Integers
      // are cut off, so 0x12345 becomes 0x2345, and floats are rounded.
      if (halves)
        value = format.isInteger() ? value & 0xFFFF
                                   : toHalf(loadAs<float>(&value), Rounding::NearestEven, true).bits;
      to[c * laneCount + l] = value;
    }
  });
  clearStatus(w, i, count, bytes);
}
template <unsigned count, bool halves>
void storeFormat(Wave& w, const Instruction& i) {
  Format format = formatOf(w, i);
  const uint32_t* data = w.readVector(i.get(B::VDATA), count);
  LaneBytes bytes = storedBytes(w, i, format.bytes());
  issueVectorMemory(w, i, bytes.order, 0, count);
  bytes.each([&](unsigned l, uint8_t* at) {
    // Components that the instruction doesn't supply are stored as 0.
    Components values = {};
    for (unsigned c = 0; c < count; ++c) {
      values[c] = data[c * laneCount + l];
      if (!halves || format.isInteger()) continue;
      // Widens the half to the float that the format expects. Nothing is lost, as a float can
      // represent each half.
      auto whole = static_cast<float>(toDouble(Half{static_cast<uint16_t>(values[c])}));
      values[c] = loadAs<uint32_t>(&whole);
    }
    format.store(at, values);
  });
}

// For two components this gives names such as buffer_load_format_xy and
// tbuffer_store_format_d16_xy.
template <unsigned count>
void addFormats(Table& t, const std::string& components) {
  for (const char* kind : {"buffer_", "tbuffer_"}) {
    std::string load = std::string(kind) + "load_format_", store = std::string(kind) + "store_format_";
    t[load + components] = {loadFormat<count, false>, Floats::Exact};
    t[store + components] = {storeFormat<count, false>, Floats::Exact};
    t[load + "d16_" + components] = {loadFormat<count, true>, Floats::Exact};
    t[store + "d16_" + components] = {storeFormat<count, true>, Floats::Exact};
  }
}

}  // namespace

void issueVectorMemory(Wave& w, const Instruction& i, Order order, unsigned resultWords, unsigned dataWords) {
  // Flat accesses may end in group memory, so they count on both counters, and a wait for either
  // one concerns them.
  uint8_t counters = order == Order::Vector ? VMCNT : VMCNT | LGKMCNT;
  auto range = [](unsigned first, unsigned count) {
    return RegisterRange{static_cast<uint16_t>(VECTOR + first), static_cast<uint16_t>(count)};
  };
  // Stores have no result, so their register isn't checked here, and the range passed to issue is
  // empty.
  if (resultWords) w.checkVector(resultRegister(i), resultWords);
  w.issue(i, counters, order, range(resultRegister(i), resultWords));
  // Images with descriptors of eight words are free of this.
  const bool isImage = i.raw.encoding->id == hx5_enc::MIMG;
  // Beyond two words the data registers are noted, so that a write to them that follows too soon
  // can be detected. This includes atomics that compare 8-byte values, with their four words.
  if (dataWords > 2 && !isImage) w.hazards.note(Hazard::StoreToVector, i.get(B::VDATA), dataWords);
  // The first chip reads a store's data only later.
  if (dataWords && w.group.kernel.chip == Chip::Vessa)
    w.issue(i, EXPCNT, order, {}, range(i.get(B::VDATA), dataWords));
}

void addVectorMemoryOperations(Table& t) {
  // The formatted accesses below exist for buffers only, so they stay outside this loop.
  for (const char* kind : {"buffer", "flat"}) {
    addTransfers(t, kind);
    addAtomics<uint32_t>(t, kind);
    addAtomics<uint64_t>(t, kind);
  }
  addFormats<1>(t, "x");
  addFormats<2>(t, "xy");
  addFormats<3>(t, "xyz");
  addFormats<4>(t, "xyzw");
  // Memory is always up to date here.
  t["buffer_wbinvl1"] = t["buffer_wbinvl1_sc"] =
      t["buffer_wbinvl1_vol"] = {[](Wave& w, const Instruction& i) { w.issue(i, VMCNT, Order::Vector, {}); }};
}

}  // namespace wave
