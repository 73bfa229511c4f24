// Turns names that are mangled by the Itanium C++ ABI, with SPIR's additions, into readable text.
#pragma once
#include <cstddef>

namespace KivSpir {

enum DemangleStatus {
  kDemangled = 0,
  kOutOfMemory = -1,
  kInvalidName = -2,  // also one that nests too deep, or whose text would be too long
  kInvalidArguments = -3,
  kUnsupportedConstruct = 1,
};

// The ABI's interface, in a namespace so that it never stands in for the host's. The text is written to
// `buffer`, which is null or has `*size` bytes from malloc, and is grown if need be. Null on failure;
// `status` may be null.
char* __cxa_demangle(const char* mangledName, char* buffer, size_t* size, int* status) noexcept;

}  // namespace KivSpir
