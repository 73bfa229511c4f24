// Emits instructions for one function. It picks them by the IL's types, which know the signs that LLVM's
// don't.
#pragma once

#include <llvm/IR/IRBuilder.h>

#include "e2l/module.h"

namespace diz2llvm {

// An object in memory, or a part of one that has no address of its own.
struct EValue {
  enum EValueKind : uint8_t { EVK_Plain, EVK_Bitfield, EVK_VectorProj, EVK_VectorElem };

  // Of the object; of the byte where a bit-field begins; of the vector whose lanes are meant.
  llvm::Value* address = nullptr;
  const a_type* type = nullptr;  // of what is meant
  llvm::Align alignment;         // of the address
  bool isVolatile = false;
  EValueKind kind = EVK_Plain;

  const a_field* field = nullptr;  // EVK_Bitfield
  // EVK_VectorProj: the lanes, of which the fourth of a vector of three isn't there.
  llvm::SmallVector<int, 4> indices = {};
  llvm::Value* index = nullptr;  // EVK_VectorElem

  llvm::Type* storedType() const { return address->getType()->getPointerElementType(); }
  unsigned addressSpace() const { return address->getType()->getPointerAddressSpace(); }
};

// Names cost time, and few readers of a module want those of values.
class E2lInserter : public llvm::IRBuilderDefaultInserter {
 public:
  void InsertHelper(llvm::Instruction* instruction, const llvm::Twine& name, llvm::BasicBlock* block,
                    llvm::BasicBlock::iterator place) const override {
    IRBuilderDefaultInserter::InsertHelper(instruction, namesValues ? name : "", block, place);
  }

  bool namesValues = true;
};

class E2lBuild : public llvm::IRBuilder<llvm::ConstantFolder, E2lInserter> {
 public:
  // Starts the function's entry block.
  E2lBuild(E2lModule& unit, llvm::Function* function);

  // ---- blocks ----

  llvm::BasicBlock* createBlock(const llvm::Twine& name);
  // Goes on in a block, which follows the current one. That falls through to it unless it has a terminator.
  void continueIn(llvm::BasicBlock* block);
  // Ends the current block, unless it has a terminator.
  void emitBranchTo(llvm::BasicBlock* target);

  // ---- memory ----

  // The object of a type at an address, which may point to anything.
  EValue objectAt(llvm::Value* address, const a_type* type, llvm::Align alignment);
  EValue emitTemp(const a_type* type, const llvm::Twine& name = "tmp", an_alignment alignment = 0);
  EValue emitStructElementPtr(const EValue& object, const a_field* field, const a_type* type);

  llvm::Value* emitLoad(const EValue& from);
  void emitStore(llvm::Value* value, const EValue& to);
  void emitCopy(const EValue& from, const EValue& to);
  // The constant has the object's size and offsets, but any type.
  void emitStoreConstant(llvm::Constant* value, const EValue& to);
  // One lane gives a scalar.
  llvm::Value* emitSelectLanes(llvm::Value* vector, llvm::ArrayRef<int> indices);

  // ---- arithmetic ----

  // `type` is that of the left operand.
  llvm::Value* emitBinary(an_expr_operator_kind op, llvm::Value* left, llvm::Value* right,
                          const a_type* type);
  // One bit, or one for each lane.
  llvm::Value* emitCompare(an_expr_operator_kind op, llvm::Value* left, llvm::Value* right,
                           const a_type* type);
  llvm::Value* emitConvToBool(llvm::Value* value);
  // True is 1 as a scalar and -1 in a lane.
  llvm::Value* emitTruthValue(llvm::Value* bits, const a_type* type);

  llvm::Value* normIndex(llvm::Value* index, const a_type* type);
  llvm::Value* emitPointerAdd(llvm::Value* pointer, llvm::Value* index, const llvm::Twine& name = "tmp");
  llvm::Value* emitPdiff(llvm::Value* left, llvm::Value* right, const a_type* pointerType);

  // ---- conversions ----

  // As a cast in C does it.
  llvm::Value* transCastScalar(llvm::Value* value, const a_type* from, const a_type* to);
  // Numbers, or vectors lane by lane.
  llvm::Value* transVectorConvert(llvm::Value* value, const a_type* from, const a_type* to);
  // The same bits as another type. A vector of three counts as one of four.
  llvm::Value* emitReinterpret(llvm::Value* value, llvm::Type* type);
  llvm::Value* emitPointerCast(llvm::Value* pointer, llvm::Type* type);

  E2lModule& unit;

 private:
  llvm::Value* offsetAddress(llvm::Value* address, uint64_t bytes, llvm::Type* type);
  llvm::Value* loadWhole(const EValue& from);
  void storeWhole(llvm::Value* value, const EValue& to);
  llvm::Value* loadBitfield(const EValue& from);
  void storeBitfield(llvm::Value* value, const EValue& to);
  void storeLanes(llvm::ArrayRef<std::pair<llvm::Value*, llvm::Value*>> lanes, const EValue& to);

  llvm::Value* emitFloatBinary(an_expr_operator_kind op, llvm::Value* left, llvm::Value* right);
  llvm::Value* normShiftValue(llvm::Value* count, llvm::Type* type);

  llvm::AllocaInst* lastSlot_ = nullptr;
};

}  // namespace diz2llvm
