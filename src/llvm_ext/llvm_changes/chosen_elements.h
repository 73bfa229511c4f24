#pragma once

namespace llvm {
class Function;
class Instruction;
class Value;

// Whether SROA can turn what it does with a pointer into values.
bool isSimpleAccess(const Instruction& inst, const Value& pointer);

// Returns whether it changed something. SROA is expected to follow.
bool chooseElements(Function& function);

}  // namespace llvm
