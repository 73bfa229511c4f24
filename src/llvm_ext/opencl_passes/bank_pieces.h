#pragma once
#include <optional>

#include "llvm/IR/IRBuilder.h"

// A value as a row of pieces, none wider than a bank of local memory.
namespace llvm {

class BankPieces {
 public:
  // Nothing for a type that can't be cut, or needn't be. Narrow fields of a struct are pieces of their own,
  // if they are allowed.
  static std::optional<BankPieces> of(Type* type, const DataLayout& layout, unsigned bankBits,
                                      bool allowsNarrowFields);

  SmallVector<Type*, 8> types() const;
  SmallVector<Value*, 8> split(IRBuilder<>& builder, Value* value) const;
  Value* join(IRBuilder<>& builder, ArrayRef<Value*> pieces) const;

 private:
  // A member of a struct or array, or else the whole value.
  struct Field {
    Type* type;
    Type* piece;
    unsigned count;

    // The field as a vector with a lane for each piece.
    VectorType* lanes() const;
  };
  static std::optional<Field> cut(Type* field, unsigned bankBits);

  Type* type_ = nullptr;
  SmallVector<Field, 4> fields_;
};

}  // namespace llvm
