#pragma once
#include "sc/opt/values/code_motion.h"
#include "sc/opt/values/values.h"

namespace sc {

// Turns equal numbers into fewer instructions.
class ValueMerger {
 public:
  // With `motion`, a load also serves where it has yet to be moved to.
  ValueMerger(SCCFG* cfg, ValueTable& values, const BlockDominators& dominators, CodeMotion* motion)
      : cfg_(cfg), values_(values), dominators_(dominators), motion_(motion) {}

  // For an instruction that has just got its number: it gives way to the latest holder of its value, or
  // becomes the holder.
  void MergeInst(SCInst* inst);

  // When all is numbered, the same along the tree of dominators, where no branch hides a holder from another.
  void MergeAlongTree();

 private:
  struct Hidden {  // a holder whose place another one took
    ValueNote* leader;
    SCOperand* holder;
  };

  ValueNote* LeaderOf(const SCInst* inst);
  bool Dominates(const SCOperand* holder, const SCInst* inst) const;
  bool CanBeHoisted(const SCOperand* holder, const SCInst* inst) const;
  bool IsRemovableBufferStore(const SCInst* store);
  void MergeInBlock(SCBlock* block, Vector<Hidden>& hidden);

  SCCFG* const cfg_;
  ValueTable& values_;
  const BlockDominators& dominators_;
  CodeMotion* const motion_;
};

}  // namespace sc
