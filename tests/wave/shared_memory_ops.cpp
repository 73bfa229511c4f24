// Instructions on group memory and on the device's data share.
#include <algorithm>
#include <cstring>

#include "atomics.h"
#include "lanes.h"

namespace wave {

namespace {

using B = hx5_field;
using F = hx5_opf;

// Group memory or the device's data share, which M0 limits as well as the allocation.
class Shared {
 public:
  // Read passes the last writer of each byte to checkArrival, while Write stamps the bytes with
  // this wave. Atomics use Write, so they stamp as well and don't ask about earlier writers.
  enum Access { Read, Write };
  // self_ takes the wave's step count at construction, so an object serves a single instruction.
  Shared(Wave& w, const Instruction& i, Access access)
      : wave_(w), self_{w.index, static_cast<uint32_t>(w.steps)}, access_(access), offset_(i.get(B::OFFSET)) {
    bool global = i.get(B::GDS);
    if (global) w.hazards.check(Hazard::M0ToDataShare);
    std::vector<uint8_t>& bytes = global ? w.group.global : w.group.shared;
    uint32_t m0 = w.readScalar(M0);
    // The upper half of m0 moves the start of the data share. It is capped at the allocation's
    // size, or size_ would wrap around below zero. With m0 = 0x00400010 the range starts at byte
    // 64, and limit_ admits 16 bytes.
    uint64_t base = global ? std::min<uint64_t>(m0 >> 16, bytes.size()) : 0;
    bytes_ = bytes.data() + base;
    size_ = bytes.size() - base;
    limit_ = global ? m0 & 0xFFFF : m0;
    // Null turns tracing off for the data share.
    writers_ = global ? nullptr : w.group.writers.data();
  }

  // With the instruction's offset. The sum doesn't wrap around.
  uint8_t* at(uint64_t address, unsigned size) const { return exactlyAt(address + offset_, size); }
  // size & -size is the lowest set bit of the size and serves as the alignment: 8 for 8 bytes, 16
  // for 16, but only 4 for 12. The checks come before the trace, so that trace gets only addresses
  // inside the memory.
  uint8_t* exactlyAt(uint64_t address, unsigned size) const {
    if (!kcl::fits(address, size, std::min(size_, limit_)) || address % (size & -size)) fail(address, size);
    if (writers_) trace(address, size);
    return bytes_ + address;
  }

 private:
  // Finds out which condition of exactlyAt failed. An access past both the allocation and m0's
  // limit is reported as past the allocation, and one that passes both bounds can only be
  // misaligned.
  [[noreturn, gnu::noinline]] void fail(uint64_t address, unsigned size) const {
    std::string access =
        "accesses " + std::to_string(size) + " bytes at " + hex(address) + " of group memory";
    if (!kcl::fits(address, size, size_))
      throw Trouble(access + ", which has " + std::to_string(size_) + " bytes");
    if (!kcl::fits(address, size, limit_))
      throw Trouble(access + ", but m0 allows only " + hex(limit_) + " bytes");
    throw Trouble(access + ", which isn't aligned");
  }

  void trace(uint64_t address, unsigned size) const {
    // The stamp is set before the caller stores, and it replaces that of an earlier writer.
    if (access_ == Write) return void(std::fill_n(writers_ + address, size, self_));
    for (uint64_t at = address; at < address + size; ++at)
      wave_.group.checkArrival(bytes_ + at, writers_[at], self_.wave);
  }

