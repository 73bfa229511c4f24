#pragma once

namespace llvm {
class Loop;
class LoopInfo;
class ScalarEvolution;

// Whether private arrays become registers when the loop is written out so many times, since each access then
// names its element, and no more code is left than pays.
bool unrollingFreesArrays(Loop& loop, unsigned trips, LoopInfo& loops, ScalarEvolution& evolution);

}  // namespace llvm
