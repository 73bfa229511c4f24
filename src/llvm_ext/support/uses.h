#pragma once
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SetVector.h"

// Who uses a global, also through casts and other constant expressions.
namespace llvm {
class CallInst;
class Constant;
class Function;
class Instruction;

SmallVector<Instruction*, 8> instructionsUsing(const Constant& value);

SmallVector<CallInst*, 8> callsOf(const Function& function);

// Each once. To hand a function to a call counts as calling it.
SmallVector<Function*, 8> callersOf(const Function& function);
// The functions themselves, then all that reach one through calls, the nearest first.
SetVector<Function*> withAllCallers(ArrayRef<Function*> functions);

}  // namespace llvm