  Wave& wave_;
  Writer self_;
  Access access_;
  uint8_t* bytes_;
  // Parallel to bytes_, with one entry for each byte. The same address indexes both, which works
  // because the base is 0 for group memory.
  Writer* writers_;
  // Both count from bytes_, not from the start of the allocation. The smaller one bounds an
  // access.
  uint64_t size_, limit_;
  uint32_t offset_;
};

unsigned reg(const Instruction& i, B field) { return i.get(field); }

// With resultWords 0 nothing returns, so VDST isn't checked and the written range is empty. On the
// data share an instruction issues twice: for its result, and on EXPCNT for the registers that its
// data come from.
void issue(Wave& w, const Instruction& i, unsigned resultWords, uint16_t dataWords = 1) {
  RegisterRange written{static_cast<uint16_t>(VECTOR + i.get(B::VDST)), static_cast<uint16_t>(resultWords)};
  if (resultWords) w.checkVector(i.get(B::VDST), resultWords);
  if (!i.get(B::GDS)) return w.issue(i, LGKMCNT, Order::Shared, written);
  w.issue(i, LGKMCNT, Order::Global, written);
  w.issue(i, EXPCNT, Order::Global, {}, {static_cast<uint16_t>(VECTOR + i.get(B::VDATA)), dataWords});
}

// Goes through the lanes in ascending order, as lanes & (lanes - 1) clears the lowest set bit:
// 0b1010 gives lane 1, then lane 3, and 0 gives none. The results of atomics and of permuteForward
// depend on this order.
template <class F>
void eachActiveLane(const Wave& w, F f) {
  for (uint64_t lanes = w.exec(); lanes; lanes &= lanes - 1) f(static_cast<unsigned>(__builtin_ctzll(lanes)));
}

// Up to four words of a lane, as they stand in registers one after the other.
void copyToLane(uint32_t* rows, unsigned lane, const uint8_t* from, unsigned words) {
  // A register holds one word for each lane, so the next word of a lane is laneCount entries
  // further on: word 2 of lane 5 is at 2 * laneCount + 5. In memory the words are adjacent.
  for (unsigned n = 0; n < words; ++n) rows[n * laneCount + lane] = loadAs<uint32_t>(from + 4 * n);
}
void copyFromLane(const uint32_t* rows, unsigned lane, uint8_t* to, unsigned words) {
  for (unsigned n = 0; n < words; ++n) storeAs(to + 4 * n, rows[n * laneCount + lane]);
}

// ---- Loads and stores ----

template <class T>
void readSmall(Wave& w, const Instruction& i) {
  // The address is read before issue, which hands the result registers to the access. The address
  // register may be one of them.
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  issue(w, i, 1);
  uint32_t* to = w.vector[reg(i, B::VDST)];
  Shared shared(w, i, Shared::Read);
  eachActiveLane(w, [&](unsigned l) {
    const uint8_t* from = shared.at(address[l], sizeof(T));
    // Going through int32_t extends the sign if T has one: the byte 0xFF becomes 0xFFFFFFFF for
    // int8_t, but 0xFF for uint8_t.
    to[l] = static_cast<uint32_t>(int32_t{loadAs<T>(from)});
  });
}
template <class T>
void writeSmall(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  const uint32_t* data = w.readVector(reg(i, B::VDATA), 1);
  Shared shared(w, i, Shared::Write);
  // The cast keeps the low bits of the register and drops the others.
  eachActiveLane(w, [&](unsigned l) { storeAs(shared.at(address[l], sizeof(T)), static_cast<T>(data[l])); });
  issue(w, i, 0);
}

template <unsigned words>
void read(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  issue(w, i, words);
  uint32_t* to = w.vector[reg(i, B::VDST)];
  Shared shared(w, i, Shared::Read);
  eachActiveLane(w, [&](unsigned l) { copyToLane(to, l, shared.at(address[l], words * 4), words); });
}
template <unsigned words>
void write(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  const uint32_t* data = w.readVector(reg(i, B::VDATA), words);
  Shared shared(w, i, Shared::Write);
  eachActiveLane(w, [&](unsigned l) { copyFromLane(data, l, shared.at(address[l], words * 4), words); });
  issue(w, i, 0);
}

// Two places at once; their offsets count elements, or 64 of them.
template <unsigned words, unsigned stride>
class Places {
 public:
  // The offsets are turned into bytes once. With two words and a stride of 64, an OFFSET0 of 3
  // gives 3 * 2 * 4 * 64 = 1536.
  Places(Wave& w, const Instruction& i, Shared::Access access)
      : shared_(w, i, access),
        offsets_{i.get(B::OFFSET0) * words * 4 * stride, i.get(B::OFFSET1) * words * 4 * stride} {}
  // Calls exactlyAt because the offset that Shared reads for itself mustn't be added, too. Each
  // place is checked alone, so a pair of 8-byte elements needs an alignment of 8, not 16.
  uint8_t* at(uint32_t address, unsigned index) const {
    return shared_.exactlyAt(uint64_t{address} + offsets_[index], words * 4);
  }

