// What unoptimised code needs done to its stack slots.
#include <optional>

#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include "llvm_ext/opencl_passes/passes.h"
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
bool isHandle(const Type* type) {
  const auto* pointee = type->isPointerTy() ? dyn_cast<StructType>(type->getPointerElementType()) : nullptr;
  return pointee && pointee->isOpaque();
}

bool isMadeOfHandle(const Value* value) {
  const auto* cast = dyn_cast<PtrToIntInst>(value);
  return cast && isHandle(cast->getPointerOperand()->getType());
}

bool becomesHandle(const Value* value) {
  return any_of(value->users(),
                [](const User* user) { return isa<IntToPtrInst>(user) && isHandle(user->getType()); });
}

// In SPIR a sampler is an integer, until it is passed to a builtin.
bool holdsHandle(const AllocaInst* slot) {
  if (!slot->getAllocatedType()->isIntegerTy()) return isHandle(slot->getAllocatedType());
  return any_of(slot->users(), [](const User* user) {
    const auto* store = dyn_cast<StoreInst>(user);
    return store ? isMadeOfHandle(store->getValueOperand()) : becomesHandle(user);
  });
}

// A sampler may go from slot to slot, and only those at the ends tell what they hold.
bool promoteHandles(Function& function) {
  std::optional<DominatorTree> dominators;
  while (true) {
    SmallVector<AllocaInst*, 16> handles = promotableSlots(function);
    erase_if(handles, std::not_fn(holdsHandle));
    if (handles.empty()) return dominators.has_value();
    if (!dominators) dominators.emplace(function);
    PromoteMemToReg(handles, *dominators);
  }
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
