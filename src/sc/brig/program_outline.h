#pragma once
#include <cstdint>
#include <vector>

namespace HSAIL_ASM {
class BrigContainer;
}

namespace sc {

// The top-level directives of a valid program by kind, each list as offsets in their order. With it a kernel
// is translated without a walk over all the others.
struct ProgramOutline {
  ProgramOutline() = default;
  explicit ProgramOutline(const HSAIL_ASM::BrigContainer& program);

  std::vector<uint32_t> kernels;
  std::vector<uint32_t> common;        // the version, and the variables that take room in every kernel
  std::vector<uint32_t> usedOnDemand;  // function bodies, and the variables that the client places
};

}  // namespace sc
