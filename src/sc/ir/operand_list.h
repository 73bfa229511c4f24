#pragma once
#include <algorithm>
#include <type_traits>

#include "sc/core/arena.h"

namespace sc {

// The operands of an instruction: an array in the instruction's arena. There are many of these, so they take
// no more room than their elements need, and leave it to the instruction to know the arena. One pointer lies
// in the list itself.
template <class T>
class OperandList {
 public:
  OperandList() = default;
  OperandList(const OperandList&) = delete;
  OperandList& operator=(const OperandList&) = delete;

  uint32_t size() const { return count_; }
  bool empty() const { return count_ == 0; }
  // Zero past the end.
  T operator[](uint32_t i) const { return i < count_ ? begin()[i] : T{}; }
  const T* begin() const { return const_cast<OperandList*>(this)->items(); }
  const T* end() const { return begin() + count_; }
  // The index of the first equal element, or -1.
  int Find(const T& value) const {
    const T* found = std::find(begin(), end(), value);
    return found == end() ? -1 : static_cast<int>(found - begin());
  }

  // An element to write to. One past the end makes the list longer, with zeros in between. `expected` is how
  // many elements the list is going to have, as far as that is known.
  T& At(uint32_t i, Arena* arena, uint32_t expected) {
    if (i >= capacity_) Grow(std::max({i + 1, 2 * capacity_, expected}), arena);
    for (; count_ <= i; ++count_) items()[count_] = T{};
    return items()[i];
  }
  // Keeps the order of the others.
  void RemoveAt(uint32_t i) {
    std::copy(items() + i + 1, items() + count_, items() + i);
    --count_;
  }

 private:
  static constexpr uint32_t kOwn = sizeof(T) <= sizeof(T*) ? 1 : 0;  // elements that need no array

  T* items() {
    if constexpr (kOwn != 0)
      if (capacity_ == kOwn) return &own_;
    return array_;
  }
  void Grow(uint32_t capacity, Arena* arena) {
    T* array = arena->NewArray<T>(capacity);
    std::copy(begin(), end(), array);
    array_ = array;
    capacity_ = capacity;
  }

  union {
    T* array_ = nullptr;
    std::conditional_t<kOwn != 0, T, T*> own_;
  };
  uint32_t count_ = 0;
  uint32_t capacity_ = kOwn;
};

}  // namespace sc
