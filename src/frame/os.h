#pragma once
#include <cstddef>
#include <cstdint>
#include <string>

namespace kiv {

// What the library needs of the operating system.
namespace Os {

// ---- Start and end of the library ----

// Run when the library is loaded and unloaded. From `init` to `tearDown`, an integer division that faults
// anywhere in the process is stepped over, unless the process had its own handler for SIGFPE: then that one
// decides. `init` is false when the handler can't be installed.
bool init();
void tearDown();

// Moves the pointer past an x86-64 instruction of the group that divides (0xF6, 0xF7); false for any other.
bool skipIDIV(const uint8_t*& instruction);

// ---- Libraries ----

constexpr const char* libraryPrefix() { return "lib"; }
constexpr const char* libraryExtension() { return ".so"; }

// Looks for the path as it is, then for the system's spelling of it ("foo": "libfoo.so"), then for both in
// the current directory. Null when there is no such library.
void* loadLibrary(const std::string& path);
void* getSymbol(void* library, const char* name);
void unloadLibrary(void* library);

// ---- Memory ----

enum MemProt { MEM_PROT_NONE, MEM_PROT_R, MEM_PROT_RW, MEM_PROT_RWX };

size_t pageSize();

void* reserveMemory(size_t size, MemProt protection);  // null on failure
bool releaseMemory(void* address, size_t size);
bool protectMemory(void* address, size_t size, MemProt protection);

// ---- Time ----

uint64_t timeNanos();  // of a clock that never runs backwards
void sleep(uint32_t milliseconds);

// ---- Threads ----

// The stack of the calling thread: its end, where it begins to grow, and its size.
void currentStackInfo(void*& top, size_t& size);

// ---- Files and environment ----

bool pathExists(const std::string& path);  // as a directory
bool createPath(const std::string& path);  // with every directory above it
bool removePath(const std::string& path);  // with the directories above it that are then empty
bool unlink(const std::string& path);

std::string getEnvironment(const char* name);  // empty when unset
std::string getTempPath();

// How the names of a group of temporary files begin: callers add a suffix for each. They lie in a new
// directory that only this user can enter, so nobody can foresee or replace them. Empty on failure.
std::string getTempFileName();
void removeTempFiles(const std::string& name);  // all of the group, and their directory

}  // namespace Os
}  // namespace kiv