 private:
  Shared shared_;
  uint32_t offsets_[2];
};
template <unsigned words, unsigned stride>
void readTwo(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  issue(w, i, words * 2);
  uint32_t* to = w.vector[reg(i, B::VDST)];
  Places<words, stride> places(w, i, Shared::Read);
  eachActiveLane(w, [&](unsigned l) {
    // Both pointers are taken before anything is copied, since the result may overwrite the
    // register with this lane's address.
    const uint8_t* first = places.at(address[l], 0);
    const uint8_t* second = places.at(address[l], 1);
    copyToLane(to, l, first, words);
    copyToLane(to + words * laneCount, l, second, words);
  });
}
template <unsigned words, unsigned stride, bool returns>
void writeTwo(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  const uint32_t* first = w.readVector(reg(i, B::VDATA), words);
  const uint32_t* second = w.readVector(reg(i, B::VDATA1), words);
  issue(w, i, returns ? words * 2 : 0);
  Places<words, stride> places(w, i, Shared::Write);
  eachActiveLane(w, [&](unsigned l) {
    // Both places pass their checks before either one changes.
    uint8_t* to[] = {places.at(address[l], 0), places.at(address[l], 1)};
    uint32_t old[words * 2];
    // Both old values are read before the first store. If the places coincide, both results show
    // the value from before the instruction, and the second datum is what remains in memory.
    std::memcpy(old, to[0], words * 4);
    std::memcpy(old + words, to[1], words * 4);
    copyFromLane(first, l, to[0], words);
    copyFromLane(second, l, to[1], words);
    if (!returns) return;
    // The result may go to the data registers, so it is written only when this lane's data are in
    // memory.
    for (unsigned n = 0; n < words * 2; ++n) w.vector[reg(i, B::VDST) + n][l] = old[n];
  });
}

template <unsigned words>
void addTransfers(Table& t, const std::string& type) {
  t["ds_read_" + type] = {read<words>};
  t["ds_write_" + type] = {write<words>};
  // Pairs exist for one and two words only. With if constexpr, readTwo and writeTwo aren't even
  // instantiated for three and four.
  if constexpr (words <= 2) {
    t["ds_read2_" + type] = {readTwo<words, 1>};
    t["ds_read2st64_" + type] = {readTwo<words, 64>};
    t["ds_write2_" + type] = {writeTwo<words, 1, false>};
    t["ds_write2st64_" + type] = {writeTwo<words, 64, false>};
    t["ds_wrxchg2_rtn_" + type] = {writeTwo<words, 1, true>};
    t["ds_wrxchg2st64_rtn_" + type] = {writeTwo<words, 64, true>};
  }
}

// ---- Atomics ----

// Registers of a lane as one value.
template <class T>
T valueOf(const uint32_t* rows, unsigned lane) {
  // The lower register has the low half: 1 followed by 2 gives 0x0000000200000001.
  if constexpr (sizeof(T) == 8) return T{rows[laneCount + lane]} << 32 | rows[lane];
  return static_cast<T>(rows[lane]);
}
template <class T>
void setValue(uint32_t* rows, unsigned lane, T value) {
  rows[lane] = static_cast<uint32_t>(value);
  if constexpr (sizeof(T) == 8) rows[laneCount + lane] = static_cast<uint32_t>(value >> 32);
}

template <class T, class Function>
Operation atomic(Function f) {
  // The lambda below captures nothing, so it finds f in a static variable, one for each pair of T
  // and Function. That relies on each function having its own type, as lambdas do. Of two function
  // pointers of the same type, the second would be ignored.
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
            constexpr unsigned words = sizeof(T) / 4;
            const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
            const uint32_t* first = w.readVector(reg(i, B::VDATA), words);
            // Without a second datum the function gets the first one twice.
            const uint32_t* second = i.raw.has(F::DS2D) ? w.readVector(reg(i, B::VDATA1), words) : first;
            bool returns = i.raw.has(F::DSRTN);
            issue(w, i, returns ? words : 0);
            Shared shared(w, i, Shared::Write);
            eachActiveLane(w, [&](unsigned l) {
              uint8_t* at = shared.at(address[l], sizeof(T));
              // Lanes take turns, so those with the same address see each other's results: if two
              // lanes add 1 to 5, they get back 5 and 6 and leave 7.
              T old = loadAs<T>(at);
              storeAs(at, kept(old, valueOf<T>(first, l), valueOf<T>(second, l)));
              if (returns) setValue(w.vector[reg(i, B::VDST)], l, old);
            });
          },
          Floats::Exact};
}

