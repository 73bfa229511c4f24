// Arenas' chunks: how they come from the client and go back.
#include "sc/core/arena.h"

#include <sanitizer/asan_interface.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstring>

#include "sc/core/compiler.h"

namespace sc {

// ---- the pool ----

// A chunk of this size finds no room between kept ones. When they all go back, the client's heap has room for
// it.
constexpr size_t kHuge = 1 << 20;
constexpr size_t kLargestSlab = 16 << 20;
constexpr size_t kHugePage = 2 << 20;

ChunkPool::Chunk* ChunkPool::Take(size_t bytes) {
  size_t size = std::max(sizeof(Chunk) + bytes, kUsualSize);
  size_t used = size;
  void* memory = nullptr;
  if (Chunk* spare = Find(size)) {
    memory = spare;
    size = spare->size;
    used = spare->used;
    ASAN_UNPOISON_MEMORY_REGION(memory, size);
  } else if (size == kUsualSize) {
    memory = CutFromSlab();
  } else {
    // Or else what fits nothing would pile up.
    TrimLarge(size < kHuge ? largeBytes_ - std::min(largeBytes_, size) : 0);
    memory = Obtain(size);
  }
  if (size == kUsualSize) ++cutChunksInUse_;
  std::memset(memory, 0, used);
  return new (memory) Chunk{nullptr, size, size};
}

// Takes a kept chunk that isn't much larger out of its list. Only the latest few are looked at.
ChunkPool::Chunk* ChunkPool::Find(size_t size) {
  if (size == kUsualSize) return usual_ ? std::exchange(usual_, usual_->next) : nullptr;
  constexpr int kMostTries = 32;
  Chunk** link = &large_;
  for (int tries = 0; *link && tries < kMostTries; link = &(*link)->next, ++tries) {
    if ((*link)->size < size || (*link)->size > 2 * size) continue;
    largeBytes_ -= (*link)->size;
    return std::exchange(*link, (*link)->next);
  }
  return nullptr;
}

// The system clears a huge page much faster than it serves a fault for each small one.
void* ChunkPool::Obtain(size_t size) {
  void* const memory = owner_->Malloc(static_cast<uint32_t>(size));
  const uintptr_t start = (reinterpret_cast<uintptr_t>(memory) + kHugePage - 1) / kHugePage * kHugePage;
  const uintptr_t end = (reinterpret_cast<uintptr_t>(memory) + size) / kHugePage * kHugePage;
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
  return memory;
}

void* ChunkPool::CutFromSlab() {
  if (!slabs_ || slabs_->size - sizeof(Slab) < (slabs_->chunks + 1) * kUsualSize) {
    const size_t chunks = std::max<size_t>(std::min(slabBytes_ / 2, kLargestSlab) / kUsualSize, 1);
    const size_t size = sizeof(Slab) + chunks * kUsualSize;
    slabs_ = new (Obtain(size)) Slab{slabs_, 0, size};
    slabBytes_ += size;
  }
  return reinterpret_cast<char*>(slabs_ + 1) + slabs_->chunks++ * kUsualSize;
}

void ChunkPool::Keep(Chunk* chunk) {
  if (chunk->size == kUsualSize) {
    chunk->next = std::exchange(usual_, chunk);
    --cutChunksInUse_;
  } else {
    chunk->next = std::exchange(large_, chunk);
    largeBytes_ += chunk->size;
  }
  ASAN_POISON_MEMORY_REGION(chunk + 1, chunk->size - sizeof(Chunk));
}

void ChunkPool::Trim(size_t bytes) {
  TrimLarge(bytes - std::min(bytes, slabBytes_));
  if (cutChunksInUse_ == 0) TrimSlabs(bytes);
}

void ChunkPool::TrimLarge(size_t bytes) {
  while (largeBytes_ > bytes) {
    Chunk* const chunk = std::exchange(large_, large_->next);
    largeBytes_ -= chunk->size;
    ASAN_UNPOISON_MEMORY_REGION(chunk, chunk->size);
    owner_->Free(chunk);
  }
}

void ChunkPool::TrimSlabs(size_t bytes) {
  if (slabBytes_ <= bytes) return;
  while (slabBytes_ > bytes) {
    Slab* const slab = std::exchange(slabs_, slabs_->next);
    slabBytes_ -= slab->size;
    ASAN_UNPOISON_MEMORY_REGION(slab, slab->size);
    owner_->Free(slab);
  }
  usual_ = nullptr;
  for (Slab* slab = slabs_; slab; slab = slab->next) {
    for (uint64_t i = 0; i < slab->chunks; ++i) {
      auto* const chunk = reinterpret_cast<Chunk*>(reinterpret_cast<char*>(slab + 1) + i * kUsualSize);
      chunk->next = std::exchange(usual_, chunk);
    }
  }
}

// ---- arenas ----

void Arena::Grow(size_t bytes) {
  if (bytes > kLargestRequest) owner_->Error(SCERR_OUT_OF_MEMORY);
  Chunk* chunk = owner_->chunks.Take(bytes);
  chunk->next = std::exchange(chunks_, chunk);
  current_ = reinterpret_cast<char*>(chunk + 1);
  end_ = reinterpret_cast<char*>(chunk) + chunk->size;
}

void Arena::ReleaseInternal() {
  if (chunks_) chunks_->used = static_cast<uint64_t>(current_ - reinterpret_cast<char*>(chunks_));
  while (chunks_) owner_->chunks.Keep(std::exchange(chunks_, chunks_->next));
  current_ = end_ = nullptr;
}

size_t Arena::Size() const {
  size_t size = 0;
  for (const Chunk* chunk = chunks_; chunk; chunk = chunk->next) size += chunk->size;
  return size - static_cast<size_t>(end_ - current_);
}

}  // namespace sc
