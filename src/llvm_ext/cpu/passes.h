#pragma once
#include <string>

#include "llvm/ADT/StringRef.h"

// On a CPU one thread runs a whole work-group, through the kernel's stub.
//
// The stub's argument block holds the kernel's arguments. Behind them, at the offset that the metadata
// "STUB.noffset" tells, lies the address of the thread-info block, from which the work-item builtins read.
// For work-group level execution the address of the work-items' records follows, and then their number, as 32
// bits.
namespace llvm {
class Pass;

// A kernel's nature is a global record of two 32-bit numbers: these flags, and the size of a work-item's
// record.
enum KernelNature : uint32_t { kNatureHasBarrier = 1, kNatureWorkGroupLevel = 2 };

// Writes the natures. At work-group level it also has all that lies between a stub and `barrier` inlined.
Pass* createKIVExportKernelNaturePass(bool workGroupLevel = false);

// Hands the thread-info block down from the stub as an argument. The stub then calls a delegate, which takes
// a copy of the local id, steps the block on to the next work-item and calls the kernel.
Pass* createKIVLowerThreadInfoBlockPass();

// Makes each delegate run all work-items of the group, from barrier to barrier, and inlines it.
Pass* createKIVWorkGroupLevelExecutionPass();

constexpr StringLiteral kBarrierName = "barrier";
inline std::string delegateName(StringRef stub) { return "delegate@" + stub.str(); }
inline std::string offsetNodeName(StringRef stub) { return stub.str() + ".noffset"; }

}  // namespace llvm
