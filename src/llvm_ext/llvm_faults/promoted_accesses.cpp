// What a loop does to an element under a condition may become a load in front of the loop and a store behind
// it, which always run. These keep what `restrict`, or a type, promises of the accesses that may never run,
// and so miss other writes. They get no such promises.
#include "llvm/IR/Instruction.h"

namespace llvm {

// The symbol's name stands in cmake/llvm.cmake, too.
void promiseNothing(Instruction* access, const AAMDNodes& promises);
void promiseNothing(Instruction*, const AAMDNodes&) {}

}  // namespace llvm
