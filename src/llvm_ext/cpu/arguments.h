#pragma once
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"

// Gives functions and calls further arguments. Those come first, and attributes follow their parameters.
namespace llvm {
class CallInst;
class Function;
class Instruction;
class Type;
class Value;

// The new function stands before the old one. With its body it takes its name, too.
enum class Body { Take, Leave };
Function* CreateFunctionWithNewArguments(Function& old, ArrayRef<Type*> added, Body body);

// Replaces the call by one of `callee`.
CallInst* AddArgumentsToCallSite(CallInst& call, ArrayRef<Value*> added, Function& callee);

// Calls, also through casts and aliases, pass their own function's first parameters on: every caller must
// have got the same ones. Other uses get a cast of the new function.
void TransferFunctionUses(Function& old, Function& replacement);

// Loads values that lie one behind the other, each at its alignment, and moves `offset` past them.
SmallVector<Value*, 2> EmitLoadAggregateArguments(Value& base, ArrayRef<Type*> types, uint64_t& offset,
                                                  Instruction& before);

}  // namespace llvm
