#pragma once
#include <cstdint>
#include <string_view>

// The built-in library: many small modules of bitcode that are stored in this one, and an index of their
// names.
namespace kiv {

struct LibraryDescriptor {
  const char* start;
  uint64_t size;
};

// The module that defines the function for programs with pointers of this width; null when none does. One
// module always has the same descriptor.
const LibraryDescriptor* findLibraryModule(std::string_view name, unsigned pointerBits);

}  // namespace kiv
