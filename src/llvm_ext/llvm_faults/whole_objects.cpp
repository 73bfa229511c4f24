// What writes a whole object leaves nothing of an earlier store to it. But of a pointer to the last element
// of one of two arrays, LLVM takes the choice for the object, and what lies behind it for its size. So of
// `last[-1] = 1; *last = 2;` the first store was gone.
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/MemoryBuiltins.h"

namespace llvm {

// The symbol's name stands in cmake/llvm.cmake, too.
bool getWholeSize(const Value* object, uint64_t& size, const DataLayout& layout,
                  const TargetLibraryInfo* library, ObjectSizeOpts options);
bool getWholeSize(const Value* object, uint64_t& size, const DataLayout& layout,
                  const TargetLibraryInfo* library, ObjectSizeOpts options) {
  return isIdentifiedObject(object) && getObjectSize(object, size, layout, library, options);
}

}  // namespace llvm
