// What va_start and its kin do on a CPU.
//
// On x86-64 a list has four members: how far the registers with integers and those with floating-point
// numbers have been used up, the next argument in memory, and where the registers were saved. On x86 it is
// the address of the next argument.
#include "e2l/e2l.h"
#include "e2l/expr.h"

namespace diz2llvm {
namespace {

using llvm::Value;

struct RegisterArea {
  unsigned member;  // of the list, with the offset of the next register
  unsigned size;    // of a register
  unsigned end;
};
// Both areas lie in one block of saved registers: six integer registers at offsets 0 to 47, then
// eight of 16 bytes at 48 to 175. Offsets count from the start of the block, so the second end is
// 176 and not 128.
constexpr RegisterArea kIntegers{0, 8, 6 * 8};
constexpr RegisterArea kNumbers{4, 16, 6 * 8 + 8 * 16};
constexpr unsigned kMemoryMember = 8, kSavedRegistersMember = 16;

}  // namespace

Value* E2lExpr::addressOfNextArgument(Value* list, llvm::Type* type) {
  llvm::Type* pointer = builder_.getInt8PtrTy();
  llvm::Type* byte = builder_.getInt8Ty();
  const llvm::DataLayout& layout = unit_.module.getDataLayout();
  // Offsets are in bytes, as `list` is a pointer to bytes.
  const auto member = [&](unsigned offset, llvm::Type* memberType) {
    return builder_.CreateBitCast(builder_.CreateConstGEP1_32(byte, list, offset),
                                  memberType->getPointerTo());
  };
  const auto takeFromMemory = [&](Value* place, unsigned slot) {
    Value* next = builder_.CreateLoad(pointer, place, "next");
    // An argument fills whole slots: an int moves the pointer on by 8 with slots of 8 and by 4
    // with slots of 4.
    const unsigned size = llvm::alignTo(layout.getTypeAllocSize(type), slot);
    if (type->isVectorTy()) {  // the only ones that are aligned
      llvm::Type* number = builder_.getIntPtrTy(layout);
      Value* end = builder_.CreatePtrToInt(builder_.CreateConstGEP1_32(byte, next, size - 1), number);
      // Rounds up to a multiple of the size: for 16 bytes and an address of 40, 55 masked with -16
      // gives 48. This needs a size that is a power of two; transFetchedArgument lets only vectors
      // of 128 bits through.
      next = builder_.CreateIntToPtr(builder_.CreateAnd(end, llvm::ConstantInt::get(number, -uint64_t{size})),
                                     pointer);
    }
    builder_.CreateStore(builder_.CreateConstGEP1_32(byte, next, size), place);
    return next;
  };
  // The list is itself the pointer to the next argument here, so the member at offset 0 is all
  // there is.
  if (!is_64_bit_target()) return takeFromMemory(member(0, pointer), 4);

  const bool isNumber = type->isFloatingPointTy() || type->isVectorTy();
  const RegisterArea& area = isNumber ? kNumbers : kIntegers;
  llvm::BasicBlock* inRegister = builder_.createBlock("va.register");
  llvm::BasicBlock* inMemory = builder_.createBlock("va.memory");
  llvm::BasicBlock* end = builder_.createBlock("va.end");
  Value* offsetPlace = member(area.member, builder_.getInt32Ty());
  Value* offset = builder_.CreateLoad(builder_.getInt32Ty(), offsetPlace, "offset");
  // The sixth integer register is taken at offset 40. The offset is then 48, and all further
  // integers come from memory.
  builder_.CreateCondBr(builder_.CreateICmpULT(offset, builder_.getInt32(area.end)), inRegister, inMemory);

  builder_.continueIn(inRegister);
  Value* saved = builder_.CreateLoad(pointer, member(kSavedRegistersMember, pointer));
  Value* registerAddress = builder_.CreateGEP(byte, saved, offset);
  // The next fetch must find the following register, so the offset is advanced only on this path.
  builder_.CreateStore(builder_.CreateAdd(offset, builder_.getInt32(area.size)), offsetPlace);
  builder_.emitBranchTo(end);

  builder_.continueIn(inMemory);
  Value* memoryAddress = takeFromMemory(member(kMemoryMember, pointer), 8);
  builder_.continueIn(end);

  llvm::PHINode* address = builder_.CreatePHI(pointer, 2);
  // Neither path opens another block, so the blocks created above are still the ones that branch
  // to the end.
  address->addIncoming(registerAddress, inRegister);
  address->addIncoming(memoryAddress, inMemory);
  return address;
}

// An aggregate is passed as its address.
Value* E2lExpr::transFetchedArgument(Value* list, const an_expr_node* node) {
  llvm::Type* type = unit_.types.translate(node->type);
  // Such an argument takes up the room of one pointer, whatever the size of the aggregate.
  if (astTypeIsAggregate(node->type)) type = type->getPointerTo();
  if (type->isVectorTy() && type->getPrimitiveSizeInBits() != 128)
    cannotTranslate("a vector of this size as a variable argument", node->operator_position);
  return builder_.CreateLoad(
      type, builder_.emitPointerCast(addressOfNextArgument(list, type), type->getPointerTo()));
}

Value* E2lExpr::transVarArgOperation(const an_expr_node* node) {
  if (!is_x86_target()) cannotTranslate("variable arguments on this target", node->operator_position);
  const auto listOf = [&](const an_expr_node* list) {
    return builder_.emitPointerCast(transAddressable(list).address, builder_.getInt8PtrTy());
  };
  Value* list = listOf(node->operands);
  switch (node->operation.kind) {
    case eok_va_arg:
      return transFetchedArgument(list, node);
    case eok_va_copy:
      // The destination is the first operand, the source the second.
      return builder_.CreateIntrinsic(llvm::Intrinsic::vacopy, {}, {list, listOf(node->operands->next)});
    case eok_va_start:
      // LLVM allows va_start only in a function with variable arguments, so the function being
      // built is asked.
      if (!builder_.GetInsertBlock()->getParent()->isVarArg())
        cannotTranslate("va_start without an ellipsis parameter", node->operator_position);
      return builder_.CreateIntrinsic(llvm::Intrinsic::vastart, {}, {list});
    default:
      return builder_.CreateIntrinsic(llvm::Intrinsic::vaend, {}, {list});
  }
}

}  // namespace diz2llvm
