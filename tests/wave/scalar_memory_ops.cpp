// Loads, stores and atomics of scalar registers.
#include "atomics.h"
#include "lanes.h"

namespace wave {

namespace {

using B = hx5_field;

// In bytes. A literal and, except on Brimmel, an immediate count dwords, so 3 means 12 bytes; a
// register holds bytes already. The literal comes first because it replaces the offset field,
// whatever IMM says.
uint64_t offsetOf(Wave& w, const Instruction& i) {
  uint32_t offset = i.get(B::OFFSET);
  if (i.literal) return uint64_t{i.raw.second()} * 4;
  if (!i.get(B::IMM)) return w.readScalar(offset);
  return w.group.kernel.chip == Chip::Brimmel ? offset : offset * 4;
}

// A buffer's resource takes four registers, of which its records count the bytes that may be accessed.
uint8_t* bytesAt(Wave& w, const Instruction& i, unsigned size, bool fromBuffer, bool writes) {
  // The field counts pairs of registers: 3 stands for the pair that begins at register 6.
  unsigned first = i.get(B::SBASE) * 2;
  uint64_t base = w.readScalarPair(first), offset = offsetOf(w, i);
  if (fromBuffer) {
    uint64_t stride = base >> 48 & 0x3FFF, records = w.readScalar(first + 2);
    w.readScalar(first + 3);
    const uint64_t end = sizeOfBuffer(w.group.kernel.chip, stride, records);
    const bool isInside = kcl::fits(offset, size, end);
    if (!isInside && !w.group.kernel.endsBuffers)
      throw Trouble("accesses " + hex(offset) + " of a buffer with " + std::to_string(records) + " records");
    // The stride shares the second register with the address and must go before the address is
    // used.
    base &= 0xFFFFFFFFFFFF;
    if (!isInside) {
      thread_local uint8_t found[64];
      w.group.memory.copyUntilEnd(base + offset, offset < end ? end - offset : 0, found, sizeof found);
      return found;
    }
  }
  if ((base + offset) % 4) throw Trouble("accesses " + hex(base + offset) + ", which isn't aligned");
  return w.group.memory.at(base + offset, size, writes);
}

RegisterRange data(const Instruction& i, unsigned words) {
  return {static_cast<uint16_t>(i.get(B::SDST)), static_cast<uint16_t>(words)};
}

// `from` was found before any register changes, so a load may overwrite the registers that held
// its own address. The values are in place at once, and `issue` gets the range that they fill.
void deliver(Wave& w, const Instruction& i, const void* from, unsigned words) {
  unsigned first = i.get(B::SDST);
  w.checkScalar(first, words);
  w.issue(i, LGKMCNT, Order::Scalar, data(i, words));
  for (unsigned n = 0; n < words; ++n)
    w.scalar[first + n] = loadAs<uint32_t>(static_cast<const char*>(from) + 4 * n);
}

template <unsigned words, bool fromBuffer>
void load(Wave& w, const Instruction& i) {
  deliver(w, i, bytesAt(w, i, words * 4, fromBuffer, false), words);
}
template <unsigned words, bool toBuffer>
void store(Wave& w, const Instruction& i) {
  uint8_t* to = bytesAt(w, i, words * 4, toBuffer, true);
  for (unsigned n = 0; n < words; ++n) storeAs(to + 4 * n, w.readScalar(i.get(B::SDST) + n));
  // The range goes in as the last argument, not as the one that `deliver` uses for registers being
  // written.
  w.issue(i, LGKMCNT, Order::Scalar, {}, data(i, words));
}

template <unsigned words>
void addLoads(Table& t, const std::string& count) {
  t["s_load_dword" + count] = {load<words, false>};
  t["s_buffer_load_dword" + count] = {load<words, true>};
  // Stores exist for up to four dwords only.
  if constexpr (words <= 4) {
    t["s_store_dword" + count] = {store<words, false>};
    t["s_buffer_store_dword" + count] = {store<words, true>};
  }
}

template <class T, bool compares, class Function>
Operation atomic(Function f) {
  // Static, so that the lambda below needs no capture. There is one for each type of function,
  // hence each operation needs a lambda of its own.
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
    constexpr unsigned words = sizeof(T) / 4;
    unsigned first = i.get(B::SDST);
    auto value = [&](unsigned code) -> T {
      if constexpr (words == 2) return w.readScalarPair(code);
      return static_cast<T>(w.readScalar(code));
    };
    uint8_t* at = bytesAt(w, i, sizeof(T), true, true);
    T old = loadAs<T>(at);
    // With a compare, the new value comes first and the expected one behind it: for 64 bits with
    // SDST 4, registers 4 and 5, then 6 and 7. Both are read before `deliver` may overwrite them.
    storeAs(at, static_cast<T>(kept(old, value(first), value(compares ? first + words : first))));
    // Only GLC returns the old value, which replaces the first data registers.
    if (i.get(B::GLC)) return deliver(w, i, &old, words);
    w.issue(i, LGKMCNT, Order::Scalar, {}, data(i, compares ? 2 * words : words));
  }};
}
template <class T>
void addAtomics(Table& t) {
  eachAtomic<T>([&](std::string name, auto f) {
    std::string full = "s_buffer_atomic_" + name + (sizeof(T) == 8 ? "_x2" : "");
    t[full] = name == "cmpswap" ? atomic<T, true>(f) : atomic<T, false>(f);
  });
}

// The clock advances with the wave's own steps, and both time instructions read it.
void readTime(Wave& w, const Instruction& i) {
  uint64_t time = w.group.time + w.steps;
  deliver(w, i, &time, 2);
}

}  // namespace

void addScalarMemoryOperations(Table& t) {
  addLoads<1>(t, "");
  addLoads<2>(t, "x2");
  addLoads<4>(t, "x4");
  addLoads<8>(t, "x8");
  addLoads<16>(t, "x16");
  addAtomics<uint32_t>(t);
  addAtomics<uint64_t>(t);
  t["s_memtime"] = t["s_memrealtime"] = {readTime};
  // Loads and stores work on memory directly, so there is no cache to write back or to invalidate.
  for (const char* name : {"s_dcache_inv", "s_dcache_inv_vol", "s_dcache_wb", "s_dcache_wb_vol",
                           "s_atc_probe", "s_atc_probe_buffer"})
    t[name] = {[](Wave&, const Instruction&) {}};
}

}  // namespace wave
