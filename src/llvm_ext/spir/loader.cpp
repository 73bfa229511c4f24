// The SPIR loader: the order of its steps.
#include "llvm_ext/spir/loader.h"

#include <atomic>
#include <fstream>

#include "llvm/Support/FormatVariadic.h"
#include "llvm_ext/spir/steps.h"
#include "llvm_ext/support/modules.h"

namespace KivSpir {
namespace {

// With KIV_SPIR_KEEP_TEMP set, a load leaves the module before and after it in two files of one number.
class Dumps {
 public:
  Dumps() {
    static std::atomic<int> counter;
    if (getenv("KIV_SPIR_KEEP_TEMP")) number_ = counter++;
  }

  void write(const Module& module, StringRef stem, StringRef what) const {
    if (!number_) return;
    const std::string path = formatv("{0}{1:D2}.ll", stem, *number_);
    std::ofstream file(path);
    if (!file) return;
    errs() << "[SPIRLoader] Save " << what << " to " << path << '\n';
    file << toText(module);
  }

 private:
  std::optional<int> number_;
};

bool isGpu(StringRef triple) { return triple.startswith("hsail") || triple.startswith("kivil"); }

unsigned pointerBitsOf(const Module& module) {
  if (module.getDataLayoutStr().empty() && StringRef(module.getTargetTriple()).split('-').first == "spir")
    return 32;
  return module.getDataLayout().getPointerSizeInBits();
}

// Sizes and offsets are compiled in, so a module serves one width only. Other machines have other address
// spaces: a kernel's buffers would be private memory.
void adoptTarget(Module& module, const Target& target) {
  const StringRef triple = module.getTargetTriple(), machine = triple.split('-').first;
  if (!triple.empty() && machine != "spir" && machine != "spir64")
    throw Refusal{("the module is for another machine, " + triple).str()};
  if (const unsigned bits = pointerBitsOf(module); bits != target.pointerBits)
    throw Refusal{
        formatv("the module has pointers of {0} bits, the target of {1}", bits, target.pointerBits)};
  module.setTargetTriple(target.triple);
  module.setDataLayout(openclDataLayout(target.pointerBits));
}

void describeForCpu(Module& module, ArrayRef<Kernel> kernels) {
  for (const Kernel& kernel : kernels) {
    placeLocalArrays(module, kernel);
    generateOpenCLGlobalsForCPU(module, kernel);
    generateStubFunction(module, kernel);
  }
  transformPrintf(module);
}

void runSteps(Module& module, const Target& target) {
  adoptTarget(module, target);
  dropHostDetails(module);
  refuseWhatTargetsLack(module);
  renameSPIRFunctions(module);
  const std::vector<Kernel> kernels = takeKernels(module);
  changeCallingConventions(module);
  replaceTypesInModule(module);
  replaceSpirBuiltins(module);
  demangleNames(module);
  transformSampler(module, kernels);
  recodeImageFormats(module);
  transformStringBitcast(module);
  if (isGpu(target.triple)) {
    restoreMemoryLoops(module);
    repeatValues(module);
    generateAnnotations(module, kernels);
  } else {
    describeForCpu(module, kernels);
  }
  removeUnusedGlobals(module);
}

}  // namespace

bool loadSpir(Module& module, const Target& target, std::string& log) {
  const Dumps dumps;
  dumps.write(module, "_spir_in", "temp SPIR");
  try {
    runSteps(module, target);
  } catch (const Refusal& refusal) {
    log += "Error: SPIR can't be loaded: " + refusal.reason + ".\n";
    return false;
  }
  dumps.write(module, "_spir_out", "converted LLVMIR");
  return checkModule(module, log);
}

}  // namespace KivSpir
