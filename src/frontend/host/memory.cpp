// The run's memory is carved from blocks by moving a pointer; the blocks go back to the heap together.
#include "frontend/host/memory.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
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
// Memory is cleared in steps ahead of its use, so that it is in the cache then.
constexpr size_t clearing_step = 2 << 10;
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

// The newest comes first, but for those with a single object.
struct a_run_memory::a_block {
  a_block* next;
  char* end;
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

// Its memory is cleared if it is for a single object.
char* a_run_memory::add_block(size_t size) {
  if (size > max_run_memory - obtained_) throw std::bad_alloc();
  const bool is_shared = size == block_size;
  auto* block = static_cast<a_block*>(is_shared ? std::malloc(sizeof(a_block) + size)
                                                : std::calloc(1, sizeof(a_block) + size));
  if (!block) throw std::bad_alloc();
  obtained_ += size;
  bytes_in_use += size;
  char* const start = reinterpret_cast<char*>(block + 1);
  block->end = is_shared ? start + size : nullptr;
  block->next = std::exchange(is_shared || !blocks_ ? blocks_ : blocks_->next, block);
  return start;
}

void* a_run_memory::allocate(size_t size) {
  // One more byte tells an object that would fill a shared block from that.
  if (size > large_request) return add_block(size == block_size ? size + 1 : size);
  const size_t taken = (size + alignment - 1) / alignment * alignment + red_zone;
  // Inlined, it would cost each allocation registers.
  const auto clear_more_and_allocate =
      [](a_run_memory & memory, size_t taken, size_t size) __attribute__((noinline)) {
    auto& [blocks, cleanups, next_free, end, obtained] = memory;
    if (!blocks || taken > static_cast<size_t>(blocks->end - next_free))
      next_free = end = memory.add_block(block_size);
    const size_t missing = taken - (end - next_free);
    const size_t step = std::min<size_t>(std::max(missing, clearing_step), blocks->end - end);
    std::memset(end, 0, step);
    ASAN_POISON_MEMORY_REGION(end, step);
    end += step;
    return memory.allocate(size);
  };
  if (taken > static_cast<size_t>(end_ - next_free_)) return clear_more_and_allocate(*this, taken, size);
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

// The message names what was being scanned, which takes stack, too.
void stack_exhausted() {
  stack_limit -= stack_reserve / 4;
  catastrophe(ec_program_too_large);
}

}  // namespace fe
