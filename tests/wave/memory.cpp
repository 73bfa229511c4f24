// Buffers of the host at addresses of the device.
#include "memory.h"

#include <algorithm>
#include <utility>

#include "wave_state.h"

namespace wave {

// Each new region lies above the ones before it, which keeps regions_ sorted for search.
uint64_t Memory::add(void* bytes, uint64_t size, std::string name, bool writable) {
  constexpr uint64_t gap = 0x10000, alignment = 256;
  uint64_t address = next_;
  if (model == Model::Small && !kcl::fits(address, size, uint64_t{1} << 32))
    throw Fault("The buffer " + name + " doesn't fit into the memory of the small model.");
  // From 0x10000000, a buffer of 100 bytes makes the next one start at 0x10010100: past the gap,
  // rounded up to 256.
  next_ = (address + size + gap + alignment - 1) / alignment * alignment;
  regions_.push_back({address, size, static_cast<uint8_t*>(bytes), std::move(name), writable});
  return address;
}

// The addresses are given out again. last_ may be left beyond the end, which `at` checks.
void Memory::shrink(size_t count) {
  if (count >= regions_.size()) return;
  next_ = regions_[count].address;
  regions_.resize(count);
}

uint8_t* Memory::search(uint64_t address, uint64_t size, bool write) {
  // Finds the first region above the address, so the one before it is the only candidate.
  auto next = std::upper_bound(regions_.begin(), regions_.end(), address,
                               [](uint64_t a, const Region& region) { return a < region.address; });
  std::string access =
      std::string(write ? "writes " : "reads ") + std::to_string(size) + " bytes at " + hex(address);
  if (next == regions_.begin()) throw Trouble(access + ", outside every buffer");
  const Region& region = *std::prev(next);
  uint64_t offset = address - region.address;
  // Compared by subtraction, since address + size could wrap.
  if (offset >= region.size || size > region.size - offset)
    throw Trouble(access + ", " + std::to_string(offset) + " bytes from the start of the buffer " +
                  region.name + ", which has " + std::to_string(region.size));
  if (write && !region.writable) throw Trouble(access + ", in " + region.name + ", which is read-only");
  // Lets the next `at` in the same region do without this search.
  last_ = static_cast<size_t>(std::prev(next) - regions_.begin());
  return region.bytes + offset;
}

}  // namespace wave
