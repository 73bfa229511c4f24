// Maps the library's code and variables at once when it is loaded. The initialisers and the first compile
// come through most of its pages, and to fault them in one by one takes several times as long.
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

// The linker's marks.
extern "C" {
extern __attribute__((visibility("hidden"))) char __ehdr_start[], etext[], __bss_start[], end[];
}

namespace kcl {
namespace {

void populate(const char* first, const char* last, int advice) {
  constexpr uintptr_t kPageSize = 4096;
  const uintptr_t start = reinterpret_cast<uintptr_t>(first) & ~(kPageSize - 1);
  // Linux before 5.14 doesn't know the advice, and goes on as ever.
  madvise(reinterpret_cast<void*>(start), reinterpret_cast<uintptr_t>(last) - start, advice);
}

// Runs before the static objects' constructors.
__attribute__((constructor(101))) void mapLibrary() {
  populate(__ehdr_start, etext, MADV_POPULATE_READ);
  populate(__bss_start, end, MADV_POPULATE_WRITE);
  // Once malloc has seen a large block freed, it keeps as much for later ones. Before, it gives a few pages
  // back to the system at the end of each compile, and all threads of the process wait for that.
  void* volatile block = std::malloc(8 << 20);
  std::free(block);
}

}  // namespace
}  // namespace kcl
