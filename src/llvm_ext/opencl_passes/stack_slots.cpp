// What unoptimised code needs done to its stack slots.
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

SmallVector<AllocaInst*, 16> promotableSlots(Function& function) {
  SmallVector<AllocaInst*, 16> slots;
  for (Instruction& instruction : function.getEntryBlock())
    if (auto* slot = dyn_cast<AllocaInst>(&instruction); slot && isAllocaPromotable(slot))
      slots.push_back(slot);
  return slots;
}

// Images and samplers are pointers to structs without a body.
bool holdsHandle(const AllocaInst* slot) {
  const Type* type = slot->getAllocatedType();
  const auto* pointee = type->isPointerTy() ? dyn_cast<StructType>(type->getPointerElementType()) : nullptr;
  return pointee && pointee->isOpaque();
}

bool promoteHandles(Function& function) {
  SmallVector<AllocaInst*, 16> handles = promotableSlots(function);
  erase_if(handles, std::not_fn(holdsHandle));
  if (handles.empty()) return false;
  PromoteMemToReg(handles, *OwnDominators(function));
  return true;
}

// Only -0.0 leaves every float as it is.
Instruction* createMove(Constant* value, Instruction* before) {
  const bool isFloat = isa<ConstantFP>(value);
  Constant* zero =
      isFloat ? ConstantFP::getNegativeZero(value->getType()) : Constant::getNullValue(value->getType());
  return BinaryOperator::Create(isFloat ? Instruction::FAdd : Instruction::Add, value, zero, "dbgmove",
                                before);
}

bool addMoves(Function& function) {
  bool changed = false;
  for (AllocaInst* slot : promotableSlots(function)) {
    for (User* user : slot->users()) {
      auto* store = dyn_cast<StoreInst>(user);
      if (!store || !isa<ConstantInt, ConstantFP>(store->getValueOperand())) continue;
      Instruction* move = createMove(cast<Constant>(store->getValueOperand()), store);
      move->setDebugLoc(store->getDebugLoc());
      store->setOperand(0, move);
      changed = true;
    }
  }
  return changed;
}

}  // namespace

Pass* createKIVPromoteHandlesPass() {
  return makeFunctionPass(PassId::PromoteHandles, preservesCFG, promoteHandles);
}

Pass* createKIVDbgmovePass() { return makeFunctionPass(PassId::Dbgmove, preservesCFG, addMoves); }

}  // namespace llvm
