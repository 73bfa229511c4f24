#pragma once
#include "sc/opt/loops/block_copier.h"

namespace sc {

// Reshapes loops that have a preheader, an exit edge from their header and a known number of iterations. What
// the edits leave between the pieces, phis of one source and many small blocks, goes when Finish is called.
class Unroller {
 public:
  explicit Unroller(SCCFG* cfg);

  // Leaves the header's exit edge as the only one. With `repeatStart`, what comes before the test stands once
  // more behind the loop, for the iteration that isn't completed.
  void RemoveBreakFromLoop(WhileLoop* loop, IfWithBreak* test, bool repeatStart);

  // These take a loop without its break.
  // Makes one iteration do the work of several.
  void Unroll(WhileLoop* loop, int32_t factor);
  // Puts its iterations, of which there may be none, in the loop's place.
  void UnrollFully(WhileLoop* loop, int32_t trips);

  // Also brings the dominator tree up to date.
  void Finish();

 private:
  using Values = Vector<SCInst::src_desc>;  // one for each phi of a header

  SCBlock* CopyIterations(const WhileLoop* loop, SCBlock* after, uint32_t edge, int32_t count);
  void RepeatStart(const WhileLoop* loop, const SCBlock* testBlock, uint32_t breakEdge);

  SCCFG* const cfg_;
  BlockCopier copier_;
  Values values_;
};

}  // namespace sc
