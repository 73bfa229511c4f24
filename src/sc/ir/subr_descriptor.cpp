// The registers of a subroutine's interface.
#include "sc/ir/subr_descriptor.h"

#include <algorithm>

#include "sc/target/target_info.h"

namespace sc {
namespace {

// Sizes a subroutine's register sets by the limits of the target chip, and finds how far its
// arguments, results and return address reach into a register file.
uint32_t Registers(int limit) { return static_cast<uint32_t>(limit); }

}  // namespace

// The last two sets take their sizes from the first two, which works because the class declares
// those earlier.
SubrDescriptor::SubrDescriptor(CompilerBase* compiler, Arena* arena, int32_t id)
    : id(id),
      arguments(arena),
      results(arena),
      clobberedScalars(arena, Registers(compiler->target->GetScalarRegisterLimit())),
      clobberedVectors(arena, Registers(compiler->target->GetVectorRegisterLimit())),
      usedScalars(arena, clobberedScalars.size()),
      usedVectors(arena, clobberedVectors.size()) {}

int32_t SubrDescriptor::GetHighestPhyRegister(SCRegType kind) const {
  int32_t end = 0;
  const auto count = [&](const SCRegisterRange& range) {
    // Sizes are in bytes and registers have four: 8 bytes from register 4 on end at 6, one past
    // register 5.
    if (range.kind == kind) end = std::max(end, range.first + range.size / 4);
  };
  for (const SCRegisterRange& range : arguments) count(range);
  for (const SCRegisterRange& range : results) count(range);
  // Until it is set, the return address has the kind SCREG_UNKNOWN, so it doesn't count for scalar
  // or vector registers.
  count(returnAddress);
  return end;
}

}  // namespace sc
