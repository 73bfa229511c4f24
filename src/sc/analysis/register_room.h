#pragma once
#include "sc/analysis/liveness.h"

namespace sc {

// Registers that values may take for the length of a loop without fewer waves fitting side by side. The graph
// is looked at when the first question comes.
class RegisterRoom {
 public:
  explicit RegisterRoom(SCCFG* cfg)
      : cfg_(cfg), blocks_(&cfg->compiler->passArena), loops_(&cfg->compiler->passArena) {}

  // Takes one, if there is any left.
  bool TakeVector(const CFRegion* loop) { return Take(loop, &Pressure::vectors); }
  bool TakeScalar(const CFRegion* loop) { return Take(loop, &Pressure::scalars); }

 private:
  bool Take(const CFRegion* loop, uint32_t Pressure::*kind);
  Pressure& In(const CFRegion* loop);

  SCCFG* const cfg_;
  Vector<Pressure> blocks_;
  Vector<Pressure*> loops_;  // what is left, by the header's id
};

}  // namespace sc
