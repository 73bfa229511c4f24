// Hands the module to an optimiser outside the library, as bitcode, and takes over what comes back.
#include <cstdlib>

#include "llvm/IR/Module.h"
#include "llvm/Support/DynamicLibrary.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

void eraseGlobals(Module& module) {
  module.dropAllReferences();
  for (GlobalValue& value : module.global_values()) value.removeDeadConstantUsers();
  module.getFunctionList().clear();
  module.getGlobalList().clear();
  module.getAliasList().clear();
}

// The pass manager holds the module itself, so its contents are exchanged. Both lie in one context.
bool CopyModule(Module& destination, std::unique_ptr<Module> source) {
  if (!source || source->getDataLayoutStr() != destination.getDataLayoutStr() ||
      source->getTargetTriple() != destination.getTargetTriple() ||
      source->getModuleInlineAsm() != destination.getModuleInlineAsm())
    return false;
  eraseGlobals(destination);
  for (GlobalObject& object : source->global_objects())
    if (object.hasComdat()) object.setComdat(destination.getOrInsertComdat(object.getComdat()->getName()));
  destination.getGlobalList().splice(destination.global_end(), source->getGlobalList());
  destination.getFunctionList().splice(destination.end(), source->getFunctionList());
  destination.getAliasList().splice(destination.alias_end(), source->getAliasList());

  // No flag may stand twice.
  if (NamedMDNode* flags = destination.getModuleFlagsMetadata()) flags->clearOperands();
  for (NamedMDNode& list : source->named_metadata())
    for (MDNode* node : list.operands())
      destination.getOrInsertNamedMetadata(list.getName())->addOperand(node);
  return true;
}

bool exchangeWithPlugIn(Module& module, PlugIn plugIn, int selector) {
  if (!plugIn || !plugIn(selector, kPlugInAsk, nullptr, 0, nullptr, nullptr)) return false;
  const std::string bitcode = toBitcode(module);
  const char* output = nullptr;
  size_t size = 0;
  if (!plugIn(selector, kPlugInOptimize, bitcode.data(), bitcode.size(), &output, &size)) return false;
  std::string unheard;
  std::unique_ptr<Module> optimized =
      size ? readModule({output, size}, module.getContext(), unheard) : nullptr;
  plugIn(selector, kPlugInRelease, nullptr, 0, &output, &size);
  return CopyModule(module, std::move(optimized));
}

}  // namespace

Pass* createKIVExternalPass(char selector, PlugIn plugIn) {
  std::string error;
  if (const char* path = std::getenv("QUELLOR");
      path && sys::DynamicLibrary::LoadLibraryPermanently(path, &error))
    errs() << "Warning - Cannot load Quellor: " << error << '\n';
  return makeModulePass(PassId::External, preservesNothing,
                        [=](Module& module) { return exchangeWithPlugIn(module, plugIn, selector); });
}

}  // namespace llvm
