#include "frame/os.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "frame/threads.h"
#include "source_path.h"

namespace kiv {
namespace {

// ---- Divisions that fault ----

TEST(DivisionFault, InstructionLengths) {
  const std::vector<uint8_t> divisions[] = {
      {0xF7, 0xF1},                                   // div ecx
      {0xF6, 0x33},                                   // div byte [rbx]
      {0x48, 0xF7, 0x7D, 0x08},                       // idiv qword [rbp+8]
      {0x66, 0xF7, 0x34, 0x24},                       // div word [rsp]
      {0x66, 0x41, 0xF7, 0xB4, 0x24, 0x01, 0, 0, 0},  // div word [r12+1]
      {0xF7, 0x3D, 0x10, 0, 0, 0},                    // idiv dword [rip+16]
      {0xF7, 0x3C, 0x25, 0x00, 0x10, 0, 0},           // idiv dword [4096]
      {0xF7, 0x7C, 0x8D, 0x04},                       // idiv dword [rbp+rcx*4+4]
  };
  for (const std::vector<uint8_t>& bytes : divisions) {
    const uint8_t* at = bytes.data();
    EXPECT_TRUE(Os::skipIDIV(at));
    EXPECT_EQ(at, bytes.data() + bytes.size()) << "after " << int(bytes[0]) << ' ' << int(bytes[1]);
  }
  const uint8_t multiply[] = {0x0F, 0xAF, 0xC1};
  const uint8_t* at = multiply;
  EXPECT_FALSE(Os::skipIDIV(at));
  EXPECT_EQ(at, multiply);
}

uint32_t divideByZero() {
  uint32_t quotient = 42, remainder = 0, zero = 0;
  asm volatile("divl %2" : "+a"(quotient), "+d"(remainder) : "r"(zero) : "cc");
  return quotient;
}

// Puts the library's handler in front of another action.
class DivisionFaultHandler : public testing::Test {
 protected:
  void standBefore(void (*action)(int)) {
    Os::tearDown();
    signal(SIGFPE, action);
    ASSERT_TRUE(Os::init());
  }
  void SetUp() override {
    Os::tearDown();
    sigaction(SIGFPE, nullptr, &original_);
  }
  void TearDown() override {
    Os::tearDown();
    sigaction(SIGFPE, &original_, nullptr);
    Os::init();
  }

 private:
  struct sigaction original_;
};

TEST_F(DivisionFaultHandler, StepsOverADivisionThatNobodyElseHandles) {
  standBefore(SIG_DFL);
  EXPECT_EQ(divideByZero(), 42u);
}

TEST_F(DivisionFaultHandler, LeavesOtherSignalsAlone) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  standBefore(SIG_DFL);
  EXPECT_EXIT(raise(SIGFPE), testing::KilledBySignal(SIGFPE), "Unhandled signal in divisionErrorHandler");
}

TEST_F(DivisionFaultHandler, IgnoresOnlyWhatCanBeIgnored) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  standBefore(SIG_IGN);
  EXPECT_EQ(raise(SIGFPE), 0);
  EXPECT_EXIT(divideByZero(), testing::KilledBySignal(SIGFPE), "");
}

int handled = 0;

TEST_F(DivisionFaultHandler, GivesWayToTheProcessesOwnHandler) {
  handled = 0;
  standBefore([](int) { ++handled; });
  raise(SIGFPE);
  raise(SIGFPE);
  EXPECT_EQ(handled, 2);
  Os::tearDown();
  raise(SIGFPE);
  EXPECT_EQ(handled, 3);
}

// ---- Libraries ----

TEST(Libraries, AreFoundBySeveralSpellings) {
  const std::filesystem::path library = buildPath("tests/api/libphase_library.so");
  const std::filesystem::path here = std::filesystem::current_path();
  std::filesystem::current_path(library.parent_path());
  const std::string folder = library.parent_path().string() + "/";
  for (const std::string& path : {library.string(), folder + "phase_library", folder + "phase_library.dll",
                                  std::string("libphase_library.so"), std::string("phase_library")}) {
    void* handle = Os::loadLibrary(path);
    ASSERT_NE(handle, nullptr) << path;
    EXPECT_NE(Os::getSymbol(handle, "kclLoader_OnLoad"), nullptr);
    EXPECT_EQ(Os::getSymbol(handle, "no_such_symbol"), nullptr);
    Os::unloadLibrary(handle);
  }
  std::filesystem::current_path(here);
  for (const char* path : {"", "/", "no_such_library", "/no/such/library.so"})
    EXPECT_EQ(Os::loadLibrary(path), nullptr) << path;
}

// ---- Files ----

class TempFiles : public testing::Test {
 protected:
  void SetUp() override { ASSERT_NE(name_, ""); }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  const std::string name_ = Os::getTempFileName();
  const std::string folder_ = std::filesystem::path(name_).parent_path();
};

