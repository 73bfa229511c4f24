// Translates constants. An aggregate is first a list of pieces, the members that aren't zero with their
// offsets. Where they fit the declared LLVM type the constant has that type; else it is a packed struct of
// the pieces.
#include "e2l/constants.h"

#include <llvm/IR/Constants.h>

#include "frontend/il/constants.h"

namespace diz2llvm {
namespace {

using llvm::Constant;

// An array's zeros are spelt out when there are at most so many, plus a few for each other element.
constexpr uint64_t kFewZeros = 4096;
constexpr uint64_t kZerosPerElement = 8;
// A range of designators takes a few characters, and its elements would take all memory.
constexpr uint64_t kMostRepeatedBytes = 16 << 20;  // in a module

// An offset is in bytes from the start of the aggregate. packPieces pads forwards only, so pieces
// must be listed by rising offset.
struct Piece {
  uint64_t offset;
  Constant* value;
};
using Pieces = std::vector<Piece>;

// Hands out an aggregate's members one by one, with the repeats expanded. Null behind the last.
class Members {
 public:
  explicit Members(const a_constant* first) : current_(first) {}

  const a_constant* next() {
    // A repeat stays current until it has been handed out `count` times, then the loop steps past
    // it. It is a loop because another repeat with a count of zero may follow.
    while (current_ && current_->kind == ck_init_repeat && taken_ == current_->count) {
      current_ = current_->next;
      taken_ = 0;
    }
    if (!current_ || current_->kind != ck_init_repeat)
      return current_ ? std::exchange(current_, current_->next) : nullptr;
    ++taken_;
    return current_->constant;
  }

