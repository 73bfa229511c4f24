#include "failing_new.h"

#include <cstdlib>
#include <new>

thread_local CppMemory cppMemory;

void* operator new(std::size_t size) {
  if (++cppMemory.requests == cppMemory.failAt) throw std::bad_alloc();
  void* memory = std::malloc(size != 0 ? size : 1);
  if (!memory) throw std::bad_alloc();
  ++cppMemory.live;
  return memory;
}

// Who asks this way can do without.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  void* memory = std::malloc(size != 0 ? size : 1);
  if (memory) ++cppMemory.live;
  return memory;
}

void operator delete(void* memory) noexcept {
  if (memory) --cppMemory.live;
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }
