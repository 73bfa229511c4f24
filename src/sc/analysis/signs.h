#pragma once
#include "sc/ir/cfg.h"

namespace sc {

// Which values may be negative, as parts of an address in group or private memory. There register plus offset
// doesn't wrap around, so a constant may become an offset only where the rest can't be negative. A question
// has the graph looked at as far as the value depends on it, or, where the graph changes between the
// questions, the first one all of it.
class Signs {
 public:
  explicit Signs(const SCCFG* cfg, bool graphChanges = false)
      : cfg_(cfg), graphChanges_(graphChanges), classes_(&cfg->compiler->passArena) {}

  bool MayBeNegative(const SCInst* def);
  // What a source reads.
  bool MayBeNegative(const SCInst* reader, uint32_t src);
  // For an instruction that is made later, behind those that it reads, in a graph that changes.
  void Add(const SCInst* inst);

 private:
  struct Reader;

  void Solve(const SCInst* def);
  uint8_t Classify(const SCInst* inst);
  uint8_t ClassOf(const SCInst* reader, uint32_t src);
  uint8_t& Class(const SCInst* inst) { return classes_[inst->id]; }

  const SCCFG* const cfg_;
  const bool graphChanges_;
  Vector<uint8_t> classes_;  // by instruction; see signs.cpp
  // By instruction: those whose class depends on it, and an end mark. None before the instruction has a
  // class.
  const Reader** readers_ = nullptr;
};

}  // namespace sc
