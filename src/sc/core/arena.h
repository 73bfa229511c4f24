#pragma once
#include <cstddef>
#include <cstdint>
#include <limits>
#include <new>
#include <type_traits>
#include <utility>

namespace sc {

class CompilerBase;

// The client's memory in chunks, for the arenas of one compiler. A chunk that comes back is kept for the next
// request: a heap that got it would return its pages to the system, and faulting them in again takes a lock
// that all threads of the process share.
class ChunkPool {
 public:
  struct Chunk {
    Chunk* next;
    uint64_t size;  // header included
    uint64_t used;  // what doesn't read as zero any more
  };

  explicit ChunkPool(CompilerBase* owner) : owner_(owner) {}
  ChunkPool(const ChunkPool&) = delete;
  ChunkPool& operator=(const ChunkPool&) = delete;
  ~ChunkPool() { Trim(0); }

  // A chunk with at least that many zero bytes behind its header.
  Chunk* Take(size_t bytes);
  void Keep(Chunk* chunk);
  // Returns chunks to the client until no more than `bytes` are kept.
  void Trim(size_t bytes);

 private:
  static constexpr size_t kUsualSize = sizeof(Chunk) + 16340;

  Chunk* Find(size_t size);
  void ReturnFirst(Chunk*& list);

  CompilerBase* owner_;
  Chunk* usual_ = nullptr;
  Chunk* large_ = nullptr;
  size_t kept_ = 0;
};

// A region of memory whose objects die together. Pieces are taken by moving a pointer and never given back
// one by one; ReleaseInternal returns everything at once, without running destructors.
//
//   auto* inst = arena.New<SCInst>(...);
//   int* marks = arena.NewArray<int>(count);
//
// All memory reads as zero until it is written. When the client has no more of it, the compile ends with
// SCERR_OUT_OF_MEMORY; nobody has to check for null.
class Arena {
 public:
  explicit Arena(CompilerBase* owner) : owner_(owner) {}
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;
  ~Arena() { ReleaseInternal(); }

  void* Malloc(size_t bytes) {
    if (bytes > kLargestRequest) Grow(bytes);
    const size_t rounded = (bytes + 7) & ~size_t{7};
    if (rounded > static_cast<size_t>(end_ - current_)) Grow(rounded);
    char* piece = current_;
    current_ += rounded;
    return piece;
  }
  void* Calloc(size_t count, size_t size) {
    return Malloc(size != 0 && count > kLargestRequest / size ? kLargestRequest + 1 : count * size);
  }

  template <class T, class... Args>
  T* New(Args&&... args) {
    static_assert(std::is_trivially_destructible_v<T>, "nobody destroys what lives in an arena");
    static_assert(alignof(T) <= 8);
    return new (Malloc(sizeof(T))) T(std::forward<Args>(args)...);
  }
  template <class T>
  T* NewArray(size_t count) {
    static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= 8);
    return static_cast<T*>(Calloc(count, sizeof(T)));
  }

  // Exchanges what came from the two arenas, both of one owner.
  void Swap(Arena& other) {
    std::swap(chunks_, other.chunks_);
    std::swap(current_, other.current_);
    std::swap(end_, other.end_);
  }
  // Everything that came from this arena is gone afterwards.
  void ReleaseInternal();
  // Bytes taken from the client, less those that are still free in the newest chunk.
  size_t Size() const;

  CompilerBase* owner() const { return owner_; }

 private:
  using Chunk = ChunkPool::Chunk;
  static constexpr size_t kLargestRequest = std::numeric_limits<int32_t>::max() - sizeof(Chunk) - 8;

  void Grow(size_t bytes);

  CompilerBase* owner_;
  Chunk* chunks_ = nullptr;
  char* current_ = nullptr;
  char* end_ = nullptr;
};

// Lets a standard container live in an arena: std::map<K, V, std::less<K>, ProviderAllocator<...>>. The short
// names below are easier. Never walk a container whose order comes from pointers.
template <class T>
class ProviderAllocator {
 public:
  using value_type = T;

  ProviderAllocator(Arena* arena) : arena_(arena) {}
  template <class U>
  ProviderAllocator(const ProviderAllocator<U>& other) : arena_(other.arena()) {}

  T* allocate(size_t count) { return static_cast<T*>(arena_->Calloc(count, sizeof(T))); }
  void deallocate(T*, size_t) {}

  Arena* arena() const { return arena_; }
  template <class U>
  bool operator==(const ProviderAllocator<U>& other) const {
    return arena_ == other.arena();
  }
  template <class U>
  bool operator!=(const ProviderAllocator<U>& other) const {
    return arena_ != other.arena();
  }

 private:
  Arena* arena_;
};

}  // namespace sc
