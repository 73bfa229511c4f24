// Arenas' chunks: how they come from the client and go back.
#include "sc/core/arena.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <cstring>

#include "sc/core/compiler.h"

namespace sc {

// ---- the pool ----

// A chunk of this size finds no room between kept ones. When they all go back, the client's heap has room for
// it.
constexpr size_t kHuge = 1 << 20;

ChunkPool::Chunk* ChunkPool::Take(size_t bytes) {
  size_t size = std::max(sizeof(Chunk) + bytes, kUsualSize);
  size_t used = size;
  void* memory = nullptr;
  if (Chunk* spare = Find(size)) {
    memory = spare;
    size = spare->size;
    used = spare->used;
    kept_ -= size;
    ASAN_UNPOISON_MEMORY_REGION(memory, size);
  } else {
    Trim(size < kHuge ? kept_ - std::min(kept_, size) : 0);  // or what fits nothing would pile up
    memory = owner_->Malloc(static_cast<uint32_t>(size));
  }
  std::memset(memory, 0, used);
  return new (memory) Chunk{nullptr, size, size};
}

// Takes a kept chunk that isn't much larger out of its list. Only the latest few are looked at.
ChunkPool::Chunk* ChunkPool::Find(size_t size) {
  constexpr int kMostTries = 32;
  Chunk** link = size == kUsualSize ? &usual_ : &large_;
  for (int tries = 0; *link && tries < kMostTries; link = &(*link)->next, ++tries)
    if ((*link)->size >= size && (*link)->size <= 2 * size) return std::exchange(*link, (*link)->next);
  return nullptr;
}

void ChunkPool::Keep(Chunk* chunk) {
  chunk->next = std::exchange(chunk->size == kUsualSize ? usual_ : large_, chunk);
  kept_ += chunk->size;
  ASAN_POISON_MEMORY_REGION(chunk + 1, chunk->size - sizeof(Chunk));
}

void ChunkPool::Trim(size_t bytes) {
  while (kept_ > bytes) ReturnFirst(large_ ? large_ : usual_);
}

void ChunkPool::ReturnFirst(Chunk*& list) {
  Chunk* chunk = std::exchange(list, list->next);
  kept_ -= chunk->size;
  ASAN_UNPOISON_MEMORY_REGION(chunk, chunk->size);
  owner_->Free(chunk);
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
