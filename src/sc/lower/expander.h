#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Replaces operations that the chip doesn't have by code that it can run: division and remainder, exact
// square roots, 64-bit multiplies, descriptors that differ between lanes. The new code may need new blocks
// and regions.
class Expander {
 public:
  explicit Expander(SCCFG* cfg) : cfg_(cfg) {}

  // Tells whether it changed something. The dominator tree is right afterwards, that of post-dominators has
  // to be computed anew.
  bool Expand();

 protected:
  ~Expander() = default;

  // One for each class of instructions. They tell whether they changed something.
  virtual bool ExpandVectorOp1(SCInst*) { return false; }
  virtual bool ExpandVectorOp2(SCInst*) = 0;
  virtual bool ExpandVectorOp3(SCInst*) { return false; }
  virtual bool ExpandScalarOp2(SCInst*) { return false; }
  virtual bool ExpandMemBuf(SCInst*) { return false; }
  virtual bool ExpandImage(SCInst*) { return false; }
  virtual bool ExpandReceiveLaneOp(SCInst*) { return false; }
  virtual bool ExpandDataShare(SCInst*) { return false; }

 private:
  bool ExpandInst(SCInst* inst);

  SCCFG* cfg_;
};

// Divisions of single floats only. Runs before the peephole pass, which improves on their code.
class ExpanderEarly final : public Expander {
  using Expander::Expander;

  bool ExpandVectorOp2(SCInst* inst) override;
};

// All the rest.
class ExpanderLate final : public Expander {
  using Expander::Expander;

  bool ExpandVectorOp1(SCInst* inst) override;
  bool ExpandVectorOp2(SCInst* inst) override;
  bool ExpandVectorOp3(SCInst* inst) override;
  bool ExpandScalarOp2(SCInst* inst) override;
  bool ExpandMemBuf(SCInst* inst) override;
  bool ExpandImage(SCInst* inst) override;
  bool ExpandReceiveLaneOp(SCInst* inst) override;
  bool ExpandDataShare(SCInst* inst) override;
};

inline bool ExpandEarly(SCCFG* cfg) { return ExpanderEarly(cfg).Expand(); }
inline bool ExpandLate(SCCFG* cfg) { return ExpanderLate(cfg).Expand(); }

}  // namespace sc
