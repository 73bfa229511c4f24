// Long vectors of bytes or shorts are loaded, stored and combined bit by bit as vectors of words.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {
namespace {

// Null for a type that stays.
Type* coarseTypeOf(Type* type) {
  constexpr unsigned kFewestElements = 5, kWordBits = 32;
  const auto* vector = dyn_cast<FixedVectorType>(type);
  if (!vector || (!type->isIntOrIntVectorTy(8) && !type->isIntOrIntVectorTy(16))) return nullptr;
  const unsigned bits = type->getPrimitiveSizeInBits();
  if (vector->getNumElements() < kFewestElements || bits % kWordBits != 0) return nullptr;
  return FixedVectorType::get(Type::getIntNTy(type->getContext(), kWordBits), bits / kWordBits);
}

bool coarsen(Instruction& instruction) {
  auto* const load = dyn_cast<LoadInst>(&instruction);
  auto* const store = dyn_cast<StoreInst>(&instruction);
  if (!load && !store && !instruction.isBitwiseLogicOp()) return false;
  Type* const coarse = coarseTypeOf(store ? store->getValueOperand()->getType() : instruction.getType());
  if (!coarse) return false;

  IRBuilder<> builder(&instruction);
  const auto operand = [&](unsigned i) {
    Value* const value = instruction.getOperand(i);
    Type* const type = value->getType();
    return builder.CreateBitCast(
        value, type->isPointerTy() ? coarse->getPointerTo(type->getPointerAddressSpace()) : coarse,
        "castvec");
  };
  Value* const first = operand(0);
  if (store) {
    builder.CreateAlignedStore(first, operand(1), store->getAlign(), store->isVolatile());
  } else {
    Value* const result =
        load ? builder.CreateAlignedLoad(coarse, first, load->getAlign(), load->isVolatile())
             : builder.CreateBinOp(cast<BinaryOperator>(instruction).getOpcode(), first, operand(1));
    instruction.replaceAllUsesWith(builder.CreateBitCast(result, instruction.getType()));
  }
  instruction.eraseFromParent();
  return true;
}

}  // namespace

bool coarsenVectors(Function& function, const Settings&) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(function)))
    changed |= coarsen(instruction);
  return changed;
}

}  // namespace llvm::HSAIL
