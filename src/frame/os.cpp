#include "frame/os.h"

#include <dlfcn.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "support/text.h"

// The services of the operating system, as Linux has them.
namespace kiv {

namespace Os {
namespace {

constexpr uint64_t nanosPerSecond = 1'000'000'000;

uint64_t toNanos(const timespec& time) { return time.tv_sec * nanosPerSecond + time.tv_nsec; }

// "dir/foo.dll" and "dir/foo" become "dir/libfoo.so".
std::string systemSpelling(const std::string& path) {
  size_t file = path.rfind('/') + 1;  // npos + 1 is 0
  std::string name = path.substr(file);
  size_t dot = name.rfind('.');
  if (dot != name.npos && dot != 0) name.resize(dot);
  if (!kcl::startsWith(name, libraryPrefix())) name.insert(0, libraryPrefix());
  return path.substr(0, file) + name + libraryExtension();
}

void* loadLibrary_(const std::string& path) { return dlopen(path.c_str(), RTLD_LAZY); }

int protectionBits(MemProt protection) {
  constexpr int bits[] = {PROT_NONE, PROT_READ, PROT_READ | PROT_WRITE, PROT_READ | PROT_WRITE | PROT_EXEC};
  return bits[protection];
}

}  // namespace

// ---- Libraries ----

void* loadLibrary(const std::string& path) {
  if (path.empty()) return nullptr;
  if (void* library = loadLibrary_(path)) return library;
  std::string spelling = systemSpelling(path);
  if (void* library = loadLibrary_(spelling)) return library;
  return spelling.find('/') == spelling.npos ? loadLibrary("./" + path) : nullptr;
}

void* getSymbol(void* library, const char* name) { return dlsym(library, name); }
void unloadLibrary(void* library) { dlclose(library); }

// ---- Memory ----

size_t pageSize() { return static_cast<size_t>(sysconf(_SC_PAGESIZE)); }

void* reserveMemory(size_t size, MemProt protection) {
  void* memory = mmap(nullptr, size, protectionBits(protection), MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}

bool releaseMemory(void* address, size_t size) { return munmap(address, size) == 0; }

bool protectMemory(void* address, size_t size, MemProt protection) {
  return mprotect(address, size, protectionBits(protection)) == 0;
}

// ---- Time ----

uint64_t timeNanos() {
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  return toNanos(time);
}

void sleep(uint32_t milliseconds) {
  timespec time = {milliseconds / 1000, milliseconds % 1000 * 1'000'000};
  nanosleep(&time, nullptr);
}

// ---- Threads ----

void currentStackInfo(void*& top, size_t& size) {
  top = nullptr;
  size = 0;
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
  void* lowest = nullptr;
  if (pthread_attr_getstack(&attributes, &lowest, &size) == 0) top = static_cast<char*>(lowest) + size;
  pthread_attr_destroy(&attributes);
}

// ---- Files and environment ----

bool pathExists(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

bool createPath(const std::string& path) {
  for (size_t end = path.find('/');; end = path.find('/', end + 1)) {
    std::string directory = path.substr(0, end);
    // Somebody else may create the same directory at the same time.
    if (!directory.empty() && mkdir(directory.c_str(), 0775) != 0 && !pathExists(directory)) return false;
    if (end == path.npos) return true;
  }
}

bool removePath(const std::string& path) {
  bool removed = false;
  for (std::string directory = path;; directory.resize(directory.rfind('/'))) {
    if (!directory.empty() && rmdir(directory.c_str()) != 0) return removed;
    removed = true;
    if (directory.find('/') == directory.npos) return true;
  }
}

bool unlink(const std::string& path) { return ::unlink(path.c_str()) == 0; }

std::string getEnvironment(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string getTempPath() {
  for (const char* name : {"TEMP", "TMP"})
    if (std::string path = getEnvironment(name); !path.empty()) return path;
  return "/tmp";
}

std::string getTempFileName() {
  std::string directory = getTempPath() + "/OCLXXXXXX";
  return mkdtemp(directory.data()) ? directory + "/OCL" : "";
}

void removeTempFiles(const std::string& name) {
  const std::filesystem::path group = name;
  const std::string prefix = group.filename();
  if (prefix.empty()) return;
  std::error_code error;
  std::filesystem::directory_iterator file(group.parent_path(), error), end;
  for (; !error && file != end; file.increment(error))
    if (file->path().filename().string().compare(0, prefix.size(), prefix) == 0) unlink(file->path());
  rmdir(group.parent_path().c_str());
}

}  // namespace Os
}  // namespace kiv
