#pragma once
#include <cstdint>

class CompilerBase;
namespace HSAIL_ASM {
class BrigContainer;
}

// What the steps of one compile hand on to each other, apart from the graph, which the compiler holds.
struct SCPassState {
  HSAIL_ASM::BrigContainer& program;
  uint32_t kernelDirective;
  int unrolledLoops = 0;
  bool written = false;  // the client's record holds the finished kernel
};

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

// For a graph without regions: switches off what relies on them, for this compile.
void SwitchOffStructuredPasses(CompilerBase& compiler);

// Built in: pass_list.cpp, which holds the list
