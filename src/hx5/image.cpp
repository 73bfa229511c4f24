// Memory images: sparse words in segments that grow together.
#include <utility>

#include "hx5/hx5.h"

namespace hx5 {

// Has to be a power of two, since add_segment masks addresses with it: address 130 goes to the
// segment that starts at 128.
static constexpr uint64_t segment_step = 64;

hx5_vm hx5_vm_new_fill(hx5_fill_fn fill) { return {{}, std::move(fill)}; }

// Copies the words, so the caller's array may go afterwards. Presence is rounded to whole
// segments: 70 words at base 0 make 0 to 127 present, the rest reading as 0.
hx5_vm hx5_vm_new_ptr(uint64_t base, uint64_t count, const uint32_t* words) {
  hx5_vm image;
  for (uint64_t i = 0; i < count; ++i) hx5_vm_write(image, base + i, words[i]);
  return image;
}

using vm_segment = std::map<uint64_t, std::vector<uint32_t>>::iterator;

// Whether one ends where the other begins. The last segment may end at 2^64, but the first doesn't follow it.
static bool touch(vm_segment first, vm_segment second) {
  return second->first - first->first == first->second.size();
}

// Appending may move the words of `first`, so pointers from hx5_vm_find may dangle afterwards.
static vm_segment vm_merge(hx5_vm& image, vm_segment first, vm_segment second) {
  first->second.insert(first->second.end(), second->second.begin(), second->second.end());
  image.segments.erase(second);
  return first;
}

static vm_segment add_segment(hx5_vm& image, uint64_t address, vm_segment next) {
  auto added =
      image.segments.emplace_hint(next, address & ~(segment_step - 1), std::vector<uint32_t>(segment_step));
  // The following segment is absorbed first, which keeps `added` valid for the check against its
  // predecessor. Filling 64 to 127 between segments at 0 and 128 thus leaves one of 192 words.
  if (next != image.segments.end() && touch(added, next)) vm_merge(image, added, next);
  if (added != image.segments.begin() && touch(std::prev(added), added))
    added = vm_merge(image, std::prev(added), added);
  return added;
}

uint32_t* hx5_vm_find(hx5_vm& image, uint64_t address, bool create) {
  vm_segment next = image.segments.upper_bound(address);
  vm_segment holder = next == image.segments.begin() ? image.segments.end() : std::prev(next);
  // The holder starts at or below the address, so the subtraction can't wrap.
  if (holder == image.segments.end() || address - holder->first >= holder->second.size()) {
    if (!create) return nullptr;
    holder = add_segment(image, address, next);
  }
  return &holder->second[address - holder->first];
}

// The word's place after the caller was asked for it.
static uint32_t* find_or_fill(hx5_vm& image, uint64_t address) {
  uint32_t* word = hx5_vm_find(image, address, false);
  if (word || !image.fill) return word;
  image.fill(image, address);
  // Looked up afresh because the callback may have added the word, or may have left it absent.
  return hx5_vm_find(image, address, false);
}

bool hx5_vm_present(hx5_vm& image, uint64_t address) { return find_or_fill(image, address) != nullptr; }

uint32_t hx5_vm_read(hx5_vm& image, uint64_t address) {
  const uint32_t* word = find_or_fill(image, address);
  return word ? *word : 0;
}

void hx5_vm_write(hx5_vm& image, uint64_t address, uint32_t value) {
  *hx5_vm_find(image, address, true) = value;
}

}  // namespace hx5
