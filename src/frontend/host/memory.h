// The memory of a run. All that is taken from here lives until the run ends, however it ends, and nobody
// frees it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>

namespace fe {

// Owns the memory, and marks the top of the stack. A run has one, and is thrown out of through its frame.
class a_run_memory {
 public:
  static constexpr size_t alignment = 8;

  a_run_memory();
  ~a_run_memory();
  a_run_memory(const a_run_memory&) = delete;
  a_run_memory& operator=(const a_run_memory&) = delete;

  void* allocate(size_t size);
  void destroy_at_end(void* object, void (*destroy)(void*));

 private:
  struct a_block;
  struct a_cleanup;

  char* add_block(size_t size);

  a_block* blocks_ = nullptr;
  a_cleanup* cleanups_ = nullptr;
  char* next_free_ = nullptr;
  char* end_ = nullptr;
  size_t obtained_ = 0;
};

inline thread_local a_run_memory* run_memory = nullptr;

// Zeroed storage. When there is none, the run ends.
inline void* alloc_in_region(size_t size) { return run_memory->allocate(size); }

// A new record, value-initialised or built from `arguments`. If it has a destructor (it holds a standard
// container, say), that is called at the end of the run.
template <class Record, class... Arguments>
Record* alloc_record(Arguments&&... arguments) {
  static_assert(alignof(Record) <= a_run_memory::alignment);
  auto* record = new (alloc_in_region(sizeof(Record))) Record{std::forward<Arguments>(arguments)...};
  if constexpr (!std::is_trivially_destructible_v<Record>) {
    run_memory->destroy_at_end(record, [](void* object) { static_cast<Record*>(object)->~Record(); });
  }
  return record;
}

template <class Element>
Element* alloc_array(size_t count) {
  static_assert(alignof(Element) <= a_run_memory::alignment && std::is_trivially_destructible_v<Element>);
  const bool wraps = count > SIZE_MAX / sizeof(Element);
  return static_cast<Element*>(alloc_in_region(wraps ? SIZE_MAX : count * sizeof(Element)));
}

// A copy with a NUL behind it.
char* copy_string(std::string_view text);

// The run's one object of a type, made at its first use: the home of a module's tables and containers.
template <class State>
State& run_state() {
  static thread_local State* state = nullptr;
  if (!state) state = alloc_record<State>();
  return *state;
}

inline thread_local uintptr_t stack_limit = 0;

[[noreturn]] void stack_exhausted();

// Heads every function that recurses as deep as the program nests. Ends the run before the stack does.
inline void check_stack() {
  if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < stack_limit) stack_exhausted();
}

}  // namespace fe
