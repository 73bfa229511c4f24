// Blocking calls on a thread with a large stack, which can hand work back to the thread that waits.
#include "support/large_stack.h"

#include <locale.h>
#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <sys/mman.h>

#include <atomic>
#include <exception>
#include <memory>
#include <new>
#include <utility>

#include "support/cancellation.h"
#include "support/float_environment.h"

namespace kcl {
namespace {

std::exception_ptr failureOf(const std::function<void()>& body) {
  try {
    body();
    return nullptr;
  } catch (...) {
    return std::current_exception();
  }
}

class Semaphore {
 public:
  Semaphore() { sem_init(&semaphore_, 0, 0); }
  ~Semaphore() { sem_destroy(&semaphore_); }
  void post() { sem_post(&semaphore_); }
  void wait() {
    while (sem_wait(&semaphore_) != 0) continue;  // a signal of the host's
  }

 private:
  sem_t semaphore_;
};

// Stacks that wait for their next thread. The C library would unmap such large ones again, which holds up all
// threads of the process, and give each thread new pages.
std::atomic<char*> idleStacks[32];

class Stack {
 public:
  Stack();
  ~Stack();

  char* start() const { return memory_ + kGuardSize; }

 private:
  static constexpr size_t kGuardSize = 4096;
  static constexpr size_t kSize = kGuardSize + kLargeStackSize;
  static constexpr size_t kKeptPages = 256 << 10;  // what most programs need

  static void unmap(char* memory) {
    if (memory) munmap(memory, kSize);
  }
  // When the library is unloaded.
  __attribute__((destructor)) static void unmapIdle() {
    for (std::atomic<char*>& idle : idleStacks) unmap(idle.exchange(nullptr));
  }

  char* memory_ = nullptr;
};

Stack::Stack() {
  for (std::atomic<char*>& idle : idleStacks) {
    if ((memory_ = idle.exchange(nullptr))) return;
  }
  const int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK;
  void* const memory = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, flags, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  memory_ = static_cast<char*>(memory);
  if (mprotect(memory_, kGuardSize, PROT_NONE) != 0) {
    unmap(memory_);
    throw std::bad_alloc();
  }
  madvise(start(), kLargeStackSize, MADV_NOHUGEPAGE);
}

Stack::~Stack() {
  madvise(start(), kLargeStackSize - kKeptPages, MADV_DONTNEED);
  for (std::atomic<char*>& idle : idleStacks) {
    char* none = nullptr;
    if (idle.compare_exchange_strong(none, memory_)) return;
  }
  unmap(memory_);
}

// It and its owner take turns: one works while the other waits.
class LargeStackThread {
 public:
  LargeStackThread();
  ~LargeStackThread();

  void run(const std::function<void()>& body);
  // For the thread itself.
  void runOnOwnersThread(const std::function<void()>& body);

 private:
  static void* start(void* thread);
  void serve();
  void rethrow() {
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

  const CancellationGuard guard_;  // the thread works on the stack of its owner, who waits
  Semaphore threadsTurn_, ownersTurn_;
  const std::function<void()>* body_ = nullptr;     // null ends the thread
  const std::function<void()>* request_ = nullptr;  // for the owner to run
  std::exception_ptr failure_;                      // of what ran last
  const Stack stack_;
  pthread_t thread_;
};

thread_local LargeStackThread* current = nullptr;
thread_local LargeStackThread* kept = nullptr;  // for the next body, while none runs
thread_local int openScopes = 0;

void* LargeStackThread::start(void* thread) {
  current = static_cast<LargeStackThread*>(thread);
  const DefaultFloatEnvironment floats;
  const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);  // takes no memory
  uselocale(plain);
  current->serve();
  uselocale(LC_GLOBAL_LOCALE);
  freelocale(plain);
  return nullptr;
}

LargeStackThread::LargeStackThread() {
  // Faults stay open: a blocked one would end the process without its handlers.
  sigset_t blocked;
  sigfillset(&blocked);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) sigdelset(&blocked, fault);
  sigset_t callers;
  pthread_sigmask(SIG_SETMASK, &blocked, &callers);

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstack(&attributes, stack_.start(), kLargeStackSize);
  const int error = pthread_create(&thread_, &attributes, start, this);
  pthread_attr_destroy(&attributes);

  pthread_sigmask(SIG_SETMASK, &callers, nullptr);
  if (error) throw std::bad_alloc();
}

LargeStackThread::~LargeStackThread() {
  body_ = nullptr;
  threadsTurn_.post();
  pthread_join(thread_, nullptr);
}

void LargeStackThread::serve() {
  for (threadsTurn_.wait(); body_; threadsTurn_.wait()) {
    failure_ = failureOf(*body_);
    ownersTurn_.post();
  }
}

void LargeStackThread::run(const std::function<void()>& body) {
  body_ = &body;
  threadsTurn_.post();
  for (ownersTurn_.wait(); request_; ownersTurn_.wait()) {
    failure_ = failureOf([&] { runOnCallersThread(*request_); });
    request_ = nullptr;
    threadsTurn_.post();
  }
  rethrow();
}

void LargeStackThread::runOnOwnersThread(const std::function<void()>& body) {
  request_ = &body;
  ownersTurn_.post();
  threadsTurn_.wait();
  rethrow();
}

}  // namespace

void runOnLargeStack(const std::function<void()>& body) {
  if (current) return body();
  std::unique_ptr<LargeStackThread> thread(std::exchange(kept, nullptr));
  if (!thread) thread = std::make_unique<LargeStackThread>();
  thread->run(body);
  if (openScopes != 0 && !kept) kept = thread.release();
}

void runOnNewThread(const std::function<void()>& body) { LargeStackThread().run(body); }

void runOnCallersThread(const std::function<void()>& body) {
  current ? current->runOnOwnersThread(body) : body();
}

LargeStackScope::LargeStackScope() { ++openScopes; }

LargeStackScope::~LargeStackScope() {
  if (--openScopes == 0) delete std::exchange(kept, nullptr);
}

}  // namespace kcl
