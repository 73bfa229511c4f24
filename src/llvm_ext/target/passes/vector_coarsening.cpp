// Long vectors of bytes or shorts are loaded, stored and combined bit by bit as vectors of words. Short ones
// are copied in one piece.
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

// Stores what was loaded and what nobody else wants to know.
bool copyWhole(StoreInst& store) {
  auto* const load = dyn_cast<LoadInst>(store.getValueOperand());
  if (!load || !load->hasOneUse() || !load->isSimple() || !store.isSimple()) return false;
  Type* const type = load->getType();
  const unsigned bits = type->getPrimitiveSizeInBits();
  if (!type->isVectorTy() || !(type->isIntOrIntVectorTy(8) || type->isIntOrIntVectorTy(16)) ||
      !(bits == 16 || bits == 32 || bits == 64))
    return false;
  Type* const word = Type::getIntNTy(type->getContext(), std::min(bits, 32u));
  Type* const whole = bits == 64 ? FixedVectorType::get(word, 2) : word;
  const auto pointerTo = [&](IRBuilder<>& builder, Value* place) {
    return builder.CreateBitCast(place, whole->getPointerTo(place->getType()->getPointerAddressSpace()));
  };
  IRBuilder<> atLoad(load), atStore(&store);
  Value* const value =
      atLoad.CreateAlignedLoad(whole, pointerTo(atLoad, load->getPointerOperand()), load->getAlign());
  atStore.CreateAlignedStore(value, pointerTo(atStore, store.getPointerOperand()), store.getAlign());
  store.eraseFromParent();
  load->eraseFromParent();
  return true;
}

}  // namespace

bool coarsenVectors(Function& function, const Settings&) {
  bool changed = false;
  SmallVector<StoreInst*, 8> stores;
  for (Instruction& instruction : instructions(function))
    if (auto* store = dyn_cast<StoreInst>(&instruction)) stores.push_back(store);
  for (StoreInst* store : stores) changed |= copyWhole(*store);
  for (Instruction& instruction : make_early_inc_range(instructions(function)))
    changed |= coarsen(instruction);
  return changed;
}

}  // namespace llvm::HSAIL
