#pragma once
#include <array>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "ilc/ir/cfg.h"

namespace ilc {

// Runs the IL compiler's IR on the host, on registers or in SSA form, so that a program can be asked for its
// numbers between any two steps. It follows what the operations mean, and shares no code with the compiler's
// own evaluation.
//
//   Interp interp(graph.get());
//   interp.uavs[0] = Bytes(numbers);
//   interp.Run({2, 1, 1});     // groups; their size is the program's
//
// What a program must not do ends the run with a std::runtime_error that names the instruction: reading
// outside a memory, an operation without a meaning here, a barrier that only some work-items reach, a run
// without an end. Values that nobody wrote are garbage, a different one for each `garbage`.
class Interp {
 public:
  using Value = std::array<uint32_t, 4>;
  struct Dim {
    int x = 1, y = 1, z = 1;
  };

  explicit Interp(CFG* cfg) : cfg_(cfg) {}

  std::map<int, std::vector<uint8_t>> uavs;
  std::map<int, std::vector<uint8_t>> constants;  // by buffer, 16 bytes for each element
  std::map<int, std::vector<uint8_t>> buffers;    // that are only read
  std::vector<uint8_t> gds;
  // Of graphics: what comes from the stage before, the same for all work-items, and what goes to the next
  // one. The last work-item's exports stay.
  std::map<std::pair<RegType, int>, Value> inputs, exports;
  bool isKilled = false;
  uint32_t garbage = 0xDEADBEEF;
  // The graph has left SSA form: results lie in the registers that they name, and groups read before they
  // write.
  bool isScheduled = false;
  int64_t maxSteps = 20'000'000;

  void Run(Dim groups);

  struct Item;
  struct Group;

 private:
  friend struct Item;
  CFG* cfg_;
  int64_t steps_ = 0;
};

template <class T>
std::vector<uint8_t> Bytes(const std::vector<T>& values) {
  std::vector<uint8_t> bytes(values.size() * sizeof(T));
  std::memcpy(bytes.data(), values.data(), bytes.size());
  return bytes;
}
template <class T>
std::vector<T> Numbers(const std::vector<uint8_t>& bytes) {
  std::vector<T> values(bytes.size() / sizeof(T));
  std::memcpy(values.data(), bytes.data(), values.size() * sizeof(T));
  return values;
}

// Operations that compute each channel from the same channel of their inputs: null for all others.
using ChannelOp = uint32_t (*)(uint32_t a, uint32_t b, uint32_t c);
ChannelOp FindChannelOp(Op op);
// Operations on 64-bit values, which lie in pairs of channels, x with the low half.
using WideOp = uint64_t (*)(uint64_t a, uint64_t b, uint64_t c);
WideOp FindWideOp(Op op);
// An access to group memory, the global data share or, for atomics, a UAV.
struct SharedAccess {
  Op op;
  int bytes;
  bool isSigned;
  // What is there behind it; null: nothing changes.
  uint64_t (*compute)(uint64_t old, uint64_t a, uint64_t b);
};
const SharedAccess* FindSharedAccess(Op op);
// The access to group memory that does what this one to a UAV does.
Op SharedAccessOf(Op uavOp, bool wide);

}  // namespace ilc
