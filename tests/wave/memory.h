#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace wave {

// The device's global memory: the host's buffers at addresses of its own, far from each other, so that an
// access beside a buffer finds none.
class Memory {
 public:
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

 private:
  struct Region {
    uint64_t address, size;
    uint8_t* bytes;
    std::string name;
    bool writable;
  };
  uint8_t* search(uint64_t address, uint64_t size, bool write);

  std::vector<Region> regions_;  // by address
  uint64_t next_ = firstAddress;
  size_t last_ = 0;

  // Above four gigabytes, so that an address that lost its upper half is found out.
  static constexpr uint64_t firstAddress = 0x500'0000'0000;
};

}  // namespace wave
