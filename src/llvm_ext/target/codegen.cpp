// One code generation from start to end: the module is brought into the shape that selection expects,
// checked, and run through the machine's passes into the printer.
#include "llvm_ext/target/codegen.h"

#include <mutex>

#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/InitializePasses.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/target/brig/printer.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/target.h"

namespace llvm::HSAIL {
namespace {

// Beyond this, LLVM's optimising passes on machine code take too long.
constexpr size_t kMostBlocksToOptimize = 10000;

void registerPasses() {
  static std::once_flag once;
  std::call_once(once, [] {
    PassRegistry& registry = *PassRegistry::getPassRegistry();
    initializeCore(registry);
    initializeCodeGen(registry);
  });
}

void adoptMachineModel(Module& module, bool is64Bit) {
  const unsigned pointerBits = is64Bit ? 64 : 32;
  module.setTargetTriple(is64Bit ? "hsail64-pc-unknown-kivopencl" : "hsail-pc-unknown-kivopencl");
  if (module.getDataLayoutStr().empty()) module.setDataLayout(openclDataLayout(pointerBits));
  setPointerWidth(module, pointerBits);
}

// LLVM takes each function's float options from its attributes.
void setFloatAttributes(Function& function, const Settings& settings) {
  function.addFnAttr("unsafe-fp-math", toStringRef(settings.unsafeMath));
  function.addFnAttr("no-infs-fp-math", toStringRef(settings.noInfinities));
  function.addFnAttr("no-nans-fp-math", toStringRef(settings.noNaNs));
}

// LLVM would leave out the arguments of a naked function, and guard a stack that the device doesn't have.
void dropFrameAttributes(Function& function) {
  for (const Attribute::AttrKind kind : {Attribute::Naked, Attribute::SafeStack, Attribute::StackProtect,
                                         Attribute::StackProtectReq, Attribute::StackProtectStrong})
    function.removeFnAttr(kind);
}

void prepare(Module& module, HSAILModuleInfo& info, HSAILTargetMachine& machine) {
  const Settings& settings = machine.subtarget().settings;
  resolveAliases(module);
  separateCalledKernels(module);
  removeUnreachableGlobals(module);
  convertPrintf(module);
  insertGlobalOffsets(module, info);
  copyByValueArguments(module);
  makeAddressTablesPrivate(module);
  limitAlignments(module);
  initializePrivateVariables(module);
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    lowerUnselectable(function, machine.getTargetTransformInfo(function));
    if (!settings.experimental) separateChosenHandles(function);
    propagateImageOperands(function);
    setFloatAttributes(function, settings);
    dropFrameAttributes(function);
  }
  lowerIntrinsicCalls(module);
  removeUnreachableGlobals(module);
  findVariableOwners(module, info);
  reserveNullAddresses(module, info);
  cleanUpIdentifiers(module);
}

void runPasses(Module& module, HSAILTargetMachine& machine, BRIGAsmPrinter& printer) {
  legacy::PassManager passes;
  // There is no C library: a function called "sqrt" is the program's own.
  TargetLibraryInfoImpl library(machine.getTargetTriple());
  library.disableAllFunctions();
  passes.add(new TargetLibraryInfoWrapperPass(library));

  TargetPassConfig* config = machine.createPassConfig(passes);
  config->setDisableVerify(true);
  passes.add(config);
  passes.add(new MachineModuleInfoWrapperPass(&machine));
  config->addISelPasses();
  config->addMachinePasses();
  config->setInitialized();
  passes.add(printer.createPass());
  passes.add(createFreeMachineFunctionPass());
  passes.run(module);
}

}  // namespace

Product generateCode(Module& module, const Settings& wanted) {
  registerPasses();
  Settings settings = wanted;
  if (any_of(module, [](const Function& function) { return function.size() > kMostBlocksToOptimize; }))
    settings.optLevel = 0;
  adoptMachineModel(module, settings.is64Bit);

  HSAILModuleInfo info = readAnnotations(module, settings);
  HSAILTargetMachine machine(module, settings, info);
  prepare(module, info, machine);
  if (std::string reasons = findRefusals(module, settings); !reasons.empty()) return {"", std::move(reasons)};

  BRIGAsmPrinter printer(module, machine.subtarget());
  runPasses(module, machine, printer);
  return printer.finish();
}

}  // namespace llvm::HSAIL
