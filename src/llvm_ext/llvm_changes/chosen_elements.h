#pragma once

namespace llvm {
class Function;
class Instruction;
class Value;

// Whether SROA can turn what it does with a pointer into values.
bool isSimpleAccess(const Instruction& inst, const Value& pointer);

// Whether it tells which work-item runs. What is computed from it differs within a wave.
bool isItemNumber(const Value& value);

// Returns whether it changed something. SROA is expected to follow.
bool chooseElements(Function& function);

}  // namespace llvm
