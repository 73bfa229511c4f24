// A wave's registers and operands, and the memory operations that it has under way.
#include "wave_state.h"

#include <immintrin.h>

#include <algorithm>
#include <cstdio>

namespace wave {

namespace {

constexpr unsigned allCounters = VMCNT | EXPCNT | LGKMCNT;

std::string registerName(unsigned code) {
  if (code >= VECTOR) return "v" + std::to_string(code - VECTOR);
  if (code == VCC || code == VCC + 1) return "vcc";
  if (code == EXEC || code == EXEC + 1) return "exec";
  if (code == M0) return "m0";
  return "s" + std::to_string(code);
}

// Both ranges are half-open, and an empty one overlaps nothing. Codes 4 and 5, {4, 2}, meet a
// first of 5 but not a first of 6.
bool overlap(RegisterRange a, unsigned first, unsigned count) {
  return a.count && count && first < a.first + a.count && a.first < first + count;
}

// A flat operation may go either way, so it queues with the buffers in VMCNT and with group memory
// in the other counter.
Order orderIn(Counter counter, Order order) {
  if (order != Order::Flat) return order;
  return counter == VMCNT ? Order::Vector : Order::Shared;
}

constexpr bool isOrdered(Order order) { return order != Order::Scalar && order != Order::Mixed; }

}  // namespace

std::string hex(uint64_t value) {
  char text[20];
  std::snprintf(text, sizeof text, "0x%llx", static_cast<unsigned long long>(value));
  return text;
}

Wave::Wave(Group& group, unsigned index)
    : hazards(group.kernel.chip),
      group(group),
      index(index),
      vectorLimit_(std::min(group.kernel.vectorRegisters, 256u)),
      scalarLimit_(std::min(group.kernel.scalarRegisters, 128u)) {
  for (auto& lanes : vector) std::fill(std::begin(lanes), std::end(lanes), leftover);
  std::fill(std::begin(scalar), std::end(scalar), leftover);
  scalar[M0] = 0;
  // Has to agree with execOfWords_, which starts with every lane on: execWords() rebuilds the
  // words only when EXEC differs from it.
  std::fill(std::begin(execWords_), std::end(execWords_), ~0u);
}

const uint32_t* Wave::execWords() {
  uint64_t lanes = exec();
  if (lanes != execOfWords_) {
    for (unsigned l = 0; l < laneCount; ++l) execWords_[l] = lanes >> l & 1 ? ~0u : 0;
    execOfWords_ = lanes;
  }
  return execWords_;
}

// ---- Registers ----

void Wave::lacksVector(unsigned number) const {
  throw Trouble("uses v" + std::to_string(number) + ", but the kernel has " + std::to_string(vectorLimit_) +
                " vector registers");
}

void Wave::lacksScalar(unsigned code) const {
  // The code is the last one of the checked range. A pair at 127 ends here with 128; a pair at
  // s101 of 102 registers is reported below as s102.
  if (code >= 128) throw Trouble("names no scalar register by " + std::to_string(code));
  throw Trouble("uses s" + std::to_string(code) + ", but the kernel has " + std::to_string(scalarLimit_) +
                " scalar registers");
}

uint64_t Wave::readScalarPair(unsigned code) {
  checkScalar(code, 2);
  if (!pending_.empty()) checkRead(code, 2);
  return pair(code);
}

void Wave::writeScalarPair(unsigned code, uint64_t value) {
  checkScalar(code, 2);
  if (!pending_.empty()) checkWrite(code, 2);
  setPair(code, value);
}

// ---- Operands ----

uint64_t Wave::constant(const Instruction& i, unsigned code, unsigned bits, Type type) const {
  // The shift binds tighter than the mask, which keeps the low bits. Code 193 stands for -1 and
  // gives 0xFFFF in 16 bits.
  auto sized = [&](int64_t value) { return static_cast<uint64_t>(value) & ~uint64_t{0} >> (64 - bits); };
  if (code >= 128 && code <= 192) return code - 128;
  if (code >= 193 && code <= 208) return sized(192 - static_cast<int64_t>(code));

  // Each row is one number in three widths, found by code - 240: code 242 with 32 bits gives
  // 0x3F800000.
  static constexpr struct {
    uint16_t half;
    uint32_t single;
    uint64_t full;
  } floats[] = {
      {0x3800, 0x3F000000, 0x3FE0000000000000}, {0xB800, 0xBF000000, 0xBFE0000000000000},
      {0x3C00, 0x3F800000, 0x3FF0000000000000}, {0xBC00, 0xBF800000, 0xBFF0000000000000},
      {0x4000, 0x40000000, 0x4000000000000000}, {0xC000, 0xC0000000, 0xC000000000000000},
      {0x4400, 0x40800000, 0x4010000000000000}, {0xC400, 0xC0800000, 0xC010000000000000},
      {0x3118, 0x3E22F983, 0x3FC45F306DC9C882},
  };
  // The last row exists on Brimmel alone; elsewhere code 248 passes the switch and ends in the
  // Trouble below.
  unsigned last = group.kernel.chip == Chip::Brimmel ? 248 : 247;
  if (code >= 240 && code <= last) {
    const auto& value = floats[code - 240];
    return bits == 16 ? value.half : bits == 32 ? value.single : value.full;
  }
  switch (code) {
    case 251:
      return pair(VCC) == 0;
    case 252:
      return exec() == 0;
    case 253:
      return scc;
    case LITERAL: {
      if (!i.literal) break;
      uint32_t literal = i.raw.second();
      if (bits < 64) return sized(literal);
      // A literal has 32 bits, so a 64-bit float takes it as its upper half: 0x3FF00000 becomes
      // 0x3FF0000000000000. As a signed integer it is sign-extended, as an unsigned one
      // zero-extended.
      if (type == Type::Float) return uint64_t{literal} << 32;
      return type == Type::Signed ? static_cast<uint64_t>(static_cast<int32_t>(literal)) : literal;
    }
  }
  throw Trouble("has no source by " + std::to_string(code));
}

uint64_t Wave::source64(const Instruction& i, unsigned index, Type type) {
  unsigned code = i.source[index];
  return code < 128 ? readScalarPair(code) : constant(i, code, 64, type);
}

// ---- Pending operations ----

void Wave::conflict(unsigned code, const char* how, const Pending& pending) const {
  // The search has no end of its own, so callers must have found an overlap before they come here.
  unsigned at = code;
  while (!pending.written.has(at) && !pending.read.has(at)) ++at;
  throw Trouble(std::string(how) + " " + registerName(at) + " without waiting for " +
                pending.by->raw.opcode->name + " at " + hex(pending.by->at * 4));
}

// Registers that a pending operation merely reads are no obstacle here, as two readers don't
// disturb each other.
void Wave::checkRead(unsigned code, unsigned count) const {
  for (const Pending& pending : pending_)
    if (overlap(pending.written, code, count)) conflict(code, "reads", pending);
}

// Registers that a pending operation still reads count as well, since a new value could reach it
// in place of the old one.
void Wave::checkWrite(unsigned code, unsigned count) const {
  for (const Pending& pending : pending_)
    if (overlap(pending.written, code, count) || overlap(pending.read, code, count))
      conflict(code, "overwrites", pending);
}

void Wave::issue(const Instruction& i, uint8_t counters, Order order, RegisterRange written,
                 RegisterRange read) {
  // Loads of one order may follow each other into the same register.
  auto arrivesBefore = [&](const Pending& earlier) {
    // An earlier flat load qualifies once LGKMCNT has been waited for and VMCNT is the one counter
    // left. Until then it may come from group memory, out of turn.
    if (order == Order::Vector || order == Order::Flat) return earlier.counters == VMCNT;
    return order == Order::Shared && earlier.order == order;
  };
  for (const Pending& earlier : pending_)
    if (overlap(earlier.read, written.first, written.count) ||
        (overlap(earlier.written, written.first, written.count) && !arrivesBefore(earlier)))
      conflict(written.first, "overwrites", earlier);

  // The instruction is kept by address for later messages, so it must outlive the operation.
  pending_.push_back({counters, order, steps, written, read, &i});
  // A full counter holds the next operation back.
  settle(VMCNT, 15);
  settle(EXPCNT, 7);
}

const Pending* Wave::pendingSince(uint64_t step, uint8_t counters) const {
  auto at = std::find_if(pending_.begin(), pending_.end(),
                         [&](const Pending& p) { return p.step == step && (p.counters & counters); });
  // The pointer goes into pending_, so the next issue or wait may invalidate it. A wave that has
  // ended owes nothing any more.
  return at == pending_.end() || state == Ended ? nullptr : &*at;
}

void Wave::noteStore(const LaneBytes& bytes) {
  // A lone wave has nobody who could read its stores too early. Otherwise arrived stores are
  // dropped from the front up to the first pending one; arrived ones behind it stay, which is why
  // reachBarrier() asks again.
  if (group.waves.size() == 1) return;
  while (!stores_.empty() && !pendingSince(stores_.front().first)) stores_.pop_front();
  stores_.emplace_back(steps, bytes);
}

void Wave::reachBarrier() {
  state = AtBarrier;
  for (const auto& store : stores_) {
    if (!pendingSince(store.first)) continue;
    // This records who wrote the byte and when, and is no fault yet: checkWriter() looks up the
    // step at the time of the read, so a wait in between settles it.
    const Writer self = {index, static_cast<uint32_t>(store.first)};
    store.second.each([&](unsigned, const uint8_t* at) {
      for (unsigned n = 0; n < store.second.size; ++n) group.lateWriters[at + n] = self;
    });
  }
  stores_.clear();
}

// Both counters count a flat store, but only one tells of the memory that it went to.
void Group::checkWriter(const uint8_t* byte, const Writer& writer) const {
  // The subtraction is unsigned: an address below the start wraps to a huge number, so one
  // comparison covers both ends.
  bool isShared =
      reinterpret_cast<uintptr_t>(byte) - reinterpret_cast<uintptr_t>(shared.data()) < shared.size();
  if (const Pending* store = waves[writer.wave]->pendingSince(writer.step, isShared ? LGKMCNT : VMCNT))
    throw Trouble("reads what another wave stored, but wave " + std::to_string(writer.wave) +
                  " hasn't waited for " + store->by->raw.opcode->name + " at " + hex(store->by->at * 4));
}

// Each bound is how many operations may remain under way; 0 waits for all that the counter counts.
void Wave::wait(unsigned vmcnt, unsigned expcnt, unsigned lgkmcnt) {
  settle(VMCNT, vmcnt);
  settle(EXPCNT, expcnt);
  settle(LGKMCNT, lgkmcnt);
}

// Only what must have arrived in whatever order counts as arrived.
void Wave::settle(Counter counter, unsigned bound) {
  auto counts = [&](const Pending& p) { return (p.counters & counter) != 0; };
  size_t total = std::count_if(pending_.begin(), pending_.end(), counts);
  if (total <= bound) return;
  size_t arrived = total - bound;

  size_t ofOrder[static_cast<size_t>(Order::Mixed) + 1] = {};
  auto slot = [&](const Pending& p) -> size_t& {
    return ofOrder[static_cast<size_t>(orderIn(counter, p.order))];
  };
  for (const Pending& p : pending_)
    if (counts(p)) ++slot(p);
  for (size_t& count : ofOrder) {
    // Assumes the worst, that operations of the other orders arrived first. With three Shared, one
    // Scalar and a bound of 2, two have arrived; one may be the Scalar, so one Shared is certain
    // and no Scalar is.
    size_t others = total - count;
    count = arrived > others ? arrived - others : 0;
  }
  for (Pending& p : pending_) {
    // Operations without an order can't tell which of them arrived, so they clear only at bound 0,
    // where each order's count comes out in full. As pending_ runs from the oldest, the oldest get
    // the credit.
    if (!counts(p) || (bound != 0 && !isOrdered(p.order)) || slot(p) == 0) continue;
    --slot(p);
    p.counters &= allCounters & ~counter;
  }
  // An operation that two counters count stays until both have let go of it.
  pending_.erase(
      std::remove_if(pending_.begin(), pending_.end(), [](const Pending& p) { return !p.counters; }),
      pending_.end());
}

// ---- Floating point ----

void Wave::use(Floats floats) {
  // Skips the costly switch if the host is set up already. The host's register is shared by the
  // waves, so forgetFloats() must follow another wave's calculation, and setMode() resets floats_
  // too.
  if (floats == Floats::Any || floats == floats_) return;
  floats_ = floats;

  constexpr unsigned masked = 0x1F80, flushSources = 0x40, flushResults = 0x8000;
  // Indexed by the mode's rounding field. The host numbers upward and downward the other way
  // round, so a plain shift wouldn't do.
  constexpr unsigned hostRounding[] = {0x0000, 0x4000, 0x2000, 0x6000};
  unsigned control = masked;
  bool isDouble = floats == Floats::Double || floats == Floats::NearestDouble;
  // The other kinds leave the rounding bits 0, which is to nearest.
  if (floats == Floats::Single || floats == Floats::Double || floats == Floats::Flushed)
    control |= hostRounding[rounding(isDouble)];
  if (floats == Floats::Flushed || floats == Floats::Nearest) {
    control |= flushSources | flushResults;
  } else if (floats != Floats::Exact) {
    // Here the mode decides, for NearestDouble too; Exact flushes nothing. A mode of 0xC0 gives
    // 0x9FC0 for Single, which flushes both ways, and 0x1F80 for Double, which keeps denormals.
    control |= (keepsSources(isDouble) ? 0 : flushSources) | (keepsResults(isDouble) ? 0 : flushResults);
  }
  _mm_setcsr(control);
}

}  // namespace wave
