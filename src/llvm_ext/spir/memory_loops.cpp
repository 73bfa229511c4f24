// Optimisers make `memset`, `memcpy` and `memmove` of loops over arrays. Here these become loops again, which
// our optimisers know how to unroll, and whose elements take one access each.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// What selection writes out access by access.
constexpr uint64_t kShortLength = 64;

bool isPrivateArray(const Value* pointer) {
  const auto* object = dyn_cast<AllocaInst>(getUnderlyingObject(pointer));
  return object && object->getAllocatedType()->isArrayTy();
}

bool isConstantTable(const Value* pointer) {
  const auto* variable = dyn_cast<GlobalVariable>(getUnderlyingObject(pointer));
  return variable && variable->isConstant();
}

// Structs are copied whole, and a copied table must be seen as one.
bool wasLoop(const MemIntrinsic& operation) {
  if (operation.isVolatile()) return false;
  const auto* transfer = dyn_cast<MemTransferInst>(&operation);
  if (transfer && isConstantTable(transfer->getRawSource())) return false;
  const auto* length = dyn_cast<ConstantInt>(operation.getLength());
  if (!length) return true;
  return length->getValue().ugt(kShortLength) &&
         (isPrivateArray(operation.getRawDest()) || (transfer && isPrivateArray(transfer->getRawSource())));
}

// The most bytes that an access takes at the pointer. Private arrays go to registers, element by element.
uint64_t widestAccess(const Value* pointer, const DataLayout& layout) {
  constexpr uint64_t kWidest = 16;
  const auto* object = dyn_cast<AllocaInst>(getUnderlyingObject(pointer));
  if (!object) return kWidest;
  Type* type = object->getAllocatedType();
  while (auto* array = dyn_cast<ArrayType>(type)) type = array->getElementType();
  return type->isSingleValueType() ? std::min(PowerOf2Floor(layout.getTypeStoreSize(type)), kWidest) : 4;
}

class Loop {
 public:
  explicit Loop(MemIntrinsic& operation)
      : operation_(operation),
        transfer_(dyn_cast<MemTransferInst>(&operation)),
        counter_(operation.getLength()->getType()) {
    const DataLayout& layout = operation.getModule()->getDataLayout();
    const KnownBits length = computeKnownBits(operation.getLength(), layout);
    size_ = std::min(uint64_t{1} << std::min(length.countMinTrailingZeros(), 4u),
                     operation.getDestAlign().valueOrOne().value());
    size_ = std::min(size_, widestAccess(operation.getRawDest(), layout));
    if (transfer_)
      size_ = std::min({size_, transfer_->getSourceAlign().valueOrOne().value(),
                        widestAccess(transfer_->getRawSource(), layout)});
    part_ = IntegerType::get(operation.getContext(), 8 * std::min<uint64_t>(size_, 4));
    element_ = size_ > 4 ? static_cast<Type*>(FixedVectorType::get(part_, size_ / 4)) : part_;
  }

  void replaceOperation() {
    IRBuilder<> builder(&operation_);
    Value* count = builder.CreateLShr(operation_.getLength(), Log2_64(size_), "", /*isExact=*/true);
    to_ = elements(builder, operation_.getRawDest());
    if (transfer_) from_ = elements(builder, transfer_->getRawSource());
    if (auto* fill = dyn_cast<MemSetInst>(&operation_)) value_ = spread(builder, fill->getValue());

    Value* isEmpty = builder.CreateICmpEQ(count, ConstantInt::get(counter_, 0));
    Instruction* body = SplitBlockAndInsertIfThen(builder.CreateNot(isEmpty), &operation_, false);
    if (mayMoveUp()) {
      builder.SetInsertPoint(body);
      Value* movesUp = builder.CreateICmpULT(from_, to_);
      Instruction *fromTheEnd, *fromTheStart;
      SplitBlockAndInsertIfThenElse(movesUp, body, &fromTheEnd, &fromTheStart);
      addLoop(*fromTheEnd, count, /*isBackward=*/true);
      body = fromTheStart;
    }
    addLoop(*body, count, /*isBackward=*/false);
    operation_.eraseFromParent();
  }

 private:
  // Different memories don't overlap.
  bool mayMoveUp() const {
    return isa<MemMoveInst>(operation_) &&
           transfer_->getSourceAddressSpace() == transfer_->getDestAddressSpace();
  }

  Value* elements(IRBuilder<>& builder, Value* pointer) const {
    return builder.CreatePointerCast(pointer,
                                     element_->getPointerTo(pointer->getType()->getPointerAddressSpace()));
  }

  // The byte in each byte of an element.
  Value* spread(IRBuilder<>& builder, Value* byte) const {
    const APInt ones = APInt::getSplat(part_->getBitWidth(), APInt(8, 1));
    Value* part = builder.CreateMul(builder.CreateZExt(byte, part_), ConstantInt::get(part_, ones));
    return size_ > 4 ? builder.CreateVectorSplat(size_ / 4, part) : part;
  }

  // In place of `before`'s position, behind which its block goes on.
  void addLoop(Instruction& before, Value* count, bool isBackward) const {
    BasicBlock* entry = before.getParent();
    BasicBlock* exit = SplitBlock(entry, &before);
    BasicBlock* body = BasicBlock::Create(entry->getContext(), "", entry->getParent(), exit);
    entry->getTerminator()->setSuccessor(0, body);

    IRBuilder<> builder(body);
    builder.SetCurrentDebugLocation(operation_.getDebugLoc());
    Constant* const one = ConstantInt::get(counter_, 1);
    PHINode* round = builder.CreatePHI(counter_, 2);
    Value* next = builder.CreateAdd(round, one, "", /*HasNUW=*/true);
    Value* index = isBackward ? builder.CreateSub(count, next, "", /*HasNUW=*/true) : round;
    const Align alignment(size_);
    Value* value = from_ ? builder.CreateAlignedLoad(
                               element_, builder.CreateInBoundsGEP(element_, from_, index), alignment)
                         : value_;
    builder.CreateAlignedStore(value, builder.CreateInBoundsGEP(element_, to_, index), alignment);
    builder.CreateCondBr(builder.CreateICmpULT(next, count), body, exit);
    round->addIncoming(ConstantInt::get(counter_, 0), entry);
    round->addIncoming(next, body);
  }

  MemIntrinsic& operation_;
  MemTransferInst* const transfer_;
  Type* const counter_;
  uint64_t size_;  // of an element that one access moves
  IntegerType* part_;
  Type* element_;  // one part, or several
  Value *to_ = nullptr, *from_ = nullptr, *value_ = nullptr;
};

}  // namespace

void restoreMemoryLoops(Module& module) {
  SmallVector<MemIntrinsic*, 16> operations;
  for (Function& function : module)
    for (Instruction& instruction : instructions(function))
      if (auto* operation = dyn_cast<MemIntrinsic>(&instruction); operation && wasLoop(*operation))
        operations.push_back(operation);
  for (MemIntrinsic* operation : operations) Loop(*operation).replaceOperation();
}

}  // namespace KivSpir
