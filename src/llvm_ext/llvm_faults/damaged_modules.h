#pragma once
#include <cstddef>

namespace llvm {

// While it lives, its thread reads a module of that size, of which no list may need far more memory.
class ModuleReadingScope {
 public:
  explicit ModuleReadingScope(size_t bytes);
  ~ModuleReadingScope();
  ModuleReadingScope(const ModuleReadingScope&) = delete;
  ModuleReadingScope& operator=(const ModuleReadingScope&) = delete;
};

}  // namespace llvm
