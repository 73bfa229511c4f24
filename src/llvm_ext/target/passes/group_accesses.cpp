// Lets accesses to group memory know their alignment, and each block name the variables that it accesses.
// Neighbouring elements can then be loaded at once, and a variable's address costs nothing.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

// An element of a variable, found in another block.
GetElementPtrInst* findElement(Instruction& access) {
  auto* element = dyn_cast<GetElementPtrInst>(getLoadStorePointerOperand(&access));
  return element && element->getParent() != access.getParent() &&
                 isa<GlobalVariable>(element->getPointerOperand())
             ? element
             : nullptr;
}

}  // namespace

bool prepareGroupAccesses(Function& function, const Settings&) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  bool changed = false;
  for (Instruction& access : instructions(function)) {
    if (!isa<LoadInst, StoreInst>(access) || getLoadStoreAddressSpace(&access) != kGroup) continue;
    if (GetElementPtrInst* element = findElement(access)) {
      Instruction* near = element->clone();
      near->insertBefore(&access);
      access.replaceUsesOfWith(element, near);
      changed = true;
    }
    const Align known = getKnownAlignment(getLoadStorePointerOperand(&access), layout, &access);
    if (known <= getLoadStoreAlignment(&access)) continue;
    if (auto* load = dyn_cast<LoadInst>(&access))
      load->setAlignment(known);
    else
      cast<StoreInst>(access).setAlignment(known);
    changed = true;
  }
  return changed;
}

}  // namespace llvm::HSAIL
