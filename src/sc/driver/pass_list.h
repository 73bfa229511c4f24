#pragma once
#include "sc/core/pass_state.h"

namespace sc {

// A step on the way from the translated program to the client's record. The pass arena is emptied behind
// each.
struct SCPass {
  static constexpr int kAlways = -1;

  const char* name;
  int flag;  // the step runs when this option flag is on, or always
  void (*run)(CompilerBase& compiler, SCPassState& state);
};

// Runs all of them, in order.
void RunPasses(CompilerBase& compiler, SCPassState& state);

// The list, for whoever measures the steps or looks between them, and one step, if its flag is on.
struct SCPassRange {
  const SCPass* first;
  const SCPass* last;
  const SCPass* begin() const { return first; }
  const SCPass* end() const { return last; }
};
SCPassRange GetPasses();
void RunPass(const SCPass& pass, CompilerBase& compiler, SCPassState& state);

}  // namespace sc