 private:
  const a_constant* current_;
  uint64_t taken_ = 0;
};

// Gaps before, between and behind the pieces are filled with zero bytes. An i32 at 4 and an i8 at
// 12 in 16 bytes give 4 zero bytes, the i32, 4 zero bytes, the i8 and 3 zero bytes. The struct is
// packed so that LLVM adds no padding of its own and these offsets hold.
Constant* packPieces(E2lModule& unit, const Pieces& pieces, uint64_t size) {
  std::vector<Constant*> elements;
  uint64_t end = 0;
  const auto addPadding = [&](uint64_t offset) {
    if (offset > end) elements.push_back(Constant::getNullValue(unit.types.getBytesType(offset - end)));
  };
  for (const Piece& piece : pieces) {
    addPadding(piece.offset);
    elements.push_back(piece.value);
    end = piece.offset + unit.layout.getTypeAllocSize(piece.value->getType());
  }
  addPadding(size);
  return llvm::ConstantStruct::getAnon(unit.context, elements, true);
}

// ---- structs and unions ----

void addBitField(E2lModule& unit, const a_field* field, uint64_t value, Pieces& pieces) {
  llvm::IntegerType* byteType = llvm::Type::getInt8Ty(unit.context);
  // Each set bit goes into a piece of one byte. With 8-bit chars, the value 5 in 3 bits from bit 6
  // sets places 6 and 8: 0x40 in the first byte and 0x01 in the next. Bits of the value above the
  // field's size are dropped.
  for (unsigned bit = 0; bit < field->bit_size && bit < 64; ++bit) {
    if (!(value >> bit & 1)) continue;
    const unsigned place = field->offset_bit_remainder + bit;
    const uint64_t offset = field->offset + place / targ_char_bit;
    // Neighbouring fields can share a byte. Just the last piece is compared, which is enough as
    // long as the fields come by rising offset.
    if (pieces.empty() || pieces.back().offset != offset)
      pieces.push_back({offset, Constant::getNullValue(byteType)});
    Constant*& byte = pieces.back().value;
    byte = llvm::ConstantExpr::getOr(byte, llvm::ConstantInt::get(byteType, 1u << place % targ_char_bit));
  }
}

Pieces piecesOfStruct(E2lModule& unit, const a_constant* first, const a_type* type) {
  const a_field* field = type->field_list;
  // A designator in front names the field that the first value belongs to, as for a union member
  // other than the first. Without one the values start at the first field.
  if (first && first->kind == ck_designator) {
    field = first->field;
    first = first->next;
  }
  Pieces pieces;
  Members members(first);
  for (; field; field = field->next) {
    // An unnamed bit-field takes no initializer. It has to be passed over before a member is
    // fetched, or each later value would land one field too early.
    if (field->is_bit_field && !field->source_corresp.name) continue;
    const a_constant* member = members.next();
    // Fields without an initializer are zero, and leave no piece just like those with an explicit
    // zero.
    if (!member) break;
    Constant* value = transConst(unit, member, field->type);
    if (value->isNullValue()) continue;
    // Pieces hold whole bytes, so a bit-field's value must be a number whose bits can be spread
    // over them. An address isn't known until linking.
    if (!field->is_bit_field)
      pieces.push_back({field->offset, value});
    else if (auto* number = llvm::dyn_cast<llvm::ConstantInt>(value))
      addBitField(unit, field, number->getZExtValue(), pieces);
    else
      cannotTranslate("an address in a bit field");
  }
  return pieces;
}

Constant* transConstStruct(E2lModule& unit, const a_constant* constant, const a_type* type) {
  const Pieces pieces = piecesOfStruct(unit, constant->first_constant, type);
  auto* declared = llvm::cast<llvm::StructType>(unit.types.translate(type));
  const llvm::StructLayout* places = unit.layout.getStructLayout(declared);
  std::vector<Constant*> elements;
  auto piece = pieces.begin();
  for (llvm::Type* element : declared->elements()) {
    // Pieces are matched with the declared elements in order. An element without a match becomes
    // zero and the piece waits for a later one. The size of `elements` is the index of the element
    // being decided.
    const bool fits = piece != pieces.end() && piece->value->getType() == element &&
                      piece->offset == places->getElementOffset(elements.size());
    elements.push_back(fits ? (piece++)->value : Constant::getNullValue(element));
  }
  // A piece that is left over found no element of its type at its offset, for example a float
  // where the declared element is an i32. The list built so far is then dropped and the pieces are
  // packed.
  return piece == pieces.end() ? llvm::ConstantStruct::get(declared, elements)
                               : packPieces(unit, pieces, type->size);
}

// ---- arrays and vectors ----

Constant* transConstArray(E2lModule& unit, const a_constant* constant, const a_type* type) {
  auto* declared = llvm::cast<llvm::ArrayType>(unit.types.translate(type));
  const uint64_t stride = size_of_type(type->element_type);
  Pieces pieces;
  uint64_t index = 0;
  bool fits = true;
  for (const a_constant* member : each(constant->first_constant)) {
    const bool repeats = member->kind == ck_init_repeat;
    const uint64_t count = repeats ? member->count : 1;
    Constant* value = transConst(unit, repeats ? member->constant : member, type->element_type);
    if (!value->isNullValue()) {
      // Just the copies beyond the first count, and repeated zeros cost nothing. 1000 times a
      // nonzero 4-byte element adds 3996 bytes to the module's sum, which is checked before the
      // pieces are made.
      unit.repeatedBytes += (count - 1) * stride;
      if (unit.repeatedBytes > kMostRepeatedBytes) cannotTranslate("an initializer of this size");
      for (uint64_t i = 0; i < count; ++i) pieces.push_back({(index + i) * stride, value});
      // An LLVM array holds elements of one type, so a single element that was packed into another
      // type rules out the declared array.
      fits &= value->getType() == declared->getElementType();
    }
    // Zeros advance the index too, since they leave no piece that would show their place.
    index += count;
  }

  const uint64_t length = declared->getNumElements();
  if (pieces.empty() && index <= length) return Constant::getNullValue(declared);
  // Packing is also for more elements than declared, as in a flexible member, and for sparse
  // arrays. Of 5000 elements, one piece allows a length of 4096 + 8 = 4104, so it is packed; 200
  // pieces allow 5696, so all elements are listed.
  if (!fits || index > length || length > kFewZeros + kZerosPerElement * pieces.size())
    return packPieces(unit, pieces, std::max(length, index) * stride);
  std::vector<Constant*> elements(length, Constant::getNullValue(declared->getElementType()));
  for (const Piece& piece : pieces) elements[piece.offset / stride] = piece.value;
  return llvm::ConstantArray::get(declared, elements);
}

// The literal is cut or filled to the length of the array. A flexible member takes it whole.
Constant* transConstString(E2lModule& unit, const a_constant* constant, const a_type* type) {
  const uint64_t size = is_incomplete_array_type(type) ? constant->length : type->size;
  std::string bytes(constant->value, std::min(constant->length, size));
  // A literal of 6 bytes in an array of 10 gets 4 zero bytes. In one of 10000 it would need 9994,
  // so it stays short and packPieces adds the rest as one zero value.
  if (size - bytes.size() <= kFewZeros) bytes.resize(size);
  Constant* text = llvm::ConstantDataArray::getRaw(bytes, bytes.size() / size_of_type(type->element_type),
                                                   unit.types.translate(type->element_type));
  return bytes.size() == size ? text : packPieces(unit, {{0, text}}, size);
}

Constant* transConstVector(E2lModule& unit, const a_constant* constant, const a_type* type) {
  llvm::SmallVector<Constant*, 16> lanes;
  Members members(constant->first_constant);
  // Lanes without an initializer are zero, and members beyond the last lane are ignored.
  while (lanes.size() < type->number_of_elements) {
    const a_constant* member = members.next();
    lanes.push_back(member ? transConst(unit, member, type->element_type)
                           : Constant::getNullValue(unit.types.translate(type->element_type)));
  }
  return llvm::ConstantVector::get(lanes);
}

Constant* transConstAgg(E2lModule& unit, const a_constant* constant, const a_type* type) {
  if (type->kind == tk_array) return transConstArray(unit, constant, type);
  if (type->kind == tk_vector) return transConstVector(unit, constant, type);
  if (is_class_struct_union_type(type)) return transConstStruct(unit, constant, type);
  const a_constant* only = constant->first_constant;  // a scalar in braces
  // Empty braces give zero.
  return only ? transConst(unit, only, type) : Constant::getNullValue(unit.types.translate(type));
}

// ---- scalars ----

Constant* transConstInt(E2lModule& unit, const a_constant* constant, llvm::Type* type) {
  const uint64_t value = constant->integer_value;
  // For a vector type LLVM repeats the number in each lane.
  if (type->isIntOrIntVectorTy()) return llvm::ConstantInt::get(type, value);
  // A number used as an address, such as a null pointer, is first made as wide as the size type.
  if (type->isPointerTy())
    return llvm::ConstantExpr::getIntToPtr(llvm::ConstantInt::get(unit.types.getSizeType(), value), type);
  if (value != 0) cannotTranslate("this constant");
  return Constant::getNullValue(type);
}

Constant* addressedBy(E2lModule& unit, const a_constant* constant) {
  switch (constant->address.kind) {
    case abk_routine:
      return unit.getFunction(constant->address.routine);
    case abk_variable:
      // Such a variable has an address only while its function runs, so no constant can hold it.
      if (const a_storage_class storage = constant->address.variable->storage_class;
          storage == sc_auto || storage == sc_register)
        cannotTranslate("the address of an automatic variable in a constant");
      return unit.getGlobal(constant->address.variable);
    case abk_constant:
      // The inner constant becomes an object of its own, whose contents come through transConst
      // again, so constants can point to constants to some depth.
      return transConstObject(unit, constant->address.constant);
    default:
      cannotTranslate("the address of a label");
  }
}

Constant* transConstAddr(E2lModule& unit, const a_constant* constant, llvm::Type* type) {
  Constant* address = addressedBy(unit, constant);
  // The offset counts bytes and may be negative, hence the i8 pointer and the signed number. An
  // address 2 elements into an array of 4-byte integers has offset 8.
  if (constant->address.offset != 0) {
    llvm::Type* byte = llvm::Type::getInt8Ty(unit.context);
    address = castConstantPointer(address, byte->getPointerTo(address->getType()->getPointerAddressSpace()));
    address = llvm::ConstantExpr::getGetElementPtr(
        byte, address, llvm::ConstantInt::getSigned(unit.types.getSizeType(), constant->address.offset));
  }
  // An address can also initialize an integer that it was cast to.
  return type->isPointerTy() ? castConstantPointer(address, type)
                             : llvm::ConstantExpr::getPtrToInt(address, type);
}

}  // namespace

Constant* transConst(E2lModule& unit, const a_constant* constant, const a_type* type) {
  // Nested aggregates and addressed constants come back here, so the depth of the recursion
  // follows the source.
  check_stack();
  type = f_skip_typerefs(type);
  llvm::Type* translated = unit.types.translate(type);
  if (constant->kind == ck_integer) return transConstInt(unit, constant, translated);
  // A pointer to member is handled here just when its translation is a plain integer; another form
  // falls through to the refusal at the end.
  if (constant->kind == ck_ptr_to_member && translated->isIntegerTy())
    return llvm::ConstantInt::get(translated, member_address_value(*constant->member_address));
  if (constant->kind == ck_aggregate) return transConstAgg(unit, constant, type);
  if (constant->kind == ck_string && type->kind == tk_array) return transConstString(unit, constant, type);
  if (constant->kind == ck_address && translated->isIntOrPtrTy())
    return transConstAddr(unit, constant, translated);
  if (constant->kind == ck_float && translated->isFPOrFPVectorTy())
    return llvm::ConstantFP::get(translated, static_cast<double>(constant->float_value));
  cannotTranslate("this constant");
}

Constant* transConstObject(E2lModule& unit, const a_constant* constant) {
  const unsigned space = getAddrSpaceId(constant->type);
  llvm::GlobalVariable* object =
      unit.getConstantVar(transConst(unit, constant, constant->type), ".str", space);
  // The object may have become a packed struct, which LLVM aligns to 1 by default, so the source
  // type's alignment is set explicitly.
  object->setAlignment(llvm::Align(alignment_of_type(constant->type)));
  // Users expect a pointer to the declared type, whatever type the object got.
  return castConstantPointer(object, unit.types.translate(constant->type)->getPointerTo(space));
}

}  // namespace diz2llvm
