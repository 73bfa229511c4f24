#pragma once
#include "llvm/ADT/SmallVector.h"

// Who uses a global, also through casts and other constant expressions.
namespace llvm {
class Constant;
class Function;
class Instruction;

SmallVector<Instruction*, 8> instructionsUsing(const Constant& value);

// Each once. To hand a function to a call counts as calling it.
SmallVector<Function*, 8> callersOf(const Function& function);

}  // namespace llvm
