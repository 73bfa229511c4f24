// Finds room in a set, for values of several registers.
#include "sc/core/bitset.h"

#include <algorithm>

namespace sc {

int32_t FirstClearRunAfter(const BitSet& set, uint32_t from, uint32_t count, uint32_t alignment) {
  const uint64_t step = std::max(alignment, 1u);
  const auto align = [&](uint64_t bit) { return (bit + step - 1) / step * step; };
  // The sum is 64 bits wide, so first + count can't wrap.
  for (uint64_t first = align(from); first + count <= set.size();) {
    const auto word = static_cast<uint32_t>(first / 32);
    if (set.words()[word] == ~0u) {
      first = align(32 * (uint64_t{word} + 1));
      continue;
    }
    uint32_t clear = 0;
    while (clear < count && !set.Has(static_cast<uint32_t>(first) + clear)) ++clear;
    if (clear == count) return static_cast<int32_t>(first);
    // No run can include the taken bit at first + clear. With alignment 4, first 8 and clear 2,
    // bit 10 is taken and the next try is align(11) = 12.
    first = align(first + clear + 1);
  }
  return -1;
}

}  // namespace sc
