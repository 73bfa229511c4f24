// Fields that are wider than a bank are cut through a cast to a vector.
#include "llvm_ext/opencl_passes/bank_pieces.h"

namespace llvm {

VectorType* BankPieces::Field::lanes() const {
  Type* lane =
      piece->isVectorTy() ? Type::getIntNTy(piece->getContext(), piece->getPrimitiveSizeInBits()) : piece;
  return FixedVectorType::get(lane, count);
}

std::optional<BankPieces::Field> BankPieces::cut(Type* field, unsigned bankBits) {
  Type* scalar = field->getScalarType();
  if (!scalar->isIntegerTy() && !scalar->isFloatingPointTy()) return {};
  const unsigned bits = field->getPrimitiveSizeInBits(), scalarBits = scalar->getPrimitiveSizeInBits();
  if (std::max(scalarBits, bankBits) % std::min(scalarBits, bankBits) != 0) return {};
  if (bits <= bankBits) return Field{field, field, 1};
  if (bits % bankBits != 0) return {};
  Type* piece = scalarBits > bankBits   ? Type::getIntNTy(field->getContext(), bankBits)
                : scalarBits < bankBits ? FixedVectorType::get(scalar, bankBits / scalarBits)
                                        : scalar;
  return Field{field, piece, bits / bankBits};
}

std::optional<BankPieces> BankPieces::of(Type* type, const DataLayout& layout, unsigned bankBits,
                                         bool allowsNarrowFields) {
  const uint64_t bits = layout.getTypeSizeInBits(type);
  if (bits <= bankBits || bits % bankBits != 0) return {};
  const bool hasBankWideElements = (type->isArrayTy() || type->isVectorTy()) &&
                                   type->getContainedType(0)->getPrimitiveSizeInBits() == bankBits;
  if (!hasBankWideElements && (type->isArrayTy() || layout.isBigEndian())) return {};

  SmallVector<Type*, 8> members = {type};
  if (type->isArrayTy()) members.assign(type->getArrayNumElements(), type->getArrayElementType());
  if (type->isStructTy()) members.assign(type->subtype_begin(), type->subtype_end());
  BankPieces pieces;
  pieces.type_ = type;
  for (Type* member : members) {
    const std::optional<Field> field = cut(member, bankBits);
    if (!field || (type->isAggregateType() && member->isVectorTy()) ||
        (member->getPrimitiveSizeInBits() < bankBits && !allowsNarrowFields))
      return {};
    pieces.fields_.push_back(*field);
  }
  return pieces;
}

SmallVector<Type*, 8> BankPieces::types() const {
  SmallVector<Type*, 8> all;
  for (const Field& field : fields_) all.append(field.count, field.piece);
  return all;
}

SmallVector<Value*, 8> BankPieces::split(IRBuilder<>& builder, Value* value) const {
  SmallVector<Value*, 8> pieces;
  for (unsigned index = 0; index < fields_.size(); ++index) {
    const Field& field = fields_[index];
    Value* whole = type_->isAggregateType() ? builder.CreateExtractValue(value, index) : value;
    if (field.count > 1) whole = builder.CreateBitCast(whole, field.lanes());
    for (unsigned lane = 0; lane < field.count; ++lane)
      pieces.push_back(field.count > 1
                           ? builder.CreateBitCast(builder.CreateExtractElement(whole, lane), field.piece)
                           : whole);
  }
  return pieces;
}

Value* BankPieces::join(IRBuilder<>& builder, ArrayRef<Value*> pieces) const {
  Value* value = UndefValue::get(type_);
  for (unsigned index = 0; index < fields_.size(); ++index) {
    const Field& field = fields_[index];
    Value* whole = pieces.front();
    if (field.count > 1) {
      whole = UndefValue::get(field.lanes());
      for (unsigned lane = 0; lane < field.count; ++lane)
        whole = builder.CreateInsertElement(
            whole, builder.CreateBitCast(pieces[lane], field.lanes()->getElementType()), lane);
      whole = builder.CreateBitCast(whole, field.type);
    }
    pieces = pieces.drop_front(field.count);
    value = type_->isAggregateType() ? builder.CreateInsertValue(value, whole, index) : whole;
  }
  return value;
}

}  // namespace llvm
