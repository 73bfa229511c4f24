#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Replaces operations that the chip doesn't have by code that it can run: division and remainder, exact
// square roots, 64-bit multiplies, descriptors that differ between lanes. The new code may need new blocks
// and regions.
class SCExpander {
 public:
  explicit SCExpander(SCCFG* cfg) : cfg_(cfg) {}

  // Tells whether it changed something. The dominator tree is right afterwards, that of post-dominators has
  // to be computed anew.
  bool SCExpand();

 protected:
  ~SCExpander() = default;

  // One for each class of instructions. They tell whether they changed something.
  virtual bool SCExpandVectorOp1(SCInst*) { return false; }
  virtual bool SCExpandVectorOp2(SCInst*) = 0;
  virtual bool SCExpandVectorOp3(SCInst*) { return false; }
  virtual bool SCExpandScalarOp2(SCInst*) { return false; }
  virtual bool SCExpandMemBuf(SCInst*) { return false; }
  virtual bool SCExpandImage(SCInst*) { return false; }
  virtual bool SCExpandRecieveLane(SCInst*) { return false; }
  virtual bool SCExpandDataShare(SCInst*) { return false; }

 private:
  bool ExpandInst(SCInst* inst);

  SCCFG* cfg_;
};

// Divisions of single floats only. Runs before the peephole pass, which improves on their code.
class SCExpanderEarly final : public SCExpander {
  using SCExpander::SCExpander;

  bool SCExpandVectorOp2(SCInst* inst) override;
};

// All the rest.
class SCExpanderLate final : public SCExpander {
  using SCExpander::SCExpander;

  bool SCExpandVectorOp1(SCInst* inst) override;
  bool SCExpandVectorOp2(SCInst* inst) override;
  bool SCExpandVectorOp3(SCInst* inst) override;
  bool SCExpandScalarOp2(SCInst* inst) override;
  bool SCExpandMemBuf(SCInst* inst) override;
  bool SCExpandImage(SCInst* inst) override;
  bool SCExpandRecieveLane(SCInst* inst) override;
  bool SCExpandDataShare(SCInst* inst) override;
};

inline bool SCExpandEarly(SCCFG* cfg) { return SCExpanderEarly(cfg).SCExpand(); }
inline bool SCExpandLate(SCCFG* cfg) { return SCExpanderLate(cfg).SCExpand(); }

}  // namespace sc
