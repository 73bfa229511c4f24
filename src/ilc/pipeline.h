#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// A step that works on a program's graph, once the program is translated. The pass arena is emptied behind
// each.
struct Step {
  static constexpr int kAlways = -1;
  // For whose programs: the shader compiler makes the code for the newer chips.
  enum Chips : uint8_t { AllChips, NewerChips, OlderChips };

  const char* name;
  int flag;  // the step runs when this option flag is on, or always
  void (*run)(CFG* cfg);
  Chips chips = AllChips;
};

// Runs all of them, in order.
void RunSteps(CFG* cfg);

// The list, for whoever looks between the steps (ir/print.h), and one step, if its flag is on
// and the chip wants it.
struct StepRange {
  const Step* first;
  const Step* last;
  const Step* begin() const { return first; }
  const Step* end() const { return last; }
};
StepRange GetSteps();
void RunStep(const Step& step, CFG* cfg);

// Debug builds end here when a step has left a graph that isn't sound, and name the step.
void CheckGraph(const char* step, CFG* cfg);

}  // namespace ilc
