#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Which values may be negative, as parts of an address in group or private memory. There register plus offset
// doesn't wrap around, so a constant may become an offset only where the rest can't be negative. The graph is
// looked at when the first question comes.
class Signs {
 public:
  explicit Signs(const SCCFG* cfg) : cfg_(cfg), classes_(&cfg->compiler->passArena) {}

  bool MayBeNegative(const SCInst* def);
  // What a source reads.
  bool MayBeNegative(const SCInst* reader, uint32_t src);
  // For an instruction that is made later, behind those that it reads.
  void Add(const SCInst* inst);

 private:
  void Solve();
  uint8_t Classify(const SCInst* inst);
  uint8_t ClassOf(const SCInst* reader, uint32_t src);
  uint8_t& Class(const SCInst* inst) { return classes_[static_cast<uint32_t>(inst->id)]; }

  const SCCFG* const cfg_;
  Vector<uint8_t> classes_;  // by instruction; see signs.cpp
  bool solved_ = false;
};

}  // namespace sc
