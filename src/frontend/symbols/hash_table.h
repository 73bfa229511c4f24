// A growing table of records, found by a hash and a test that the caller supplies.
#pragma once

#include <cstdint>
#include <string_view>

#include "frontend/host/memory.h"

namespace fe {

// The hash of a text that is one character longer. The empty text's is 0.
constexpr uint32_t extend_hash(uint32_t hash, char c) { return hash * 73 + static_cast<unsigned char>(c); }

constexpr uint32_t hash_source_string(std::string_view text) {
  uint32_t hash = 0;
  for (const char c : text) hash = extend_hash(hash, c);
  return hash;
}

// The slot for a hash among 2 to the power of `bits`. Like names have neighbouring hashes; the golden ratio
// scatters them.
constexpr size_t scatter_hash(uint32_t hash, int bits) { return (hash * 0x9e3779b97f4a7c15) >> (64 - bits); }

// An empty table is a constant, and its memory is the run's. It is at most half full, and nothing is ever
// removed from it.
template <class Record>
class a_hash_table {
 public:
  // The record with this hash for which `matches(const Record&)` holds, or null.
  template <class Matches>
  Record* find(uint32_t hash, Matches matches) const {
    if (count_ == 0) return nullptr;
    for (size_t i = home(hash); slots_[i].record; i = following(i))
      if (slots_[i].hash == hash && matches(*slots_[i].record)) return slots_[i].record;
    return nullptr;
  }

  void insert(uint32_t hash, Record* record) {
    reserve(++count_);
    place({record, hash});
  }

  // The new record has the key of the old one, which is in the table.
  void replace(uint32_t hash, const Record* old_record, Record* record) {
    size_t i = home(hash);
    while (slots_[i].record != old_record) i = following(i);
    slots_[i].record = record;
  }

  // For when the records' hashes have changed.
  template <class Hash>
  void hash_again(Hash hash) {
    const Slot* const old_slots = slots_;
    slots_ = alloc_array<Slot>(capacity());
    for (size_t i = 0; i < capacity(); ++i)
      if (old_slots[i].record) place({old_slots[i].record, hash(*old_slots[i].record)});
  }

  // Makes room for this many records.
  void reserve(size_t count) {
    if (2 * count <= capacity()) return;
    const Slot* const old_slots = slots_;
    const size_t old_capacity = capacity();
    while (capacity() < 2 * count || bits_ < fewest_bits) ++bits_;
    slots_ = alloc_array<Slot>(capacity());
    for (size_t i = 0; i < old_capacity; ++i)
      if (old_slots[i].record) place(old_slots[i]);
  }

 private:
  struct Slot {
    Record* record;
    uint32_t hash;
  };
  static constexpr int fewest_bits = 5;

  size_t capacity() const { return bits_ ? size_t{1} << bits_ : 0; }
  size_t following(size_t index) const { return (index + 1) & (capacity() - 1); }
  size_t home(uint32_t hash) const { return scatter_hash(hash, bits_); }

  void place(Slot slot) {
    size_t i = home(slot.hash);
    while (slots_[i].record) i = following(i);
    slots_[i] = slot;
  }

  Slot* slots_ = nullptr;
  size_t count_ = 0;
  int bits_ = 0;
};

}  // namespace fe