// The datum lies in memory, too, at a distance that stands in the offsets or in the address's upper half.
template <class T, class Function>
Operation atomicWithin(Function f) {
  static const Function kept = f;
  return {[](Wave& w, const Instruction& i) {
            const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
            uint32_t offset = i.get(B::OFFSET);
            Shared shared(w, i, Shared::Write);
            eachActiveLane(w, [&](unsigned l) {
              // Bit 15 of the offset selects the source of the distance. Either way it is a signed
              // number of 15 bits that counts words, and the shifts by 17 extend its sign. An
              // offset of 0x7FFF gives -1, so the datum lies 4 bytes before the address.
              bool inAddress = offset >> 15;
              int32_t distance = inAddress ? static_cast<int32_t>(address[l]) >> 17
                                           : static_cast<int32_t>(offset << 17) >> 17;
              // Below the distance, 17 bits remain for the address: 0xFFFE0010 means address 0x10
              // and distance -1, which puts the datum at 0x0C.
              uint32_t a = inAddress ? address[l] & 0x1FFFF : address[l];
              uint8_t* to = shared.exactlyAt(a, sizeof(T));
              // Unsigned arithmetic wraps around, so a negative distance subtracts.
              T datum = loadAs<T>(shared.exactlyAt(a + static_cast<uint32_t>(distance) * 4, sizeof(T)));
              storeAs(to, kept(loadAs<T>(to), datum, datum));
            });
            issue(w, i, 0);
          },
          Floats::Exact};
}

template <class T>
void addAtomics(Table& t) {
  std::string bits = std::to_string(sizeof(T) * 8);
  // The names that group memory has for what buffers call otherwise.
  const struct {
    std::string buffer, ours, type;
  } names[] = {
      {"add", "add", "u"},  {"sub", "sub", "u"},  {"rsub", "rsub", "u"},  {"inc", "inc", "u"},
      {"dec", "dec", "u"},  {"smin", "min", "i"}, {"smax", "max", "i"},   {"umin", "min", "u"},
      {"umax", "max", "u"}, {"and", "and", "b"},  {"or", "or", "b"},      {"xor", "xor", "b"},
      {"fmin", "min", "f"}, {"fmax", "max", "f"}, {"swap", "write", "b"},
  };
  eachAtomic<T>([&](const char* buffer, auto f) {
    for (const auto& name : names) {
      // Functions without an entry get no name here. For 32 bits, smin becomes ds_min_i32,
      // ds_min_rtn_i32 and ds_min_src2_i32.
      if (name.buffer != buffer) continue;
      std::string type = "_" + name.type + bits;
      t["ds_" + name.ours + "_src2" + type] = atomicWithin<T>(f);
      // The plain ds_write names already belong to the stores from addTransfers, and an entry here
      // would replace them.
      if (name.ours == "write") {
        t["ds_wrxchg_rtn" + type] = atomic<T>(f);
      } else {
        // One operation serves both names, as it asks the instruction whether to return the old
        // value.
        t["ds_" + name.ours + type] = t["ds_" + name.ours + "_rtn" + type] = atomic<T>(f);
      }
    }
  });

  using Float = std::conditional_t<sizeof(T) == 4, float, double>;
  // The order of the data is the opposite of what buffers have.
  t["ds_cmpst_b" + bits] = t["ds_cmpst_rtn_b" + bits] =
      atomic<T>([](T old, T expected, T a) { return old == expected ? a : old; });
  // The comparison is one of floats, so -0 equals +0 and a NaN doesn't equal itself. What is
  // stored are the unchanged bits of a.
  t["ds_cmpst_f" + bits] = t["ds_cmpst_rtn_f" + bits] = atomic<T>(
      [](T old, T expected, T a) { return loadAs<Float>(&old) == loadAs<Float>(&expected) ? a : old; });
  // Clears the bits of the mask, then sets those of a, even outside the mask: old 0xFF with mask
  // 0x0F and a = 0x03 gives 0xF3.
  t["ds_mskor_b" + bits] = t["ds_mskor_rtn_b" + bits] =
      atomic<T>([](T old, T mask, T a) { return (old & ~mask) | a; });
}

void addSingleAtomics(Table& t) {
  auto add = [](uint32_t old, uint32_t a, uint32_t) {
    float sum = loadAs<float>(&old) + loadAs<float>(&a);
    return loadAs<uint32_t>(&sum);
  };
  t["ds_add_f32"] = t["ds_add_rtn_f32"] = atomic<uint32_t>(add);
  t["ds_add_src2_f32"] = atomicWithin<uint32_t>(add);
  // With a = 3 and b = 10, 5 becomes 2, and 2 becomes 12.
  t["ds_wrap_rtn_b32"] =
      atomic<uint32_t>([](uint32_t old, uint32_t a, uint32_t b) { return old >= a ? old - a : old + b; });
}

