// BRIG's initial values can't hold addresses, so a table of strings or of other tables can't lie in constant
// memory. One that is only indexed and read moves to private memory, where each kernel stores it.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

bool isOnlyRead(const Value& pointer) {
  return all_of(pointer.users(), [&](const User* user) {
    if (isa<GEPOperator>(user) || isa<BitCastOperator>(user))
      return user->getType()->isPointerTy() && isOnlyRead(*user);
    if (const auto* copy = dyn_cast<MemCpyInst>(user)) return copy->getRawDest() != &pointer;
    return isa<LoadInst>(user);
  });
}

// What is read through `from` is read through `to`, a private pointer. The builder folds constant addresses.
void redirectReads(Value& from, Value& to) {
  for (User* user : make_early_inc_range(from.users())) {
    auto* const instruction = dyn_cast<Instruction>(user);
    IRBuilder<> builder(from.getContext());
    if (instruction) builder.SetInsertPoint(instruction);
    if (auto* load = dyn_cast<LoadInst>(user)) {
      load->setOperand(LoadInst::getPointerOperandIndex(), &to);
      continue;
    }
    if (auto* copy = dyn_cast<MemCpyInst>(user)) {
      builder.CreateMemCpy(copy->getRawDest(), copy->getDestAlign(), &to, copy->getSourceAlign(),
                           copy->getLength(), copy->isVolatile());
    } else if (auto* element = dyn_cast<GEPOperator>(user)) {
      const SmallVector<Value*> indexes(element->idx_begin(), element->idx_end());
      redirectReads(*user, *builder.CreateGEP(element->getSourceElementType(), &to, indexes));
    } else {
      Type* const type = PointerType::getWithSamePointeeType(cast<PointerType>(user->getType()), kPrivate);
      redirectReads(*user, *builder.CreateBitCast(&to, type));
    }
    if (instruction) instruction->eraseFromParent();
  }
}

}  // namespace

bool holdsAddress(const Constant& value) {
  if (isa<ConstantData>(value)) return false;
  // A literal sampler is such a number.
  if (Operator::getOpcode(&value) == Instruction::IntToPtr) return !isa<ConstantInt>(value.getOperand(0));
  return !isa<ConstantAggregate>(value) ||
         any_of(value.operands(), [](const Use& part) { return holdsAddress(cast<Constant>(*part)); });
}

void makeAddressTablesPrivate(Module& module) {
  for (GlobalVariable& table : module.globals()) {
    const bool isConstant = table.isConstant() && table.hasInitializer();
    if (!isConstant || table.getAddressSpace() == kPrivate || !holdsAddress(*table.getInitializer()))
      continue;
    table.removeDeadConstantUsers();
    if (!isOnlyRead(table)) continue;
    auto* copy =
        new GlobalVariable(module, table.getValueType(), true, table.getLinkage(), table.getInitializer(), "",
                           &table, GlobalValue::NotThreadLocal, kPrivate);
    copy->setAlignment(table.getAlign());
    copy->takeName(&table);
    redirectReads(table, *copy);
  }
}

}  // namespace llvm::HSAIL
