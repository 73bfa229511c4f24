#pragma once
#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <string>
#include <thread>

// Threads, and what they wait for. Compiles run on their caller's thread and need none of this.
namespace kiv {

// Lets one thread through for each post. While nobody waits, it remembers a single post.
class Semaphore {
 public:
  void wait();
  void post();

 private:
  std::mutex mutex_;
  std::condition_variable posted_;
  int state_ = 0;    // 1: a post is pending; below 0: so many threads wait
  int passing_ = 0;  // threads that were let through and haven't noticed yet
};

// A lock that its holder can wait in until another holder notifies it. The holder of a recursive monitor may
// lock it again, and unlocks it as often.
class Monitor {
 public:
  explicit Monitor(bool recursive = false) : recursive_(recursive) {}

  void lock();
  void unlock();

  // For the holder alone. `wait` lets go of the lock meanwhile, however often it is held.
  void wait();
  void notify();  // the thread that began to wait last
  void notifyAll();

 private:
  struct Waiter {
    Waiter* next;
    bool notified;
  };

  void acquire(std::unique_lock<std::mutex>& state, unsigned count);
  void release();

  const bool recursive_;
  std::mutex state_;  // guards all below; nobody holds it for long
  std::condition_variable released_, notified_;
  std::thread::id owner_;
  unsigned count_ = 0;  // how often the owner holds the lock
  Waiter* waiters_ = nullptr;
};

using ScopedLock = std::lock_guard<Monitor>;

// A thread that does the work of `run`. It must not be destroyed while it works.
class Thread {
 public:
  enum State { Created = 0, Initialized = 1, Runnable = 2, Finished = 4, Failed = 5 };

  // Creates the thread, which waits for `start`. A stack size of 0 means the system's default.
  explicit Thread(std::string name, size_t stackSize = 0);
  virtual ~Thread();
  Thread(const Thread&) = delete;
  Thread& operator=(const Thread&) = delete;

  // Describes the thread that loads the library.
  static bool init();
  // The calling thread's object; null when it has none.
  static Thread* current();

  // Begins the work; false when the thread isn't waiting for that.
  bool start(void* argument);
  // Wakes a thread that waits for `start`, which then ends without doing its work.
  void resume();

  virtual bool isHostThread() const { return false; }
  State state() const { return state_; }
  const std::string& name() const { return name_; }
  void* stackTop() const { return stackTop_; }
  size_t stackSize() const { return stackSize_; }

 protected:
  struct HostTag {};
  explicit Thread(HostTag);  // describes the calling thread

  virtual void run(void* argument) = 0;

 private:
  bool createOsThread(size_t stackSize);
  static void* entry(void* thread);
  void main();
  void setCurrent();

  const std::string name_;
  std::atomic<State> state_ = Created;
  void* argument_ = nullptr;
  void* stackTop_ = nullptr;
  size_t stackSize_ = 0;
  pthread_t handle_ = {};
  bool ownsThread_ = false;
  Semaphore created_;
  Monitor monitor_;
};

// A thread that the library didn't start.
class HostThread : public Thread {
 public:
  HostThread() : Thread(HostTag()) {}
  bool isHostThread() const override { return true; }

 private:
  void run(void*) override {}
};

}  // namespace kiv