// Counts the active lanes up or down, for all lanes at once.
template <int direction>
void count(Wave& w, const Instruction& i) {
  // There is neither a data register to hold, hence the 0, nor an address: the place is the
  // instruction's offset alone.
  issue(w, i, 1, 0);
  uint8_t* at = Shared(w, i, Shared::Write).at(0, 4);
  auto old = loadAs<uint32_t>(at);
  // Counting down relies on wrapping: five lanes add 2^32 - 5, which subtracts 5. Without active
  // lanes the value stays the same.
  storeAs(at, old + static_cast<uint32_t>(direction * __builtin_popcountll(w.exec())));
  eachActiveLane(w, [&](unsigned l) { w.vector[reg(i, B::VDST)][l] = old; });
}

// ---- Between lanes ----

// An inactive lane gives 0.
template <class F>
void gather(Wave& w, const Instruction& i, B data, F sourceOf) {
  uint32_t values[laneCount];
  // Copied because lanes read each other's values while the result may go to the same register.
  std::copy_n(w.readVector(reg(i, data), 1), laneCount, values);
  uint32_t sources[laneCount];
  // Covers inactive lanes as well. sourceOf must return less than laneCount, since its result is
  // both an index and a shift count.
  for (unsigned l = 0; l < laneCount; ++l) sources[l] = sourceOf(l);
  issue(w, i, 1);
  eachActiveLane(w, [&](unsigned l) {
    w.vector[reg(i, B::VDST)][l] = w.exec() >> sources[l] & 1 ? values[sources[l]] : 0;
  });
}

void swizzle(Wave& w, const Instruction& i) {
  uint32_t pattern = i.get(B::OFFSET);
  gather(w, i, B::VADDR, [&](unsigned l) {
    // Each group of four lanes is rearranged alike, with two bits for each lane. If the low byte
    // is 0xB1, lane 6 takes the bits at 4, which are 3, and so reads lane 7.
    if (pattern >> 15) return (l & ~3u) | (pattern >> 2 * (l & 3) & 3);
    // Five bits each to and, to or and to xor with the lane's number, within its half of 32. The
    // final & 31 removes what the shifts bring along. The pattern 0x041F only flips bit 0: lane 6
    // reads lane 7, and lane 38 reads lane 39.
    return (l & 32) | ((((l & pattern) | pattern >> 5) ^ pattern >> 10) & 31);
  });
}

void permuteBackward(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  // Addresses count bytes, so 4 to 7 all mean lane 1. Those past the last lane start over at lane
  // 0.
  gather(w, i, B::VDATA, [&](unsigned l) { return (address[l] + i.get(B::OFFSET)) / 4 % laneCount; });
}

void permuteForward(Wave& w, const Instruction& i) {
  const uint32_t* address = w.readVector(reg(i, B::VADDR), 1);
  const uint32_t* data = w.readVector(reg(i, B::VDATA), 1);
  // Lanes to which nothing is sent get 0.
  uint32_t sent[laneCount] = {};
  // If several lanes send to the same one, the highest sender wins, as it comes last. What goes to
  // an inactive lane is lost below.
  eachActiveLane(w, [&](unsigned l) { sent[(address[l] + i.get(B::OFFSET)) / 4 % laneCount] = data[l]; });
  issue(w, i, 1);
  eachActiveLane(w, [&](unsigned l) { w.vector[reg(i, B::VDST)][l] = sent[l]; });
}

}  // namespace

// addTransfers and addAtomics share the ds_ names, so a new entry in either must not collide with
// the other's: a later assignment replaces an earlier one.
void addSharedMemoryOperations(Table& t) {
  t["ds_read_u8"] = {readSmall<uint8_t>};
  t["ds_read_i8"] = {readSmall<int8_t>};
  t["ds_read_u16"] = {readSmall<uint16_t>};
  t["ds_read_i16"] = {readSmall<int16_t>};
  t["ds_write_b8"] = {writeSmall<uint8_t>};
  t["ds_write_b16"] = {writeSmall<uint16_t>};
  addTransfers<1>(t, "b32");
  addTransfers<2>(t, "b64");
  addTransfers<3>(t, "b96");
  addTransfers<4>(t, "b128");
  addAtomics<uint32_t>(t);
  addAtomics<uint64_t>(t);
  addSingleAtomics(t);
  t["ds_append"] = {count<1>};
  t["ds_consume"] = {count<-1>};
  t["ds_swizzle_b32"] = {swizzle};
  t["ds_permute_b32"] = {permuteForward};
  t["ds_bpermute_b32"] = {permuteBackward};
  // Touches no memory, but is issued like the others.
  t["ds_nop"] = {[](Wave& w, const Instruction& i) { issue(w, i, 0); }};
}

}  // namespace wave
