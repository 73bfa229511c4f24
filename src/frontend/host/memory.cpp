// The run's memory is carved from blocks by moving a pointer; the blocks go back to the heap together.
#include "frontend/host/memory.h"

#include <sanitizer/asan_interface.h>

#include <cstdlib>
#include <cstring>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory_use.h"
#include "support/large_stack.h"

namespace fe {
namespace {

constexpr size_t block_size = 64 << 10;
// A request above this gets a block of its own, so that the rest of the current one isn't lost.
constexpr size_t large_request = block_size / 8;
// No honest program needs more, and the host must keep some.
constexpr size_t max_run_memory = size_t{2} << 30;

// What is left below the limit: for functions that don't check, and for the message.
constexpr size_t stack_reserve = 1 << 20;

#ifdef __SANITIZE_ADDRESS__
constexpr size_t red_zone = a_run_memory::alignment;
#else
constexpr size_t red_zone = 0;
#endif

}  // namespace

struct a_run_memory::a_block {
  a_block* next;
};

struct a_run_memory::a_cleanup {
  a_cleanup* next;
  void* object;
  void (*destroy)(void*);
};

a_run_memory::a_run_memory() {
  run_memory = this;
  stack_limit =
      reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - kcl::kLargeStackSize + stack_reserve;
}

a_run_memory::~a_run_memory() {
  for (const a_cleanup* cleanup = cleanups_; cleanup; cleanup = cleanup->next) {
    cleanup->destroy(cleanup->object);
  }
  while (blocks_) std::free(std::exchange(blocks_, blocks_->next));
  run_memory = nullptr;
}

static thread_local size_t bytes_in_use = 0;
size_t memory_in_use() { return bytes_in_use; }

// Inlined, it would cost each allocation registers.
[[gnu::noinline]] char* a_run_memory::add_block(size_t size) {
  if (size > max_run_memory - obtained_) throw std::bad_alloc();
  auto* block = static_cast<a_block*>(std::calloc(1, sizeof(a_block) + size));
  if (!block) throw std::bad_alloc();
  obtained_ += size;
  bytes_in_use += size;
  block->next = std::exchange(blocks_, block);
  return reinterpret_cast<char*>(block + 1);
}

void* a_run_memory::allocate(size_t size) {
  if (size > large_request) return add_block(size);
  const size_t taken = (size + alignment - 1) / alignment * alignment + red_zone;
  if (taken >= static_cast<size_t>(end_ - next_free_)) {
    next_free_ = add_block(block_size);
    end_ = next_free_ + block_size;
    ASAN_POISON_MEMORY_REGION(next_free_, block_size);
  }
  ASAN_UNPOISON_MEMORY_REGION(next_free_, size);
  return std::exchange(next_free_, next_free_ + taken);
}

void a_run_memory::destroy_at_end(void* object, void (*destroy)(void*)) {
  try {
    cleanups_ = new (allocate(sizeof(a_cleanup))) a_cleanup{cleanups_, object, destroy};
  } catch (const std::bad_alloc&) {
    destroy(object);
    throw;
  }
}

char* copy_string(std::string_view text) {
  char* copy = alloc_array<char>(text.size() + 1);
  text.copy(copy, text.size());
  return copy;
}

void stack_exhausted() { catastrophe(ec_program_too_large); }

}  // namespace fe
