#pragma once
#include "llvm/ADT/DenseMap.h"

// Which functions reach a barrier or a fence, and for which kinds of memory.
namespace llvm {
class Function;
class Module;

enum FenceFlags : unsigned {
  kFenceLocal = 1,
  kFenceGlobal = 2,
  kFenceRegion = 4,
  kFenceReads = 8,
  kFenceWrites = 16,
};

class KIVFenceInfoAnalysis {
 public:
  explicit KIVFenceInfoAnalysis(const Module& module);

  unsigned flagsOf(const Function& function) const { return flags_.lookup(&function); }

 private:
  DenseMap<const Function*, unsigned> flags_;
};

}  // namespace llvm
