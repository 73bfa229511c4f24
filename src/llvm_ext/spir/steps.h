// The steps of the SPIR loader, in the order in which loader.cpp runs them, and what they share.
#pragma once
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

namespace KivSpir {

using namespace llvm;

enum AddressSpace : unsigned { kPrivate, kGlobal, kConstant, kLocal, kRegion, kGeneric = kRegion };

// Thrown by a step that meets what it can't serve.
struct Refusal {
  std::string reason;
};

// ---- what SPIR's metadata says of a kernel ----

struct KernelArgument {
  enum Flag : uint32_t { kReadOnly = 1, kWriteOnly = 2, kConst = 4, kRestrict = 8, kVolatile = 16 };

  std::string typeName;
  std::string baseTypeName;  // without typedefs
  std::string access;
  uint32_t flags;

  bool isSampler() const { return baseTypeName == "sampler_t"; }
};

struct Kernel {
  using Sizes = std::array<int32_t, 3>;  // all 0 when not given

  std::string name;  // in the source
  std::vector<KernelArgument> arguments;
  Sizes requiredGroupSize{};
  Sizes groupSizeHint{};
  Sizes requiredRegionSize{};
  std::optional<std::string> vectorTypeHint;

  // Steps replace functions, so it is found by name.
  Function& functionIn(Module& module) const;
};

// ---- the steps ----

// Drops what today's clang adds and the target has no use for.
void dropHostDetails(Module& module);
void refuseWhatTargetsLack(const Module& module);
// Gives kernels the compiler's names, and folds declarations that end in "_spir" into their namesakes.
void renameSPIRFunctions(Module& module);
// Takes the kernels' metadata out of the module, in either of its forms.
std::vector<Kernel> takeKernels(Module& module);
void changeCallingConventions(Module& module);
// Gives images, samplers and events the front end's types.
void replaceTypesInModule(Module& module);
// Replaces the calls of SPIR's own functions, such as those for arithmetic on size_t, by instructions.
void replaceSpirBuiltins(Module& module);
// Gives builtins the library's names and types; conversions that need no library become casts.
void demangleNames(Module& module);
// Gives samplers, and the results of queries for an image's format, the numbers that the other side expects.
void transformSampler(Module& module, ArrayRef<Kernel> kernels);
void recodeImageFormats(Module& module);
// Moves strings that are cast to the constant address space into it.
void transformStringBitcast(Module& module);
void removeUnusedGlobals(Module& module);

// For GPUs.
void restoreMemoryLoops(Module& module);
void repeatValues(Module& module);
void generateAnnotations(Module& module, ArrayRef<Kernel> kernels);

// For CPUs.
void placeLocalArrays(Module& module, const Kernel& kernel);
void generateOpenCLGlobalsForCPU(Module& module, const Kernel& kernel);
void generateStubFunction(Module& module, const Kernel& kernel);
void transformPrintf(Module& module);

// ---- helpers ----

// A function's name, taken apart.
struct DemangledName {
  explicit DemangledName(StringRef name);

  std::string text;  // empty when the name isn't mangled
  std::string base;  // what stands before the parameters
};

// "image2d" for any of SPIR's names of that type or a pointer to it; empty for what isn't OpenCL's own.
StringRef opaqueStemOf(const Type* type);
// The front end's type.
PointerType* opaquePointer(LLVMContext& context, StringRef stem);

// Replaces each direct call by the value that `replacement` builds before it; null keeps the call.
void replaceCalls(Function& callee, function_ref<Value*(IRBuilder<>&, CallInst&)> replacement);

// Lets the direct calls of `old` call `callee`. Where that takes a vector for a scalar or a sampler for an
// integer, the argument is made one.
void redirectCalls(Function& old, FunctionCallee callee);

// A function of another type that takes over the old one's names, attributes and body. The body still uses
// the old arguments.
Function* moveToType(Function& old, FunctionType* type);

// Replaces a function by one that takes pointers for some of the integers.
Function* changeParameters(Function& old, ArrayRef<Type*> types);

GlobalVariable* getConstantStrVar(Module& module, StringRef text, StringRef name);

// Of a kernel's stub and record.
inline GlobalValue::LinkageTypes linkageOfCompanion(const Function& kernel) {
  return kernel.hasWeakLinkage() ? GlobalValue::WeakAnyLinkage : GlobalValue::ExternalLinkage;
}

// The variables of an address space that the kernel declares in its body, with their names there.
std::vector<std::pair<GlobalVariable*, std::string>> getAutoArrays(Module& module, const Kernel& kernel,
                                                                   AddressSpace space);

}  // namespace KivSpir
