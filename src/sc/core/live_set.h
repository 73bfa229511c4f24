#pragma once
#include <algorithm>

#include "sc/core/bitset.h"
#include "sc/core/vector.h"

namespace sc {

// A set of numbers below a fixed limit. Most are nearly empty and a few are large, so a set begins as a
// sorted list and becomes an array of bits when the list would take more room. It never turns back.
class LiveSet {
 public:
  static constexpr uint32_t kNone = 0xffffffff;

  LiveSet(Arena* arena, uint32_t universe)
      : few_(arena), universe_(universe), sparseLimit_(SparseLimit(universe)) {}

  uint32_t universe() const { return universe_; }
  bool IsDense() const { return many_ != nullptr; }

  bool Has(uint32_t n) const {
    return many_ ? many_->Has(n) : std::binary_search(few_.begin(), few_.end(), n);
  }
  void Add(uint32_t n);
  void AddRun(uint32_t first, uint32_t count);
  bool Remove(uint32_t n);  // tells whether it was there
  void Clear();
  bool IsEmpty() const { return First() == kNone; }
  uint32_t First() const;  // the smallest, or kNone
  uint32_t Count() const;
  // From the smallest element to the largest. The set mustn't change meanwhile.
  template <class Visit>
  void ForEach(Visit&& visit) const {
    for (uint32_t n : few_) visit(n);
    for (uint32_t i = 0; many_ && i < many_->wordCount(); ++i)
      for (uint32_t word = many_->words()[i]; word != 0; word &= word - 1)
        visit(32 * i + static_cast<uint32_t>(__builtin_ctz(word)));
  }

  // What lies beyond this set's universe is left out.
  void Copy(const LiveSet& other);
  // The same without a copy. Neither set may change afterwards.
  void Share(const LiveSet& other) {
    few_.Share(other.few_);
    many_ = other.many_;
  }
  // The other's universe may be smaller.
  LiveSet& operator|=(const LiveSet& other);
  // For the rest, all sets must have the same universe.
  LiveSet& operator-=(const LiveSet& other);
  // target |= this & filter, target |= this - kill. Tell whether the target grew.
  bool AddCommonTo(LiveSet& target, const LiveSet& filter) const;
  bool AddDifferenceTo(LiveSet& target, const LiveSet& kill) const;

  LiveSet(const LiveSet&) = delete;
  LiveSet& operator=(const LiveSet& other) {
    Copy(other);
    return *this;
  }

 private:
  friend class LiveSetIterator;

  // The most elements for which a list takes no more room than bits.
  static uint32_t SparseLimit(uint32_t universe) {
    const uint32_t words = universe / 32;
    return words < 8 ? 3 : (1u << (31 - __builtin_clz(words))) - 1;
  }
  uint32_t LowerBound(uint32_t n) const;  // place in the list of the first element not below n
  uint32_t FirstFrom(uint32_t n) const;
  void BecomeDense();
  void AddSorted(const LiveSet& other);
  template <class Wanted>
  bool AddList(const Vector<uint32_t>& list, Wanted&& wanted);
  template <class Wanted>
  void MergeFromEnd(const Vector<uint32_t>& list, uint32_t fresh, Wanted&& wanted);
  template <class Word>
  bool AddWords(uint32_t count, Word&& word);

  BitSet* many_ = nullptr;  // null while the set is a list
  Vector<uint32_t> few_;
  uint32_t universe_;
  uint32_t sparseLimit_;
};

// From the smallest element to the largest. The set may change meanwhile.
//
//   LiveSetIterator it(set);
//   for (uint32_t n; (n = it.NextBit()) != LiveSet::kNone;) ...
class LiveSetIterator {
 public:
  explicit LiveSetIterator(const LiveSet& set) : set_(set) {}
  uint32_t NextBit();

 private:
  const LiveSet& set_;
  uint32_t next_ = 0;  // the smallest number still to come
};

}  // namespace sc
