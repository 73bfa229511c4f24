#pragma once
#include <algorithm>
#include <cassert>
#include <cstring>
#include <limits>

#include "sc/core/arena.h"

namespace sc {

// A growing array in an arena. Writing to an element past the end makes the array longer, and the elements in
// between read as zero; reading one through a const vector gives zero and changes nothing. So a vector
// indexed by block or instruction number needs no size of its own.
template <class T>
class Vector {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

 public:
  explicit Vector(Arena* arena, uint32_t capacity = 0) : arena_(arena) {
    if (capacity) Reserve(capacity);
  }
  Vector(const Vector&) = delete;
  Vector& operator=(const Vector&) = delete;

  uint32_t size() const { return count_; }
  uint32_t capacity() const { return capacity_; }
  bool empty() const { return count_ == 0; }
  Arena* arena() const { return arena_; }

  T& operator[](uint32_t i) {
    if (i >= count_) Extend(i);
    return items_[i];
  }
  T operator[](uint32_t i) const { return Get(i); }
  // Never makes the array longer.
  T Get(uint32_t i) const { return i < count_ ? items_[i] : T{}; }

  T& back() {
    assert(count_ > 0);
    return items_[count_ - 1];
  }
  void push_back(T value) {
    if (count_ == capacity_) Reserve(uint64_t{count_} + 1);
    items_[count_++] = value;
  }
  T pop_back() {
    assert(count_ > 0);
    return items_[--count_];
  }
  void clear() { count_ = 0; }
  void Truncate(uint32_t count) {
    if (count < count_) count_ = count;
  }

  void InsertAt(uint32_t i, T value) {
    assert(i <= count_);
    push_back(value);
    std::memmove(items_ + i + 1, items_ + i, (count_ - 1 - i) * sizeof(T));
    items_[i] = value;
  }
  // Keeps the order of the others. An index past the end does nothing.
  void RemoveAt(uint32_t i) {
    if (i >= count_) return;
    --count_;
    std::memmove(items_ + i, items_ + i + 1, (count_ - i) * sizeof(T));
  }

  // The index of the first equal element, or -1.
  int Find(const T& value) const {
    for (uint32_t i = 0; i < count_; ++i)
      if (items_[i] == value) return static_cast<int>(i);
    return -1;
  }
  bool Contains(const T& value) const { return Find(value) >= 0; }

  void Assign(const Vector& other) {
    if (this == &other) return;
    clear();
    if (other.count_) {
      Reserve(other.count_);
      std::memcpy(items_, other.items_, other.count_ * sizeof(T));
    }
    count_ = other.count_;
  }
  void Assign(uint32_t count, T value) {
    clear();
    Reserve(count);
    std::fill_n(items_, count, value);
    count_ = count;
  }

  // Has the other's elements from now on, which nobody may change.
  void Share(const Vector& other) {
    items_ = other.items_;
    count_ = capacity_ = other.count_;
  }

  T* begin() { return items_; }
  T* end() { return items_ + count_; }
  const T* begin() const { return items_; }
  const T* end() const { return items_ + count_; }

  // Room for at least so many elements, and for at least twice as many as before.
  void Reserve(uint64_t wanted) {
    if (wanted <= capacity_) return;
    const uint64_t capacity = std::max(wanted, capacity_ ? 2 * uint64_t{capacity_} : 2);
    T* items = arena_->NewArray<T>(capacity);
    if (count_) std::memcpy(items, items_, count_ * sizeof(T));
    items_ = items;
    capacity_ = static_cast<uint32_t>(capacity);
  }

 private:
  void Extend(uint32_t i) {
    Reserve(uint64_t{i} + 1);
    std::memset(static_cast<void*>(items_ + count_), 0, (i + 1 - count_) * sizeof(T));
    count_ = i + 1;
  }

  T* items_ = nullptr;
  Arena* arena_;
  uint32_t count_ = 0;
  uint32_t capacity_ = 0;
};

// Shell sort. `compare(a, b)` is positive when a belongs behind b. Equal elements may change places, but in
// the same way on every run.
template <class T, class Compare>
void VectorSort(T* items, uint32_t count, Compare&& compare) {
  uint64_t gap = 1;
  do gap = 3 * gap + 1;
  while (gap < count);
  for (gap /= 3; gap != 0; gap /= 3) {
    for (uint64_t i = gap; i < count; ++i) {
      const T taken = items[i];
      uint64_t hole = i;
      for (; hole >= gap && compare(items[hole - gap], taken) > 0; hole -= gap)
        items[hole] = items[hole - gap];
      items[hole] = taken;
    }
  }
}

// As VectorSort, but equal elements come out in the reverse of their order. For short arrays.
template <class T, class Compare>
void VectorSimpleSort(T* items, uint32_t count, Compare&& compare) {
  for (uint32_t end = count; end > 1; --end)
    for (uint32_t i = 1; i < end; ++i)
      if (compare(items[i - 1], items[i]) > 0) std::swap(items[i - 1], items[i]);
  for (uint32_t first = 0, last; first < count; first = last) {
    for (last = first + 1; last < count && compare(items[first], items[last]) == 0;) ++last;
    for (uint32_t a = first, b = last - 1; a < b; ++a, --b) std::swap(items[a], items[b]);
  }
}

}  // namespace sc
