// Of a function that only reads memory, value numbering takes the result from in front of a branch if nothing
// was written since. It is content with one way back to the function's start on which nothing was, although
// another may have a store. So it hears of all ways or of none.
#include "llvm/Analysis/MemoryDependenceAnalysis.h"

namespace llvm {

// The symbol's name stands in cmake/llvm.cmake, too.
#define KCL_FIND_WRITES "_ZN4llvm23MemoryDependenceResults25getNonLocalCallDependencyEPNS_8CallBaseE"
using Writes = MemoryDependenceResults::NonLocalDepInfo;
using FindWrites = const Writes&(MemoryDependenceResults*, CallBase*);
FindWrites stockFindWrites asm("__real_" KCL_FIND_WRITES), findWrites asm("__wrap_" KCL_FIND_WRITES);

const Writes& findWrites(MemoryDependenceResults* results, CallBase* call) {
  static const Writes unknown;
  const Writes& writes = stockFindWrites(results, call);
  const auto leadsToStart = [](const NonLocalDepEntry& way) { return way.getResult().isNonFuncLocal(); };
  const auto isWritten = [&](const NonLocalDepEntry& way) {
    return !way.getResult().isNonLocal() && !leadsToStart(way);
  };
  return any_of(writes, leadsToStart) && any_of(writes, isWritten) ? unknown : writes;
}

}  // namespace llvm
