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

// The instructions that compute an access's address from a variable, the last first. Behind the element that
// an index chooses there may be others at constant distances.
SmallVector<GetElementPtrInst*, 2> findElement(Instruction& access) {
  SmallVector<GetElementPtrInst*, 2> steps;
  auto* element = dyn_cast<GetElementPtrInst>(getLoadStorePointerOperand(&access));
  for (; element; element = dyn_cast<GetElementPtrInst>(element->getPointerOperand())) {
    steps.push_back(element);
    if (isa<GlobalVariable>(element->getPointerOperand())) return steps;
    if (!element->hasAllConstantIndices()) break;
  }
  return {};
}

// Copies them from other blocks to the access.
bool bringElementNear(Instruction& access) {
  const SmallVector<GetElementPtrInst*, 2> steps = findElement(access);
  if (all_of(steps, [&](const auto* step) { return step->getParent() == access.getParent(); })) return false;
  Instruction* reader = &access;
  for (GetElementPtrInst* step : steps) {
    Instruction* near = step->clone();
    near->insertBefore(reader);
    reader->replaceUsesOfWith(step, near);
    reader = near;
  }
  return true;
}

}  // namespace

bool prepareGroupAccesses(Function& function, const Settings&) {
  const DataLayout& layout = function.getParent()->getDataLayout();
  bool changed = false;
  for (Instruction& access : instructions(function)) {
    if (!isa<LoadInst, StoreInst>(access) || getLoadStoreAddressSpace(&access) != kGroup) continue;
    changed |= bringElementNear(access);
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
