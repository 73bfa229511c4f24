#pragma once
#include "sc/opt/values/code_motion.h"
#include "sc/opt/values/values.h"

namespace sc {

// Turns equal numbers into fewer instructions.
class SC_SCCGVN {
 public:
  // With `motion`, a load also serves where it has yet to be moved to.
  SC_SCCGVN(SCCFG* cfg, SC_VNValues& values, const BlockDominators& dominators, SC_SCCGCM* motion)
      : cfg_(cfg), values_(values), dominators_(dominators), motion_(motion) {}

  // For an instruction that has just got its number: it gives way to the latest holder of its value, or
  // becomes the holder.
  void GVNSCCInst(SCInst* inst);

  // When all is numbered, the same along the tree of dominators, where no branch hides a holder from another.
  void VNDomTree();

 private:
  struct Hidden {  // a holder whose place another one took
    SC_VNOperandProp* leader;
    SCOperand* holder;
  };

  SC_VNOperandProp* LeaderOf(const SCInst* inst);
  bool Dominates(const SCOperand* holder, const SCInst* inst) const;
  bool CanBeHoisted(const SCOperand* holder, const SCInst* inst) const;
  bool IsRemovableBufferStore(const SCInst* store);
  void VNDomTreeBlock(SCBlock* block, Vector<Hidden>& hidden);

  SCCFG* const cfg_;
  SC_VNValues& values_;
  const BlockDominators& dominators_;
  SC_SCCGCM* const motion_;
};

}  // namespace sc
