// The built-in library as the build stores it (cmake/builtins.cmake).
#pragma once
#include <cstddef>

#include "llvm_ext/link/library.h"

namespace kiv {

// Without a pointer for each name, so that loading this library has nothing to relocate.
struct StoredLibrary {
  struct Entry {
    uint32_t nameOffset;
    uint32_t module;
  };

  const LibraryDescriptor* modules;
  size_t moduleCount;
  const char* names;
  const Entry* index;  // sorted by name
  size_t indexSize;

  std::string_view nameOf(const Entry& entry) const { return names + entry.nameOffset; }
};

// By the width of pointers.
extern const StoredLibrary kLibrary32;
extern const StoredLibrary kLibrary64;

}  // namespace kiv