TEST_F(TempFiles, LieInAPrivateDirectory) {
  struct stat status;
  ASSERT_EQ(stat(folder_.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0700u);
  EXPECT_EQ(status.st_uid, geteuid());

  const std::string other = Os::getTempFileName();
  EXPECT_NE(other, name_);
  std::ofstream(name_ + ".cl") << "text";
  std::ofstream(name_ + ".log") << "text";
  Os::removeTempFiles(name_);
  EXPECT_FALSE(Os::pathExists(folder_));
  EXPECT_TRUE(Os::pathExists(std::filesystem::path(other).parent_path()));
  Os::removeTempFiles(other);
  Os::removeTempFiles("");
}

TEST_F(TempFiles, FollowTheEnvironment) {
  const std::string temp = Os::getEnvironment("TEMP"), tmp = Os::getEnvironment("TMP");
  unsetenv("TEMP");
  unsetenv("TMP");
  EXPECT_EQ(Os::getTempPath(), "/tmp");
  setenv("TMP", folder_.c_str(), 1);
  EXPECT_EQ(Os::getTempPath(), folder_);
  EXPECT_EQ(Os::getTempFileName().find(folder_ + "/"), 0u);
  setenv("TEMP", "/no/such/directory", 1);
  EXPECT_EQ(Os::getTempFileName(), "");
  temp.empty() ? unsetenv("TEMP") : setenv("TEMP", temp.c_str(), 1);
  tmp.empty() ? unsetenv("TMP") : setenv("TMP", tmp.c_str(), 1);
}

TEST_F(TempFiles, DirectoriesAreMadeAndRemovedWithTheirParents) {
  const std::string deep = folder_ + "/a/b/c";
  EXPECT_TRUE(Os::createPath(deep));
  EXPECT_TRUE(Os::createPath(deep));
  EXPECT_TRUE(Os::pathExists(deep));

  const std::string file = folder_ + "/file";
  std::ofstream(file) << "text";
  EXPECT_FALSE(Os::pathExists(file));
  EXPECT_FALSE(Os::createPath(file + "/b"));

  EXPECT_TRUE(Os::removePath(deep));
  EXPECT_FALSE(Os::pathExists(folder_ + "/a"));
  EXPECT_TRUE(Os::pathExists(folder_));
  EXPECT_FALSE(Os::removePath(deep));
  EXPECT_TRUE(Os::unlink(file));
  EXPECT_FALSE(Os::unlink(file));
}

// ---- Memory ----

TEST(Memory, CanBeReservedAndOpenedLater) {
  const size_t size = 4 * Os::pageSize();
  auto* memory = static_cast<char*>(Os::reserveMemory(size, Os::MEM_PROT_NONE));
  ASSERT_NE(memory, nullptr);
  EXPECT_TRUE(Os::protectMemory(memory, size, Os::MEM_PROT_RW));
  memory[size - 1] = 1;
  EXPECT_TRUE(Os::releaseMemory(memory, size));
  EXPECT_EQ(Os::reserveMemory(SIZE_MAX / 2, Os::MEM_PROT_RW), nullptr);
}

// ---- Threads ----

TEST(Threads, ASemaphoreRemembersOnePost) {
  Semaphore semaphore;
  semaphore.post();
  semaphore.post();
  semaphore.wait();
  std::atomic<bool> passed = false;
  std::thread waiter([&] {
    semaphore.wait();
    passed = true;
  });
  Os::sleep(20);
  EXPECT_FALSE(passed);
  semaphore.post();
  waiter.join();
}

// Adds to a number that the monitor guards, then waits to be told to end.
class Worker : public Thread {
 public:
  Worker(Monitor& monitor, int& sum) : Thread("worker", 1 << 20), monitor_(monitor), sum_(sum) {}

 private:
  void run(void* argument) override {
    for (int i = 0; i < 1000; ++i) {
      ScopedLock once(monitor_), again(monitor_);
      sum_ += *static_cast<int*>(argument);
    }
    ScopedLock lock(monitor_);
    ++sum_;
    monitor_.wait();
  }

  Monitor& monitor_;
  int& sum_;
};

TEST(Threads, ShareAMonitor) {
  Monitor monitor(true);
  int sum = 0, step = 2;
  Worker first(monitor, sum), second(monitor, sum), idle(monitor, sum);
  EXPECT_EQ(first.state(), Thread::Initialized);
  EXPECT_TRUE(first.start(&step));
  EXPECT_FALSE(first.start(&step));
  EXPECT_TRUE(second.start(&step));
  for (bool ready = false; !ready; Os::sleep(1)) {
    ScopedLock lock(monitor);
    ready = sum == 4002;  // both wait now
    if (ready) monitor.notifyAll();
  }
  while (first.state() != Thread::Finished || second.state() != Thread::Finished) Os::sleep(1);
}

TEST(Threads, WithoutRoomForAStackFail) {
  struct Idle : Thread {
    Idle() : Thread("idle", 1) {}
    void run(void*) override {}
  } thread;
  EXPECT_EQ(thread.state(), Thread::Failed);
  EXPECT_FALSE(thread.start(nullptr));
}

TEST(Threads, TheLoadingThreadHasAnObject) {
  Thread* host = Thread::current();
  ASSERT_NE(host, nullptr);
  EXPECT_TRUE(host->isHostThread());
  EXPECT_FALSE(host->start(nullptr));
  EXPECT_EQ(host->state(), Thread::Runnable);
  std::thread([] { EXPECT_EQ(Thread::current(), nullptr); }).join();
}

}  // namespace
}  // namespace kiv
