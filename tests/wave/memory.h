#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

#include "wave.h"

namespace wave {

// Where group and private memory appear among the flat addresses: the upper half of an address of the large
// model, and the first address in the small one.
constexpr uint32_t groupAperture = 0x10000, privateAperture = 0x200000;

// A buffer's records are its elements if it has a stride, and its bytes if not. On Brimmel they are always
// bytes.
inline uint64_t sizeOfBuffer(Chip chip, uint64_t stride, uint64_t records) {
  return stride && chip != Chip::Brimmel ? stride * records : records;
}

// The device's global memory: the host's buffers at addresses of its own, far from each other, so that an
// access beside a buffer finds none.
class Memory {
 public:
  // `first` is the first buffer's address; 0: the model's usual one.
  Memory(Model model, uint64_t first) : model(model), next_(first ? first : usualFirst(model)) {}
  const Model model;

  uint64_t add(void* bytes, uint64_t size, std::string name, bool writable);
  // Takes away the buffers that were added last, so that `count` stay.
  void shrink(size_t count);
  size_t count() const { return regions_.size(); }

  // The host's bytes; throws when not all of them lie in one buffer.
  uint8_t* at(uint64_t address, uint64_t size, bool write) {
    if (last_ < regions_.size()) {
      const Region& region = regions_[last_];
      uint64_t offset = address - region.address;
      if (offset < region.size && size <= region.size - offset && (region.writable || !write))
        return region.bytes + offset;
    }
    return search(address, size, write);
  }

  // What a load finds that goes beyond the end of its buffer, which comes after `left` bytes: 0 from there
  // on.
  void copyUntilEnd(uint64_t address, uint64_t left, uint8_t* to, size_t size) {
    const uint64_t bytes = left / 4 * 4;  // words come whole, or not at all
    if (bytes > 0) std::copy_n(at(address, bytes, false), bytes, to);
    std::fill_n(to + bytes, size - bytes, uint8_t{0});
  }

 private:
  struct Region {
    uint64_t address, size;
    uint8_t* bytes;
    std::string name;
    bool writable;
  };
  uint8_t* search(uint64_t address, uint64_t size, bool write);

  static uint64_t usualFirst(Model model) { return model == Model::Large ? firstLarge : firstSmall; }

  std::vector<Region> regions_;  // by address
  uint64_t next_;
  size_t last_ = 0;

  // Above four gigabytes, so that an address that lost its upper half is found out.
  static constexpr uint64_t firstLarge = 0x500'0000'0000;
  static constexpr uint64_t firstSmall = 0x1000'0000;  // behind the apertures
};

}  // namespace wave
