// `noalias` lets LLVM carry a value across a barrier, past the stores of other work-items. It stays only
// where the function's fences don't concern the parameter, or nobody writes through it.
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/opencl_passes/fence_info.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/address_spaces.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

// What becomes of a pointer, in rising order of harm.
enum class Fate { Read, Returned, Written };

class PointerFates {
 public:
  Fate of(const Argument& parameter) {
    // While it is being worked out, recursion finds the worst.
    if (const auto [known, isNew] = fates_.try_emplace(&parameter, Fate::Written); !isNew)
      return known->second;
    const Fate fate = follow(parameter);
    return fates_[&parameter] = fate;
  }

 private:
  Fate follow(const Argument& parameter) {
    Fate fate = Fate::Read;
    SmallSetVector<const Value*, 16> derived;
    derived.insert(&parameter);
    for (size_t i = 0; i < derived.size(); ++i) {
      for (const Use& use : derived[i]->uses()) {
        const Fate step = ofUse(use);
        if (step == Fate::Written) return step;
        if (isa<ReturnInst>(use.getUser())) fate = Fate::Returned;
        if (step == Fate::Returned) derived.insert(use.getUser());
      }
    }
    return fate;
  }

  // Returned: the user's result carries the pointer on.
  Fate ofUse(const Use& use) {
    const User* user = use.getUser();
    if (isa<LoadInst, CmpInst, SwitchInst>(user)) return Fate::Read;
    if (isa<StoreInst, AtomicCmpXchgInst, AtomicRMWInst>(user)) return Fate::Written;
    const auto* call = dyn_cast<CallBase>(user);
    if (!call) return Fate::Returned;
    const Function* callee = call->getCalledFunction();
    if (callee && !callee->isDeclaration() && use.getOperandNo() < callee->arg_size())
      return of(*callee->getArg(use.getOperandNo()));
    return call->onlyReadsMemory() ? Fate::Returned : Fate::Written;
  }

  DenseMap<const Argument*, Fate> fates_;
};

bool concerns(unsigned fences, unsigned addressSpace) {
  switch (addressSpace) {
    case kGlobalSpace:
      return fences & kFenceGlobal;
    case kLocalSpace:
      return fences & kFenceLocal;
    case kRegionSpace:
      return fences & kFenceRegion;
    default:
      return fences != 0;
  }
}

bool removeNoalias(Module& module) {
  const KIVFenceInfoAnalysis fences(module);
  PointerFates fates;
  bool changed = false;
  for (Function& function : module) {
    if (function.isDeclaration()) continue;
    for (Argument& parameter : function.args()) {
      if (!parameter.hasNoAliasAttr() ||
          !concerns(fences.flagsOf(function), parameter.getType()->getPointerAddressSpace()) ||
          fates.of(parameter) != Fate::Written)
        continue;
      parameter.removeAttr(Attribute::NoAlias);
      changed = true;
    }
  }
  return changed;
}

}  // namespace

Pass* createKIVRemoveNoaliasPass() {
  return makeModulePass(PassId::RemoveNoalias, preservesCFG, removeNoalias);
}

}  // namespace llvm
