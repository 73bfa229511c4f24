#pragma once
#include <cstdint>
#include <deque>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <vector>

#include "half.h"
#include "hazards.h"
#include "instruction.h"
#include "memory.h"
#include "support/bytes.h"

namespace wave {

using kcl::loadAs;
using kcl::storeAs;

constexpr unsigned laneCount = 64;

// Registers start with this, so that a program that relies on their content goes wrong each time.
constexpr uint32_t leftover = 0xDEADBEEF;

std::string hex(uint64_t value);

// What is wrong with the instruction at hand; the machine adds which that is.
struct Trouble : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Who wrote a byte last, and in which step.
struct Writer {
  uint32_t wave;
  uint32_t step = 0;  // 0: nobody
};

// What the waves of a work-group share.
struct Group {
  Memory& memory;
  const Kernel& kernel;
  std::vector<uint8_t> shared;    // group memory
  std::vector<uint8_t>& global;   // the device's data share
  uint64_t privateAddress = 0;    // of the private memory of all waves
  uint32_t privateWaveBytes = 0;  // of one wave's
  uint64_t codeAddress = 0;
  uint64_t time = 0;
  std::vector<std::unique_ptr<Wave>> waves;
  std::vector<Writer> writers;  // of each byte of group memory
  // Bytes whose store by a buffer or flat address was still on its way when its wave came to a barrier.
  std::unordered_map<const uint8_t*, Writer> lateWriters;
  std::function<void(const Syscall&)> onSyscall;

  // Throws when the byte is another wave's, which hasn't waited for its store before it let others know.
  void checkArrival(const uint8_t* byte, const Writer& writer, unsigned reader) const {
    if (writer.step && writer.wave != reader) checkWriter(byte, writer);
  }
  void checkWriter(const uint8_t* byte, const Writer&) const;
};

enum Counter : uint8_t { VMCNT = 1, EXPCNT = 2, LGKMCNT = 4 };

// Operations of one order arrive one after the other; those of different orders overtake each other, and
// those of the last two even their like.
enum class Order : uint8_t {
  Vector,  // buffers
  Shared,  // group memory
  Flat,    // as Vector in VMCNT and as Shared in LGKMCNT
  Global,  // the device's data share
  Scalar,  // scalar memory
  Mixed,   // flat accesses that went to group or private memory
};

struct RegisterRange {
  uint16_t first = 0;  // an operand's code
  uint16_t count = 0;
  constexpr bool has(unsigned code) const { return code >= first && code < first + count; }
};

// A memory operation on its way.
struct Pending {
  uint8_t counters;  // that still count it
  Order order;
  uint64_t step;
  RegisterRange written, read;
  const Instruction* by;
};

// The host's bytes that the active lanes access; finding them checks every address before any is written.
struct LaneBytes {
  uint64_t lanes;
  unsigned size;  // of a lane's
  Order order = Order::Vector;
  uint8_t* at[laneCount];

  template <class F>
  void each(F f) const {
    for (uint64_t left = lanes; left; left &= left - 1) {
      auto lane = static_cast<unsigned>(__builtin_ctzll(left));
      f(lane, at[lane]);
    }
  }
};

// What a vertex or pixel program hands on.
struct Export {
  unsigned target;    // as the instruction has it
  unsigned channels;  // a bit for each that was written
  bool packed;        // two of 16 bits in each value
  bool isLast;
  uint64_t lanes;
  std::array<std::array<uint32_t, laneCount>, 4> values;
};

// What a geometry program tells of its vertices.
struct VertexMessage {
  bool emits, cuts;
  bool isLast;  // the wave makes no more
  uint32_t stream;
  uint64_t lanes;
};

// The parameters of a triangle: for each channel of each input that of the first corner, and by how much
// those of the others are larger.
struct Triangle {
  uint32_t id;  // in M0, when parameters are read
  std::vector<std::array<float, 3>> parameters;
};

struct Wave {
  explicit Wave(Group&, unsigned index);

  // ---- Registers ----

  alignas(64) uint32_t vector[256][laneCount];
  uint32_t scalar[128];  // by code: VCC, M0 and EXEC among them
  bool scc = false;
  uint32_t pc = 0;      // in words; of the next instruction, as soon as one runs
  uint32_t lastPc = 0;  // of the one that runs
  uint32_t mode = 0;
  uint32_t trapStatus = 0;
  Hazards hazards;

  Group& group;
  unsigned index;  // in the work-group
  uint64_t steps = 0;
  enum { Running, AtBarrier, Ended } state = Running;

  // Of graphics programs.
  const Triangle* triangle = nullptr;
  std::vector<Export> exports;
  std::vector<VertexMessage> messages;
  uint32_t geometryWave = 0;  // by which messages name it
  uint64_t validLanes = 0;    // those that have pixels, as an export told last

  uint64_t pair(unsigned code) const { return loadAs<uint64_t>(&scalar[code]); }
  uint64_t exec() const { return pair(EXEC); }
  void setPair(unsigned code, uint64_t value) { storeAs(&scalar[code], value); }
  // A word for each lane, all ones where EXEC has it.
  const uint32_t* execWords();

