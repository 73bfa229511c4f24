#pragma once
#include "sc/core/pass_state.h"

namespace sc {

// A step on the way from the translated program to the client's record. The pass arena is emptied behind
// each.
struct Pass {
  static constexpr int kAlways = -1;

  const char* name;
  int flag;  // the step runs when this option flag is on, or always
  void (*run)(CompilerBase& compiler, PassState& state);
};

// Runs all of them, in order.
void RunPasses(CompilerBase& compiler, PassState& state);

// The list, for whoever measures the steps or looks between them, and one step, if its flag is on.
struct PassRange {
  const Pass* first;
  const Pass* last;
  const Pass* begin() const { return first; }
  const Pass* end() const { return last; }
};
PassRange GetPasses();
void RunPass(const Pass& pass, CompilerBase& compiler, PassState& state);

}  // namespace sc
