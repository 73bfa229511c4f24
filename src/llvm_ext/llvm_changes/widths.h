#pragma once
#include "llvm/ADT/STLExtras.h"

// Numbers of 64 bits that are computed in 32. Each rule for an instruction gives what takes its place, or
// null.
namespace llvm {
class GetElementPtrInst;
class Instruction;
class Value;

// Whether the address is that of an element of 4 bytes or more in device memory. No object has 4 GB, so where
// it is accessed, the index has 30 bits and a sign.
bool countsWords(const GetElementPtrInst& address);

// Changes the index of an access, and returns whether it did.
bool narrowIndex(GetElementPtrInst& address, function_ref<bool()> isInLoop);

Value* narrowNumber(Instruction& instruction);
// For remainders that aren't simpler otherwise.
Value* narrowRingStep(Instruction& remainder);

}  // namespace llvm