  // Registers as instructions use them: within the kernel's allocation and without pending operations.
  const uint32_t* readVector(unsigned number, unsigned count) {
    checkVector(number, count);
    if (!pending_.empty()) checkRead(VECTOR + number, count);
    return vector[number];
  }
  uint32_t* writeVector(unsigned number, unsigned count) {
    checkVector(number, count);
    if (!pending_.empty()) checkWrite(VECTOR + number, count);
    hazards.check(Hazard::StoreToVector, number, count);
    hazards.note(Hazard::VectorToOtherLanes, number, count);
    return vector[number];
  }
  uint32_t readScalar(unsigned code) {
    checkScalar(code, 1);
    if (!pending_.empty()) checkRead(code, 1);
    return scalar[code];
  }
  uint64_t readScalarPair(unsigned code);
  void writeScalar(unsigned code, uint32_t value) {
    checkScalar(code, 1);
    if (!pending_.empty()) checkWrite(code, 1);
    scalar[code] = value;
    if (code == M0) hazards.note(Hazard::M0ToDataShare);
  }
  void writeScalarPair(unsigned code, uint64_t value);
  // A vector instruction's scalar result.
  void writeFromLanes(unsigned code, uint32_t value) {
    writeScalar(code, value);
    hazards.note(Hazard::ScalarToVectorMemory, code);
  }
  void writeMask(unsigned code, uint64_t value) {
    writeScalarPair(code, value);
    hazards.note(Hazard::ScalarToVectorMemory, code, 2);
  }

  // ---- Operands ----

  enum class Type { Unsigned, Signed, Float };
  // A scalar instruction's source of 32 or 64 bits.
  uint32_t source32(const Instruction& i, unsigned index) { return value32(i, i.source[index]); }
  uint32_t value32(const Instruction& i, unsigned code) {
    return code < 128 ? readScalar(code) : static_cast<uint32_t>(constant(i, code, 32, Type::Unsigned));
  }
  uint64_t source64(const Instruction&, unsigned index, Type = Type::Unsigned);
  // A constant as an operand of that type and of 16, 32 or 64 bits sees it.
  uint64_t constant(const Instruction&, unsigned code, unsigned bits, Type) const;

  // ---- Pending operations ----

  void issue(const Instruction&, uint8_t counters, Order, RegisterRange written, RegisterRange read = {});
  // The operation of that step; null when these counters say that it has arrived.
  const Pending* pendingSince(uint64_t step, uint8_t counters = VMCNT | LGKMCNT) const;
  // What the store at hand writes by buffers or flat addresses.
  void noteStore(const LaneBytes&);
  void reachBarrier();
  void wait(unsigned vmcnt, unsigned expcnt, unsigned lgkmcnt);
  void checkRead(unsigned code, unsigned count) const;
  void checkWrite(unsigned code, unsigned count) const;
  void checkVector(unsigned number, unsigned count) const {
    if (number >= 256 || number + count > vectorLimit_) lacksVector(number + count - 1);
  }
  void checkScalar(unsigned code, unsigned count) const {
    constexpr unsigned firstSpecial = 102;
    bool isSpecial = code >= firstSpecial;
    if (code >= 128 || code + count > (isSpecial ? 128 : scalarLimit_)) lacksScalar(code + count - 1);
  }

  // ---- Floating point ----

  unsigned rounding(bool isDouble) const { return mode >> (isDouble ? 2 : 0) & 3; }
  bool keepsSources(bool isDouble) const { return mode >> (isDouble ? 6 : 4) & 1; }
  bool keepsResults(bool isDouble) const { return mode >> (isDouble ? 7 : 5) & 1; }
  // Half precision goes with double precision on Brimmel. The older chips only convert it: they round as for
  // single precision and always keep its denormals.
  bool hasHalfModes() const { return group.kernel.chip == Chip::Brimmel; }
  Rounding halfRounding() const { return static_cast<Rounding>(rounding(hasHalfModes())); }
  bool keepsHalfSources() const { return !hasHalfModes() || keepsSources(true); }
  bool keepsHalfResults() const { return !hasHalfModes() || keepsResults(true); }
  bool dx10Clamp() const { return mode >> 8 & 1; }
  bool ieee() const { return mode >> 9 & 1; }

  // Sets up the host's arithmetic.
  void use(Floats);
  void setMode(uint32_t value) {
    mode = value;
    floats_ = Floats::Any;
  }
  // After another wave has calculated.
  void forgetFloats() { floats_ = Floats::Any; }

 private:
  void settle(Counter, unsigned bound);
  [[noreturn]] void lacksVector(unsigned number) const;
  [[noreturn]] void lacksScalar(unsigned code) const;
  [[noreturn]] void conflict(unsigned code, const char* how, const Pending&) const;

  const unsigned vectorLimit_, scalarLimit_;
  std::vector<Pending> pending_;                       // oldest first
  std::deque<std::pair<uint64_t, LaneBytes>> stores_;  // with their steps; those that may be pending
  Floats floats_ = Floats::Any;
  uint64_t execOfWords_ = ~uint64_t{0};
  alignas(64) uint32_t execWords_[laneCount];
};

}  // namespace wave
