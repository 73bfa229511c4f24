#pragma once

namespace llvm {
class Function;

// Returns whether it changed something. SROA is expected to follow.
bool chooseElements(Function& function);

}  // namespace llvm
