// Arenas' chunks: how they come from the client and go back.
#include "sc/core/arena.h"

#include <cstring>

#include "sc/core/compiler.h"

namespace sc {

void Arena::Grow(size_t bytes) {
  if (bytes > kLargestRequest) owner_->Error(SCERR_OUT_OF_MEMORY);
  const size_t total = sizeof(Chunk) + (bytes > kChunkPayload ? bytes : kChunkPayload);
  void* memory = owner_->Malloc(static_cast<uint32_t>(total));
  std::memset(memory, 0, total);
  chunks_ = new (memory) Chunk{chunks_, total};
  current_ = static_cast<char*>(memory) + sizeof(Chunk);
  end_ = static_cast<char*>(memory) + total;
}

void Arena::ReleaseInternal() {
  while (chunks_) {
    Chunk* chunk = chunks_;
    chunks_ = chunk->previous;
    owner_->Free(chunk);
  }
  current_ = end_ = nullptr;
}

size_t Arena::Size() const {
  size_t size = 0;
  for (const Chunk* chunk = chunks_; chunk; chunk = chunk->previous) size += chunk->size;
  return size - static_cast<size_t>(end_ - current_);
}

}  // namespace sc
