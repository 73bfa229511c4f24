#pragma once
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm_ext/target/codegen.h"

// What the target knows of a module beside its code: the kernels as their source declared them, where
// variables belong, and the literal samplers.
namespace llvm {
class Function;
class GlobalVariable;
class Type;

namespace HSAIL {

constexpr unsigned kDimensions = 3;
using Sizes = std::array<uint32_t, kDimensions>;

enum class ImageAccess { ReadOnly = 1, WriteOnly, ReadWrite };

struct KernelArgument {
  std::string name;
  Type* type = nullptr;
  bool isByValue = false;
  bool isSigned = false;
  bool isConst = false;
  bool isVolatile = false;
  bool isRestrict = false;
  ImageAccess access = ImageAccess::ReadWrite;
};

}  // namespace HSAIL

struct HSAILKernel {
  unsigned uniqueID = 0;
  bool isAnnotated = false;  // only then does its metadata tell sizes
  bool returnsStruct = false;
  std::optional<HSAIL::Sizes> reqGroupSize;
  std::optional<HSAIL::Sizes> reqRegionSize;
  std::vector<HSAIL::KernelArgument> arguments;
  std::vector<std::optional<std::string>> typeNames;  // of the arguments, as the source spells them
};

// An image or sampler operand is a number: that of a literal sampler's bits, or from here on the place of an
// argument among the function's images and samplers.
constexpr uint32_t kFirstArgumentHandle = 0x10000;

// The literal samplers of a module, each a variable of BRIG.
class HSAILImageHandles {
 public:
  // The variable's name.
  std::string findOrCreateSampler(uint32_t bits) {
    samplers_.insert(bits);
    return samplerSymbol(find(samplers_, bits) - samplers_.begin());
  }
  ArrayRef<uint32_t> samplers() const { return samplers_.getArrayRef(); }
  static std::string samplerSymbol(size_t index) { return "&Samp" + std::to_string(index); }

 private:
  SetVector<uint32_t> samplers_;
};

struct HSAILModuleInfo {
  MapVector<const Function*, HSAILKernel> kernels;
  // Group and private variables that only the bodies of kernels use: each of these kernels has its own. The
  // others belong to the module, and take room in every kernel.
  DenseSet<const GlobalVariable*> variablesOfKernels;
  MapVector<const Function*, std::vector<const GlobalVariable*>> ownVariables;  // by kernel
  HSAILImageHandles imageHandles;
};

namespace HSAIL {

// Reads what the front end's annotations, or with `spirMetadata` those of SPIR, say about each kernel.
HSAILModuleInfo readAnnotations(const Module& module, const Settings& settings);

// The bytes of each segment that a kernel needs.
struct SegmentSizes {
  uint64_t privateBytes = 0;
  uint64_t groupBytes = 0;
};

// The entries of a kernel's metadata block, which the finalizer reads.
std::vector<std::string> describeKernel(const Function& function, const HSAILKernel& kernel,
                                        const SegmentSizes& sizes, const Settings& settings);

}  // namespace HSAIL
}  // namespace llvm
