#pragma once
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"

// Tells a module's kernels, their stubs and the reserved symbols from what is private to the program.
namespace llvm {
class Function;
class GlobalValue;
class Module;

// For a kernel k, these are named "__OpenCL_k_kernel", "__OpenCL_k_stub", "__OpenCL_k_metadata" and
// "__OpenCL_k_nature".
enum class KernelPart { Kernel, Stub, Metadata, Nature };
std::string nameOfKernelPart(StringRef kernel, KernelPart part);

// By name, or by SPIR's calling convention.
bool isKernel(const Function& function);
bool isStub(const Function& function);
// LLVM's own symbols, the run-time support and the records that describe kernels.
bool isReservedSymbol(const GlobalValue& value);
// Any of the three: it must stay, and keep its linkage, even when nothing uses it.
bool isEntryPoint(const GlobalValue& value);

// The name that the program gave to a kernel, or to the kernel of a stub.
StringRef bareKernelName(const Function& function);

// The kernels and stubs that a module defines at one moment, in its order.
struct OpenCLSymbols {
  explicit OpenCLSymbols(Module& module);

  SmallVector<Function*, 8> kernels;
  SmallVector<Function*, 8> stubs;
};

}  // namespace llvm
