#pragma once
#include <cstdint>

namespace HSAIL_ASM {
class BrigContainer;
}

namespace sc {

class CompilerBase;

// What the steps of one compile hand on to each other, apart from the graph, which the compiler holds.
struct PassState {
  HSAIL_ASM::BrigContainer* program = nullptr;  // null: the graph comes from elsewhere
  uint32_t kernelDirective = 0;
  int unrolledLoops = 0;
  bool written = false;  // the client's record holds the finished kernel
};

}  // namespace sc
