#include "frame/threads.h"

#include <csignal>
#include <utility>

#include "frame/os.h"

namespace kiv {

// ---- Semaphore ----

void Semaphore::wait() {
  std::unique_lock lock(mutex_);
  if (state_-- > 0) return;
  posted_.wait(lock, [this] { return passing_ > 0; });
  --passing_;
}

void Semaphore::post() {
  std::lock_guard lock(mutex_);
  if (state_ > 0) return;
  if (state_++ == 0) return;
  ++passing_;
  posted_.notify_one();
}

// ---- Monitor ----

void Monitor::acquire(std::unique_lock<std::mutex>& state, unsigned count) {
  released_.wait(state, [this] { return count_ == 0; });
  owner_ = std::this_thread::get_id();
  count_ = count;
}

void Monitor::release() {
  owner_ = {};
  count_ = 0;
  released_.notify_one();
}

void Monitor::lock() {
  std::unique_lock state(state_);
  if (recursive_ && owner_ == std::this_thread::get_id())
    ++count_;
  else
    acquire(state, 1);
}

void Monitor::unlock() {
  std::lock_guard state(state_);
  if (count_ > 1)
    --count_;
  else
    release();
}

void Monitor::wait() {
  std::unique_lock state(state_);
  Waiter self{waiters_, false};
  waiters_ = &self;
  unsigned count = count_;
  release();
  notified_.wait(state, [&self] { return self.notified; });
  acquire(state, count);
}

void Monitor::notify() {
  std::lock_guard state(state_);
  if (!waiters_) return;
  waiters_->notified = true;
  waiters_ = waiters_->next;
  notified_.notify_all();
}

void Monitor::notifyAll() {
  std::lock_guard state(state_);
  for (; waiters_; waiters_ = waiters_->next) waiters_->notified = true;
  notified_.notify_all();
}

// ---- Thread ----

namespace details {
thread_local Thread* thread_ = nullptr;
}

bool Thread::init() {
  static HostThread loadingThread;
  return true;
}

Thread* Thread::current() { return details::thread_; }

void Thread::setCurrent() {
  details::thread_ = this;
  Os::currentStackInfo(stackTop_, stackSize_);
}

Thread::Thread(HostTag) : name_("HostThread"), state_(Runnable) { setCurrent(); }

// The guard comes on top of the stack that was asked for.
bool Thread::createOsThread(size_t stackSize) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  size_t guardSize = 0;
  int error = pthread_attr_getguardsize(&attributes, &guardSize);
  if (error == 0 && stackSize != 0) error = pthread_attr_setstacksize(&attributes, stackSize + guardSize);
  if (error == 0) error = pthread_create(&handle_, &attributes, entry, this);
  pthread_attr_destroy(&attributes);
  return error == 0;
}

Thread::Thread(std::string name, size_t stackSize) : name_(std::move(name)) {
  ownsThread_ = createOsThread(stackSize);
  if (ownsThread_)
    created_.wait();
  else
    state_ = Failed;
}

Thread::~Thread() {
  if (details::thread_ == this) details::thread_ = nullptr;
  if (!ownsThread_) return;
  resume();
  pthread_join(handle_, nullptr);
}

void* Thread::entry(void* thread) {
  // Signals are the host's business, but for the fault that a division raises in the thread itself.
  sigset_t blocked;
  sigfillset(&blocked);
  sigdelset(&blocked, SIGFPE);
  pthread_sigmask(SIG_SETMASK, &blocked, nullptr);
  static_cast<Thread*>(thread)->main();
  return nullptr;
}

void Thread::main() {
  setCurrent();
  {
    ScopedLock lock(monitor_);
    state_ = Initialized;
    created_.post();
    monitor_.wait();
    if (state_ == Initialized) state_ = Finished;  // resumed without work
  }
  if (state_ == Runnable) run(argument_);
  state_ = Finished;
}

void Thread::resume() {
  ScopedLock lock(monitor_);
  monitor_.notify();
}

bool Thread::start(void* argument) {
  ScopedLock lock(monitor_);
  if (state_ != Initialized) return false;
  argument_ = argument;
  state_ = Runnable;
  monitor_.notify();
  return true;
}

}  // namespace kiv
