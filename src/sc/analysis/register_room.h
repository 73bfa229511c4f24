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
  bool TakeVector(const CFRegion* loop) { return Take(&In(loop).vectors); }
  bool TakeScalar(const CFRegion* loop) { return Take(&In(loop).scalars); }

 private:
  static bool Take(uint32_t* left) { return *left > 0 && (*left)--; }
  Pressure& In(const CFRegion* loop);

  SCCFG* const cfg_;
  Vector<Pressure> blocks_;
  Vector<Pressure*> loops_;  // what is left, by the header's id
};

}  // namespace sc
