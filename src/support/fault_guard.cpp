#include "support/fault_guard.h"

#include <pthread.h>
#include <setjmp.h>
#include <signal.h>

#include <memory>
#include <mutex>

#include "support/signals.h"

namespace kcl {
namespace {

// Where each thread's body is left. Unlike a `thread_local` variable, a handler may ask for it on any thread.
class WaysOut {
 public:
  WaysOut() : isThere_(pthread_key_create(&key_, nullptr) == 0) {}
  ~WaysOut() {
    if (isThere_) pthread_key_delete(key_);
  }
  sigjmp_buf* get() const { return isThere_ ? static_cast<sigjmp_buf*>(pthread_getspecific(key_)) : nullptr; }
  void set(const sigjmp_buf* place) const {
    if (isThere_) pthread_setspecific(key_, place);
  }

 private:
  pthread_key_t key_;
  const bool isThere_;
} waysOut;

struct Fault {
  int signal;
  bool isOurs = false;             // the handler is installed
  struct sigaction previous = {};  // the process's own action
};
Fault faults[] = {{SIGSEGV}, {SIGBUS}, {SIGILL}};
std::mutex mutex;
int guards = 0;

void handle(int signal, siginfo_t* info, void* context) {
  const bool wasSent = info->si_code <= 0;
  if (sigjmp_buf* place = wasSent ? nullptr : waysOut.get()) siglongjmp(*place, 1);
  for (const Fault& fault : faults) {
    if (fault.signal != signal) continue;
    const auto handler = fault.previous.sa_handler;
    if (handler == SIG_IGN && wasSent) return;
    if (handler == SIG_DFL || handler == SIG_IGN) break;
    if (fault.previous.sa_flags & SA_RESETHAND) ::signal(signal, SIG_DFL);  // it is called once
    return callHandler(fault.previous, signal, info, context);
  }
  // The fault comes again and ends the process, or the signal stays pending until this handler returns.
  ::signal(signal, SIG_DFL);
  if (wasSent) raise(signal);
}

class HandlerScope {
 public:
  HandlerScope() {
    const std::lock_guard<std::mutex> lock(mutex);
    if (guards++ != 0) return;
    struct sigaction action = {};
    action.sa_sigaction = handle;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    sigfillset(&action.sa_mask);
    for (Fault& fault : faults) {
      // Other threads may fault as soon as the handler is there, and want the process's own.
      if (!fault.isOurs)
        fault.isOurs = sigaction(fault.signal, nullptr, &fault.previous) == 0 &&
                       sigaction(fault.signal, &action, nullptr) == 0;
    }
  }
  ~HandlerScope() {
    const std::lock_guard<std::mutex> lock(mutex);
    if (--guards != 0) return;
    struct sigaction current;
    for (Fault& fault : faults) {
      // A handler that was installed after ours may pass signals on to it: then ours stays.
      if (!fault.isOurs || sigaction(fault.signal, nullptr, &current) != 0 || current.sa_sigaction != handle)
        continue;
      fault.isOurs = sigaction(fault.signal, &fault.previous, nullptr) != 0;
    }
  }
};

// A body that recurses without end leaves no room for a handler on its own stack.
class AlternateStack {
 public:
  AlternateStack() : memory_(new char[kSize]) {
    stack_t stack = {};
    stack.ss_sp = memory_.get();
    stack.ss_size = kSize;
    sigaltstack(&stack, &callers_);
  }
  ~AlternateStack() { sigaltstack(&callers_, nullptr); }

 private:
  static constexpr size_t kSize = 64 << 10;
  const std::unique_ptr<char[]> memory_;
  stack_t callers_;
};

class WayOut {
 public:
  explicit WayOut(const sigjmp_buf* place) : outer_(waysOut.get()) { waysOut.set(place); }
  ~WayOut() { waysOut.set(outer_); }

 private:
  const sigjmp_buf* const outer_;
};

}  // namespace

bool runGuarded(const std::function<void()>& body) {
  const HandlerScope handlers;
  const AlternateStack stack;
  sigjmp_buf place;
  const WayOut scope(&place);
  if (sigsetjmp(place, 1) != 0) return false;
  body();
  return true;
}

}  // namespace kcl
