// A symbol's role follows from its name and calling convention alone, so no pass has to keep a list current.
#include "llvm_ext/opencl_passes/symbols.h"

#include "llvm/IR/Module.h"

namespace llvm {
namespace {

constexpr StringLiteral kPrefix = "__OpenCL_";
constexpr StringLiteral kSuffixes[] = {"_kernel", "_stub", "_metadata", "_nature"};  // by KernelPart

StringRef suffixOf(KernelPart part) { return kSuffixes[static_cast<int>(part)]; }

bool isNamedAs(const GlobalValue& value, KernelPart part) {
  return value.getName().startswith(kPrefix) && value.getName().endswith(suffixOf(part));
}

}  // namespace

std::string nameOfKernelPart(StringRef kernel, KernelPart part) {
  return (kPrefix + kernel + suffixOf(part)).str();
}

bool isStub(const Function& function) { return isNamedAs(function, KernelPart::Stub); }

bool isKernel(const Function& function) {
  return isNamedAs(function, KernelPart::Kernel) ||
         (function.getCallingConv() == CallingConv::SPIR_KERNEL && function.hasName() && !isStub(function));
}

bool isReservedSymbol(const GlobalValue& value) {
  if (value.getName().startswith("llvm.") || value.getName().startswith("___")) return true;
  return !isa<Function>(value) &&
         (isNamedAs(value, KernelPart::Metadata) || isNamedAs(value, KernelPart::Nature));
}

bool isEntryPoint(const GlobalValue& value) {
  const auto* function = dyn_cast<Function>(&value);
  return (function && (isKernel(*function) || isStub(*function))) || isReservedSymbol(value);
}

StringRef bareKernelName(const Function& function) {
  for (const KernelPart part : {KernelPart::Kernel, KernelPart::Stub})
    if (isNamedAs(function, part))
      return function.getName().drop_back(suffixOf(part).size()).substr(kPrefix.size());
  return function.getName();
}

OpenCLSymbols::OpenCLSymbols(Module& module) {
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    if (isKernel(function)) kernels.push_back(&function);
    if (isStub(function)) stubs.push_back(&function);
  }
}

}  // namespace llvm
