// Static objects, ours and LLVM's, live until the library is unloaded. At the end of the process nobody
// destroys them: the host's handlers for its exit, and threads that it leaves running, may still compile.
#include "support/unloading.h"

#include <cxxabi.h>
#include <semaphore.h>

#include <atomic>
#include <cstdlib>

using Destructor = void (*)(void*);

// The linker lets the library's static objects come here with their destructors.
extern "C" {
[[gnu::weak]] int __real___cxa_atexit(Destructor destroy, void* object, void* library);
int __wrap___cxa_atexit(Destructor destroy, void* object, void* library);
// The leak checker's, if there is one.
[[gnu::weak]] void __lsan_ignore_object(const void* object);
}

namespace kcl {
namespace {

struct StaticObject {
  Destructor destroy;
  void* object;
  StaticObject* older;
};
std::atomic<StaticObject*> newest;

// Posted when the process exits. The semaphore is never freed, and the C library posts it: neither goes away
// with this one.
std::atomic<sem_t*> exitMark;

// Its priority puts it behind all other destructors of the library.
__attribute__((destructor(101))) void destroyStaticObjects() {
  if (isProcessEnding()) return;
  while (StaticObject* const last = newest.load()) {
    newest = last->older;
    last->destroy(last->object);
    std::free(last);
  }
}

}  // namespace

void watchForExit() {
  [[maybe_unused]] static const bool watches = [] {
    auto* mark = static_cast<sem_t*>(std::malloc(sizeof(sem_t)));
    if (!mark) return false;
    sem_init(mark, 0, 0);
    if (__lsan_ignore_object) __lsan_ignore_object(mark);  // only the C library knows it in the end
    exitMark = mark;
    const auto post = reinterpret_cast<Destructor>(reinterpret_cast<void (*)()>(sem_post));
    // In the name of a library that is never unloaded.
    return (__real___cxa_atexit ? __real___cxa_atexit : abi::__cxa_atexit)(post, mark, mark) == 0;
  }();
}

bool isProcessEnding() {
  int posts = 0;
  sem_t* const mark = exitMark;
  return mark && sem_getvalue(mark, &posts) == 0 && posts > 0;
}

}  // namespace kcl

int __wrap___cxa_atexit(Destructor destroy, void* object, void* library) {
  if (!library) return __real___cxa_atexit(destroy, object, library);
  auto* added = static_cast<kcl::StaticObject*>(std::malloc(sizeof(kcl::StaticObject)));
  if (!added) return -1;  // never destroyed
  *added = {destroy, object, kcl::newest.load()};
  while (!kcl::newest.compare_exchange_weak(added->older, added)) continue;
  return 0;
}
