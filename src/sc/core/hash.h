#pragma once
#include "sc/core/vector.h"

namespace sc {

// A hash of some bytes: lookup3, one byte at a time, each taken as a signed number.
uint32_t HashBytes(const void* data, uint32_t length, uint32_t seed);
// Thomas Wang's integer hashes.
uint32_t HashInt32(uint32_t key);
uint32_t SimpleHash(const void* pointer);

// How the tables below compare and hash their keys. Write one for each sort of key:
//
//   struct ById {
//     static constexpr bool kOrderIsStable = true;  // the hash doesn't depend on addresses
//     static uint32_t Hash(const SCInst* inst) { return HashInt32(inst->id); }
//     static bool Equal(const SCInst* a, const SCInst* b) { return a == b; }
//   };
//
// This one tells pointers apart by their address. Tables that use it can be asked but not walked.
struct ByAddress {
  static constexpr bool kOrderIsStable = false;
  static uint32_t Hash(const void* p) { return SimpleHash(p); }
  static bool Equal(const void* a, const void* b) { return a == b; }
};

template <class T, class Key>
class InternalHashTableIterator;

// A hash table in an arena. Equal elements may stand in it together: Lookup and Remove take the latest.
template <class T, class Key>
class InternalHashTable {
 public:
  // The number of buckets is raised to a power of two.
  explicit InternalHashTable(Arena* arena, uint32_t buckets = 16) : arena_(arena) {
    while (bucketCount_ < buckets) bucketCount_ *= 2;
    buckets_ = arena->NewArray<Vector<T>*>(bucketCount_);
  }

  uint32_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  Arena* arena() const { return arena_; }

  void Insert(T element) {
    Vector<T>& bucket = MakeBucket(buckets_, Key::Hash(element) & (bucketCount_ - 1));
    bucket.push_back(element);
    if (size_++ > 4 * uint64_t{bucketCount_} || bucket.size() > bucketCount_) Grow();
  }
  template <class K>
  T Lookup(const K& key) const {
    const T* found = Find(key);
    return found ? *found : T{};
  }
  template <class K>
  bool Remove(const K& key) {
    T* found = const_cast<T*>(Find(key));
    if (!found) return false;
    Vector<T>& bucket = *buckets_[Key::Hash(key) & (bucketCount_ - 1)];
    bucket.RemoveAt(static_cast<uint32_t>(found - bucket.begin()));
    --size_;
    return true;
  }
  // The latest element that equals the key, in place, or null.
  template <class K>
  const T* Find(const K& key) const {
    const Vector<T>* bucket = buckets_[Key::Hash(key) & (bucketCount_ - 1)];
    for (uint32_t i = bucket ? bucket->size() : 0; i-- > 0;)
      if (Key::Equal(bucket->begin()[i], key)) return bucket->begin() + i;
    return nullptr;
  }
  // Puts others in the elements' places, which have the same hashes.
  template <class Replacement>
  void ReplaceAll(Replacement&& replacement) {
    for (uint32_t i = 0; i < bucketCount_; ++i)
      if (buckets_[i])
        for (T& element : *buckets_[i]) element = replacement(element);
  }
  void Clear() {
    for (uint32_t i = 0; i < bucketCount_; ++i)
      if (buckets_[i]) buckets_[i]->clear();
    size_ = 0;
  }

 private:
  friend class InternalHashTableIterator<T, Key>;

  Vector<T>& MakeBucket(Vector<T>** buckets, uint32_t i) {
    if (!buckets[i]) buckets[i] = arena_->New<Vector<T>>(arena_, 2);
    return *buckets[i];
  }
  void Grow() {
    if (bucketCount_ > std::numeric_limits<uint32_t>::max() / 2) return;
    const uint32_t oldCount = bucketCount_;
    bucketCount_ *= 2;
    auto** buckets = arena_->NewArray<Vector<T>*>(bucketCount_);
    for (uint32_t i = 0; i < oldCount; ++i) {
      if (!buckets_[i]) continue;
      for (T element : *buckets_[i])
        MakeBucket(buckets, Key::Hash(element) & (bucketCount_ - 1)).push_back(element);
    }
    buckets_ = buckets;
  }

  Arena* arena_;
  Vector<T>** buckets_ = nullptr;
  uint32_t bucketCount_ = 1;
  uint32_t size_ = 0;
};

// Walks a table, in an order that depends on the elements' hashes and on how they were inserted.
//
//   for (InternalHashTableIterator it(table); it.current; it.Advance()) use(it.current);
template <class T, class Key>
class InternalHashTableIterator {
  static_assert(Key::kOrderIsStable, "equal input must give equal output");

 public:
  explicit InternalHashTableIterator(const InternalHashTable<T, Key>& table) : table_(table) { Advance(); }

  void Advance() {
    while (position_ == 0) {
      if (bucket_ == table_.bucketCount_) {
        current = T{};
        return;
      }
      const Vector<T>* bucket = table_.buckets_[bucket_++];
      position_ = bucket ? bucket->size() : 0;
    }
    current = table_.buckets_[bucket_ - 1]->begin()[--position_];
  }

  T current{};

 private:
  const InternalHashTable<T, Key>& table_;
  uint32_t bucket_ = 0;    // the next one to enter
  uint32_t position_ = 0;  // elements still to come in the bucket before it
};

// A map from keys to values. A key may have several values: Lookup gives the one inserted last.
template <class K, class V, class Key = ByAddress>
class InternalAssociatedList {
 public:
  explicit InternalAssociatedList(Arena* arena, uint32_t buckets = 16) : pairs_(arena, buckets) {}

  uint32_t size() const { return pairs_.size(); }
  Arena* arena() const { return pairs_.arena(); }

  // Does nothing when the key has this value already.
  void Insert(K key, V value) {
    if (!pairs_.Find(Pair{key, value})) pairs_.Insert({key, value});
  }
  V Lookup(const K& key) const {
    const Pair* pair = pairs_.Find(key);
    return pair ? pair->value : V{};
  }
  bool Contains(const K& key) const { return pairs_.Find(key) != nullptr; }
  // Gives the key this value in place of its latest, which it returns, or its first one.
  V Replace(const K& key, V value) {
    auto* pair = const_cast<Pair*>(pairs_.Find(key));
    if (pair) return std::exchange(pair->value, value);
    pairs_.Insert({key, value});
    return V{};
  }
  // Tells whether the key had this value.
  bool Remove(const K& key, V value) { return pairs_.Remove(Pair{key, value}); }
  void Clear() { pairs_.Clear(); }

 private:
  struct Pair {
    K key;
    V value;
  };
  struct ByKey {
    static constexpr bool kOrderIsStable = false;
    static uint32_t Hash(const K& key) { return Key::Hash(key); }
    static uint32_t Hash(const Pair& pair) { return Key::Hash(pair.key); }
    static bool Equal(const Pair& pair, const K& key) { return Key::Equal(pair.key, key); }
    static bool Equal(const Pair& a, const Pair& b) { return Equal(a, b.key) && a.value == b.value; }
  };
  InternalHashTable<Pair, ByKey> pairs_;
};

}  // namespace sc
