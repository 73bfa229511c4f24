// What writes a whole object leaves nothing of an earlier store to it. But of a pointer to the last element
// of one of two arrays, LLVM takes the choice for the object, and what lies behind it for its size. So of
// `last[-1] = 1; *last = 2;` the first store was gone.
//
// Nor does LLVM follow an address back for more than six steps. Of a `restrict` pointer that has moved so
// often, it took the place for another object, which the pointer can't reach.
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/MemoryBuiltins.h"
#include "llvm/Analysis/ValueTracking.h"

namespace llvm {

// The symbols' names stand in cmake/llvm.cmake, too.
bool getWholeSize(const Value* object, uint64_t& size, const DataLayout& layout,
                  const TargetLibraryInfo* library, ObjectSizeOpts options);
bool getWholeSize(const Value* object, uint64_t& size, const DataLayout& layout,
                  const TargetLibraryInfo* library, ObjectSizeOpts options) {
  return isIdentifiedObject(object) && getObjectSize(object, size, layout, library, options);
}

void findWholeObjects(const Value* address, SmallVectorImpl<const Value*>& objects, LoopInfo* loops,
                      unsigned mostSteps);
void findWholeObjects(const Value* address, SmallVectorImpl<const Value*>& objects, LoopInfo* loops,
                      unsigned) {
  getUnderlyingObjects(address, objects, loops, /*MaxLookup=*/0);  // as many as there are
}

}  // namespace llvm
