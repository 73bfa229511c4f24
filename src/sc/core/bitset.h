#pragma once
#include "sc/core/arena.h"

namespace sc {

// A set of small numbers as bits in an arena, all absent at first. Its size is fixed.
class BitSet {
 public:
  BitSet(Arena* arena, uint32_t bits)
      : words_(arena->NewArray<uint32_t>((uint64_t{bits} + 31) / 32)), bits_(bits) {}

  uint32_t size() const { return bits_; }
  uint32_t wordCount() const { return (bits_ >> 5) + ((bits_ & 31) != 0); }
  uint32_t* words() { return words_; }
  const uint32_t* words() const { return words_; }

  // Numbers outside the set's size are never in it, and adding them does nothing.
  bool Has(uint32_t i) const { return i < bits_ && (words_[i >> 5] >> (i & 31) & 1); }
  void Add(uint32_t i) {
    if (i < bits_) words_[i >> 5] |= 1u << (i & 31);
  }
  void AddRun(uint32_t first, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) Add(first + i);
  }
  // Tells whether it was there.
  bool Remove(uint32_t i) {
    const bool had = Has(i);
    if (had) words_[i >> 5] &= ~(1u << (i & 31));
    return had;
  }
  void Clear() {
    for (uint32_t i = 0; i < wordCount(); ++i) words_[i] = 0;
  }
  // Adds what another set of the same size has.
  void AddAll(const BitSet& other) {
    for (uint32_t i = 0; i < wordCount() && i < other.wordCount(); ++i) words_[i] |= other.words_[i];
  }
  uint32_t Count() const {
    uint32_t count = 0;
    for (uint32_t i = 0; i < wordCount(); ++i) count += static_cast<uint32_t>(__builtin_popcount(words_[i]));
    return count;
  }

 private:
  uint32_t* words_;
  uint32_t bits_;
};

// Where the first `count` bits in a row are clear, from `from` on and at a multiple of `alignment` (0 counts
// as 1); -1 when there is no such place.
int32_t FirstClearRunAfter(const BitSet& set, uint32_t from, uint32_t count, uint32_t alignment);
inline int32_t FirstClearRun(const BitSet& set, uint32_t count, uint32_t alignment) {
  return FirstClearRunAfter(set, 0, count, alignment);
}

}  // namespace sc
