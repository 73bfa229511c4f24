// Tells a CPU's runtime which kernels reach a barrier.
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/cpu/passes.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/support/pass.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

void setNature(Function& stub, uint32_t flags) {
  Type* number = Type::getInt32Ty(stub.getContext());
  Constant* nature = ConstantStruct::getAnon({ConstantInt::get(number, flags), ConstantInt::get(number, 0)},
                                             /*Packed=*/true);
  const std::string name = nameOfKernelPart(bareKernelName(stub), KernelPart::Nature);
  if (auto* record = dyn_cast<GlobalVariable>(stub.getParent()->getOrInsertGlobal(name, nature->getType())))
    record->setInitializer(nature);
}

// Nor may the optimiser learn from the barrier's body that its calls do nothing.
void keepAsCall(Function& barrier) {
  for (const Attribute::AttrKind kind :
       {Attribute::AlwaysInline, Attribute::OptimizeForSize, Attribute::MinSize})
    barrier.removeFnAttr(kind);
  barrier.addFnAttr(Attribute::NoInline);
  barrier.addFnAttr(Attribute::OptimizeNone);
}

void forceInlining(Function& function) {
  function.removeFnAttr(Attribute::OptimizeNone);
  function.removeFnAttr(Attribute::NoInline);
  function.addFnAttr(Attribute::AlwaysInline);
}

bool exportNatures(Module& module, bool workGroupLevel) {
  const uint32_t mode = workGroupLevel ? uint32_t{kNatureWorkGroupLevel} : 0;
  if (workGroupLevel)
    for (Function* stub : OpenCLSymbols(module).stubs) setNature(*stub, mode);
  Function* barrier = module.getFunction(kBarrierName);
  if (!barrier) return true;
  for (Function* function : withAllCallers(barrier)) {
    if (isStub(*function))
      setNature(*function, mode | kNatureHasBarrier);
    else if (workGroupLevel)
      (function == barrier ? keepAsCall : forceInlining)(*function);
  }
  return true;
}

}  // namespace

Pass* createKIVExportKernelNaturePass(bool workGroupLevel) {
  return makeModulePass(PassId::ExportKernelNature, preservesCFG,
                        [=](Module& module) { return exportNatures(module, workGroupLevel); });
}

}  // namespace llvm
