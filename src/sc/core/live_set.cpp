// Sets of live values, as short lists or as bits.
#include "sc/core/live_set.h"

#include <algorithm>

namespace sc {

// Keeps a set of numbers as a sorted list up to a limit and as bits beyond it, and combines sets
// of either form. `many_` tells the forms apart: once it is set, `few_` stays empty. Unions choose
// a walk that suits the forms at hand and end in AddList or AddWords, which report whether the
// target grew. The binary search, the merges and FirstFrom rely on the list's order, so insertions
// must keep it.
uint32_t LiveSet::LowerBound(uint32_t n) const {
  return static_cast<uint32_t>(std::lower_bound(few_.begin(), few_.end(), n) - few_.begin());
}

void LiveSet::BecomeDense() {
  if (many_) return;
  auto* bits = few_.arena()->New<BitSet>(few_.arena(), universe_);
  for (uint32_t n : few_) bits->Add(n);
  many_ = bits;
  // ForEach visits both forms, so elements left here would come up twice.
  few_.clear();
}

void LiveSet::Add(uint32_t n) {
  assert(n < universe_);
  if (!many_) {
    // Numbers that arrive in ascending order are appended without a search. Otherwise some element
    // is at least n, so `place` lies inside the list.
    const bool isLargest = few_.empty() || few_.back() < n;
    const uint32_t place = isLargest ? few_.size() : LowerBound(n);
    if (!isLargest && few_[place] == n) return;
    // For a universe of 1024 the limit is 31, so the 32nd element turns the list into bits.
    if (few_.size() < sparseLimit_) return isLargest ? few_.push_back(n) : few_.InsertAt(place, n);
    BecomeDense();
  }
  many_->Add(n);
}

void LiveSet::AddRun(uint32_t first, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) Add(first + i);
}

bool LiveSet::Remove(uint32_t n) {
  if (many_) return many_->Remove(n);
  const uint32_t place = LowerBound(n);
  if (place == few_.size() || few_[place] != n) return false;
  few_.RemoveAt(place);
  return true;
}

void LiveSet::Clear() {
  few_.clear();
  if (many_) many_->Clear();
}

uint32_t LiveSet::First() const { return FirstFrom(0); }

uint32_t LiveSet::Count() const { return many_ ? many_->Count() : few_.size(); }

void LiveSet::Copy(const LiveSet& other) {
  // Clear would empty the source, too.
  if (this == &other) return;
  Clear();
  if (universe_ >= other.universe_) {
    *this |= other;
    return;
  }
  // The source may hold numbers too large for this set. They come in ascending order, so the first
  // of them ends the loop, as kNone does.
  for (uint32_t n = other.First(); n < universe_; n = other.FirstFrom(n + 1)) Add(n);
}

LiveSet& LiveSet::operator|=(const LiveSet& other) {
  assert(universe_ >= other.universe_);
  if (other.many_)
    AddWords(other.many_->wordCount(), [&](uint32_t i) { return other.many_->words()[i]; });
  else
    AddSorted(other);
  return *this;
}

// Adds a set that is a list.
void LiveSet::AddSorted(const LiveSet& other) {
  AddList(other.few_, [](uint32_t) { return true; });
}

LiveSet& LiveSet::operator-=(const LiveSet& other) {
  if (this == &other) {
    Clear();
  } else if (many_ && other.many_) {
    for (uint32_t i = 0; i < many_->wordCount(); ++i) many_->words()[i] &= ~other.many_->words()[i];
  } else if (many_) {
    for (uint32_t n : other.few_) many_->Remove(n);
  } else {
    few_.Truncate(static_cast<uint32_t>(
        std::remove_if(few_.begin(), few_.end(), [&](uint32_t n) { return other.Has(n); }) - few_.begin()));
  }
  return *this;
}

bool LiveSet::AddCommonTo(LiveSet& target, const LiveSet& filter) const {
  assert(universe_ == target.universe_ && universe_ == filter.universe_);
  if (!many_) return target.AddList(few_, [&](uint32_t n) { return filter.Has(n); });
  // An intersection can be walked from either side, so the list is walked and the bits are asked.
  if (!filter.many_) return target.AddList(filter.few_, [&](uint32_t n) { return Has(n); });
  return target.AddWords(many_->wordCount(),
                         [&](uint32_t i) { return many_->words()[i] & filter.many_->words()[i]; });
}

