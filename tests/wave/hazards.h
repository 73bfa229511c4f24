#pragma once
#include <cstdint>

#include "wave.h"

namespace wave {

// Some registers mustn't be used right after they were written, and the hardware doesn't look after it: other
// instructions or s_nop have to stand between.
enum class Hazard : uint8_t {
  VectorToOtherLanes,    // a vector register written by arithmetic, then read from other lanes by DPP
  ExecToOtherLanes,      // EXEC written by a vector compare, then DPP
  ScalarToVectorMemory,  // a scalar register written by a vector instruction, then part of a buffer's address
  M0ToDataShare,         // M0, then the device's data share or a message
  ModeToMode,            // a hardware register written twice
  StoreToVector,         // data of a store of three or four words, then written by arithmetic
};

class Hazards {
 public:
  explicit Hazards(Chip chip) : chip_(static_cast<unsigned>(chip)) {}

  // Instructions that passed, s_nop counting as many as it says.
  void pass(unsigned states) { now_ += states; }

  void note(Hazard hazard, unsigned number = 0, unsigned count = 1) {
    if (!depth(hazard)) return;
    for (unsigned n = number; n < number + count; ++n) slot(hazard, n) = now_;
  }
  // Throws when too little has passed since a note.
  void check(Hazard hazard, unsigned number = 0, unsigned count = 1) {
    if (!depth(hazard)) return;
    for (unsigned n = number; n < number + count; ++n)
      if (now_ <= slot(hazard, n) + depth(hazard)) fail(hazard, n);
  }

 private:
  unsigned depth(Hazard hazard) const {
    constexpr uint8_t depths[][3] = {{0, 0, 2}, {0, 0, 5}, {0, 0, 5}, {0, 0, 1}, {0, 1, 2}, {0, 1, 1}};
    return depths[static_cast<size_t>(hazard)][chip_];
  }
  uint64_t& slot(Hazard hazard, unsigned number) {
    switch (hazard) {
      case Hazard::VectorToOtherLanes:
        return vector_[number];
      case Hazard::StoreToVector:
        return stored_[number];
      case Hazard::ScalarToVectorMemory:
        return scalar_[number];
      default:
        return single_[static_cast<size_t>(hazard)];
    }
  }
  [[noreturn]] void fail(Hazard, unsigned number);

  unsigned chip_;
  uint64_t now_ = 100;  // so that nothing seems to have been written lately
  uint64_t vector_[256] = {}, stored_[256] = {}, scalar_[128] = {}, single_[6] = {};
};

}  // namespace wave
