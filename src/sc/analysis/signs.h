#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Which values may be negative, as parts of an address in group or private memory. There register plus offset
// doesn't wrap around, so a constant may become an offset only where the rest can't be negative. The graph is
// looked at when the first question comes.
class Signs {
 public:
  explicit Signs(const SCCFG* cfg) : cfg_(cfg), negative_(&cfg->compiler->passArena) {}

  bool MayBeNegative(const SCInst* def);
  // What a source reads.
  bool MayBeNegative(const SCInst* reader, uint32_t src);
  // For an instruction that is made later, behind those that it reads.
  void Add(const SCInst* inst);

 private:
  void Solve();
  bool& Negative(const SCInst* inst) { return negative_[static_cast<uint32_t>(inst->id)]; }

  const SCCFG* const cfg_;
  Vector<bool> negative_;  // by instruction
  bool solved_ = false;
};

}  // namespace sc
