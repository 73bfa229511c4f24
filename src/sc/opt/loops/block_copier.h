#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Copies stretches of the layout, with their instructions, edges and regions. The dominator trees have to be
// computed anew afterwards.
class BlockCopier {
 public:
  explicit BlockCopier(SCCFG* cfg);

  // Puts a copy of the blocks from `first` to `last` behind `after`, on the edge to its one successor. They
  // are entered in the first and left from the last. When the first is a loop's header, the copy is one
  // iteration of that loop, whose phis are left to the caller. Returns the copy of the last.
  SCBlock* CopyLoopBody(SCBlock* after, const SCBlock* first, const SCBlock* last);

  // What stands for an original in the latest copy: null for a block outside of it, and for a value from
  // outside that value itself.
  SCBlock* CopyOf(const SCBlock* block) const;
  SCOperand* CopyOf(SCOperand* operand) const;

 private:
  struct BlockCopy {
    SCBlock* block;
    uint32_t generation;
  };

  SCBlock* CopyBlock(const SCBlock* block, SCBlock* after);
  void CopyEdges(const SCBlock* block, const SCBlock* first, const SCBlock* last) const;
  CFRegion* DuplicateCFRegion(CFRegion* region, CFRegion* parent) const;
  void RedirectDupSrc(SCInst* inst) const;

  SCCFG* const cfg_;
  uint32_t generation_ = 0;   // counts the copies, so that older ones needn't be forgotten
  Vector<BlockCopy> blocks_;  // by the originals' numbers
  Vector<SCInst*> insts_;
};

}  // namespace sc
