#pragma once
#include <vector>

// The stretches of a kernel that all work-items pass through before any of them goes on.
namespace llvm {
class BasicBlock;
class Function;

// A barrier is the edge into a block that nothing else enters.
struct BarrierRegion {
  BasicBlock* entry;  // behind a barrier, or at the function's start
  BasicBlock* end;    // the next region's entry, or the function's return
  // Those in loops and branches, which can't bound a region.
  std::vector<BasicBlock*> innerBarriers;
};

// Turns the calls of `barrier`, which may be null, into such edges. The function is left with an entry block
// that only holds its stack slots, and one return in a block of its own.
std::vector<BarrierRegion> calculateBarrierRegions(Function& function, const Function* barrier);

}  // namespace llvm