bool LiveSet::AddDifferenceTo(LiveSet& target, const LiveSet& kill) const {
  assert(universe_ == target.universe_ && universe_ == kill.universe_);
  if (!many_) return target.AddList(few_, [&](uint32_t n) { return !kill.Has(n); });
  if (kill.many_)
    return target.AddWords(many_->wordCount(),
                           [&](uint32_t i) { return many_->words()[i] & ~kill.many_->words()[i]; });
  // Moves on from call to call, which works because AddWords asks for each word once, in ascending
  // order. A kill list {3, 40} clears bit 3 of word 0, then bit 8 of word 1.
  const uint32_t* killed = kill.few_.begin();
  return target.AddWords(many_->wordCount(), [&](uint32_t i) {
    uint32_t word = many_->words()[i];
    for (; killed != kill.few_.end() && *killed / 32 == i; ++killed) word &= ~(1u << *killed % 32);
    return word;
  });
}

// Adds the elements of a sorted list that are wanted.
template <class Wanted>
bool LiveSet::AddList(const Vector<uint32_t>& list, Wanted&& wanted) {
  // Most blocks only hand on what their one successor needs.
  if (!many_ && few_.empty() && list.size() <= sparseLimit_) {
    few_.Reserve(list.size());
    for (uint32_t n : list)
      if (wanted(n)) few_.push_back(n);
    return !few_.empty();
  }
  if (!many_) {
    // Counting first keeps a set that gains nothing from turning into bits. `wanted` must give the
    // same answers again in MergeFromEnd, which makes room for exactly this many.
    uint32_t fresh = 0;
    const uint32_t* own = few_.begin();
    for (uint32_t n : list) {
      while (own != few_.end() && *own < n) ++own;
      if ((own == few_.end() || *own != n) && wanted(n)) ++fresh;
    }
    if (fresh == 0) return false;
    if (few_.size() + fresh <= sparseLimit_) {
      MergeFromEnd(list, fresh, wanted);
      return true;
    }
    BecomeDense();
  }
  bool grew = false;
  for (uint32_t n : list) {
    if (many_->Has(n) || !wanted(n)) continue;
    many_->Add(n);
    grew = true;
  }
  return grew;
}

// Makes room for the new elements at the end, and fills the list from there, so that nothing is overwritten
// early.
template <class Wanted>
void LiveSet::MergeFromEnd(const Vector<uint32_t>& list, uint32_t fresh, Wanted&& wanted) {
  uint32_t old = few_.size();
  uint32_t to = old + fresh;
  few_[to - 1] = 0;
  // `to - old` is how many new elements are still to be placed; at 0 the rest already stands
  // right. With {2, 9} and the list {5, 9, 12}, 12 goes to index 3, the known 9 is skipped, then
  // the old 9 moves to index 2 and 5 takes index 1.
  for (const uint32_t* from = list.end(); from != list.begin() && to > old;) {
    const uint32_t n = *--from;
    while (old > 0 && few_[old - 1] > n) few_[--to] = few_[--old];
    const bool known = old > 0 && few_[old - 1] == n;
    if (!known && wanted(n)) few_[--to] = n;
  }
}

// `word(i)` gives the 32 bits to add to word i, for the first `count` of them.
template <class Word>
bool LiveSet::AddWords(uint32_t count, Word&& word) {
  BecomeDense();
  uint32_t added = 0;
  for (uint32_t i = 0; i < count; ++i) {
    // Bits that the set already has are masked out, so `added` shows real growth only.
    const uint32_t fresh = word(i) & ~many_->words()[i];
    many_->words()[i] |= fresh;
    added |= fresh;
  }
  return added != 0;
}

uint32_t LiveSetIterator::NextBit() {
  const uint32_t found = set_.FirstFrom(next_);
  // kNone + 1 would wrap to 0 and start the walk again. Since a number is kept and not a place,
  // the set may even turn into bits between calls.
  next_ = found == LiveSet::kNone ? found : found + 1;
  return found;
}

uint32_t LiveSet::FirstFrom(uint32_t n) const {
  if (!many_) {
    const uint32_t place = LowerBound(n);
    return place < few_.size() ? few_[place] : kNone;
  }
  if (n >= universe_) return kNone;
  uint32_t i = n / 32;
  // Hides what lies below n in its word: for n = 37, bits 0 to 4 of word 1. If 40 is the next
  // element, bit 8 is found and gives 32 + 8.
  uint32_t word = many_->words()[i] & ~0u << n % 32;
  while (word == 0) {
    if (++i == many_->wordCount()) return kNone;
    word = many_->words()[i];
  }
  return 32 * i + static_cast<uint32_t>(__builtin_ctz(word));
}

}  // namespace sc
