// A blocking call on a thread with a large stack, which can hand work back to the thread that waits.
#include "support/large_stack.h"

#include <locale.h>
#include <pthread.h>
#include <signal.h>

#include <condition_variable>
#include <exception>
#include <mutex>
#include <new>
#include <utility>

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

// What the two threads share. Only one of them works at any time.
struct Call {
  explicit Call(const std::function<void()>& body) : body(body) {}

  const std::function<void()>& body;
  std::mutex mutex;
  std::condition_variable changed;
  const std::function<void()>* request = nullptr;  // for the waiting thread to run
  bool finished = false;
  std::exception_ptr failure;  // of the request, and in the end of the body
};

thread_local Call* currentCall = nullptr;

void* runBody(void* argument) {
  Call& call = *static_cast<Call*>(argument);
  currentCall = &call;
  const DefaultFloatEnvironment floats;
  const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);  // takes no memory
  uselocale(plain);
  std::exception_ptr failure = failureOf(call.body);
  uselocale(LC_GLOBAL_LOCALE);
  freelocale(plain);

  const std::lock_guard lock(call.mutex);
  call.failure = std::move(failure);
  call.finished = true;
  call.changed.notify_one();
  return nullptr;
}

pthread_t startThread(Call& call) {
  // Faults stay open: a blocked one would end the process without its handlers.
  sigset_t blocked;
  sigfillset(&blocked);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) sigdelset(&blocked, fault);
  sigset_t callers;
  pthread_sigmask(SIG_SETMASK, &blocked, &callers);

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kLargeStackSize);
  pthread_t thread;
  const int error = pthread_create(&thread, &attributes, runBody, &call);
  pthread_attr_destroy(&attributes);

  pthread_sigmask(SIG_SETMASK, &callers, nullptr);
  if (error) throw std::bad_alloc();
  return thread;
}

void serveRequests(Call& call) {
  std::unique_lock lock(call.mutex);
  for (;;) {
    call.changed.wait(lock, [&] { return call.finished || call.request; });
    if (call.finished) return;
    call.failure = failureOf([&] { runOnCallersThread(*call.request); });
    call.request = nullptr;
    call.changed.notify_one();
  }
}

}  // namespace

void runOnLargeStack(const std::function<void()>& body) {
  Call call(body);
  int cancelState;  // the body works on this thread's stack, which must not be unwound meanwhile
  const pthread_t thread = startThread(call);
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancelState);
  serveRequests(call);
  pthread_join(thread, nullptr);
  pthread_setcancelstate(cancelState, nullptr);
  if (call.failure) std::rethrow_exception(call.failure);
}

void runOnCallersThread(const std::function<void()>& body) {
  if (!currentCall) return body();
  Call& call = *currentCall;
  std::unique_lock lock(call.mutex);
  call.request = &body;
  call.changed.notify_one();
  call.changed.wait(lock, [&] { return !call.request; });
  if (call.failure) std::rethrow_exception(std::exchange(call.failure, nullptr));
}

}  // namespace kcl
