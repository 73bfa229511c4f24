// Blocks, stack slots, and the loads and stores of each kind of lvalue.
#include "e2l/build.h"

namespace diz2llvm {
namespace {

using llvm::Constant;
using llvm::Value;

// An aggregate constant with more scalars that aren't zero is copied from constant memory.
constexpr size_t kMostStores = 32;

using ConstantParts = std::vector<std::pair<uint64_t, Constant*>>;

// The scalars and vectors of a constant that aren't zero, by offset. False when there are more than `limit`.
bool collectParts(Constant* value, uint64_t offset, const llvm::DataLayout& layout, size_t limit,
                  ConstantParts& parts) {
  // A null subtree adds no part at all, however large it is, so whoever writes the parts must zero
  // its bytes by other means. Negative zero isn't null to LLVM and is kept as a part.
  if (value->isNullValue()) return true;
  llvm::Type* type = value->getType();
  if (!type->isAggregateType()) {
    parts.emplace_back(offset, value);
    // The count is checked after the part is added, so exactly `limit` parts still pass. After
    // false the list is incomplete and can't stand for the constant.
    return parts.size() <= limit;
  }
  check_stack();
  auto* structType = llvm::dyn_cast<llvm::StructType>(type);
  for (unsigned i = 0; Constant* element = value->getAggregateElement(i); ++i) {
    // A struct's offsets include its padding: in an unpacked {i8, i32} with i32 aligned to 4, the
    // second member stands at 4. An array's elements follow each other by their allocation size.
    const uint64_t place = structType ? layout.getStructLayout(structType)->getElementOffset(i)
                                      : i * layout.getTypeAllocSize(element->getType()).getFixedSize();
    if (!collectParts(element, offset + place, layout, limit, parts)) return false;
  }
  return true;
}

unsigned laneCount(llvm::Type* vector) { return llvm::cast<llvm::FixedVectorType>(vector)->getNumElements(); }

}  // namespace

// The base is built before the member `unit` is set, so its arguments rely on the parameter, which
// hides the member of the same name.
E2lBuild::E2lBuild(E2lModule& unit, llvm::Function* function)
    : IRBuilder(llvm::BasicBlock::Create(unit.context, unit.namesValues ? "entry" : "", function)),
      unit(unit) {
  getInserter().namesValues = unit.namesValues;
}

// ---- blocks ----

llvm::BasicBlock* E2lBuild::createBlock(const llvm::Twine& name) {
  return llvm::BasicBlock::Create(unit.context, unit.namesValues ? name : "", GetInsertBlock()->getParent());
}

// The branch and the move both need the block that is current up to now, so the insert point
// changes last. Moving the block keeps the function's blocks in the order they are filled, not the
// order they were created.
void E2lBuild::continueIn(llvm::BasicBlock* block) {
  emitBranchTo(block);
  block->moveAfter(GetInsertBlock());
  SetInsertPoint(block);
}

void E2lBuild::emitBranchTo(llvm::BasicBlock* target) {
  // A block that has already ended, as by a return, keeps its terminator, since LLVM allows just
  // one for each block.
  if (!GetInsertBlock()->getTerminator()) CreateBr(target);
}

// ---- objects ----

EValue E2lBuild::objectAt(Value* address, const a_type* type, llvm::Align alignment) {
  // Void has no LLVM type that can be stored, so its address becomes one of bytes.
  llvm::Type* stored = is_void_type(type) ? getInt8Ty() : unit.types.translate(type);
  address = emitPointerCast(address, stored->getPointerTo(address->getType()->getPointerAddressSpace()));
  return {address, type, alignment, is_or_has_volatile_qualified_type(type)};
}

// All slots stand at the head of the entry block, in the order of their making.
EValue E2lBuild::emitTemp(const a_type* type, const llvm::Twine& name, an_alignment alignment) {
  const llvm::Align slotAlignment(std::max(alignment, alignment_of_type(type)));
  auto* slot = new llvm::AllocaInst(unit.types.translate(type), 0, nullptr, slotAlignment,
                                    unit.namesValues ? name : "");
  // LLVM promotes slots to registers just in the entry block, and a slot made inside a loop would
  // take new stack on each pass. The first one goes to the front of the block, so the slots also
  // come before code that was emitted earlier.
  if (lastSlot_)
    slot->insertAfter(lastSlot_);
  else
    GetInsertBlock()->getParent()->getEntryBlock().getInstList().push_front(slot);
  lastSlot_ = slot;
  return objectAt(slot, type, slotAlignment);
}

Value* E2lBuild::offsetAddress(Value* address, uint64_t bytes, llvm::Type* type) {
  const unsigned space = address->getType()->getPointerAddressSpace();
  // The offset is in bytes, so the address is stepped as a pointer to i8 and cast afterwards. The
  // step is inbounds: the result must stay within the object or just behind its end.
  if (bytes != 0)
    address = CreateInBoundsGEP(getInt8Ty(), emitPointerCast(address, getInt8PtrTy(space)),
                                llvm::ConstantInt::get(unit.types.getSizeType(), bytes), "ptr");
  return emitPointerCast(address, type->getPointerTo(space));
}

// A bit-field is reached through just the bytes that it touches.
EValue E2lBuild::emitStructElementPtr(const EValue& object, const a_field* field, const a_type* type) {
  // The member gets the largest power of two that divides both: an object aligned to 16 with a
  // field at offset 4 gives 4, while offset 0 keeps 16.
  const llvm::Align alignment = llvm::commonAlignment(object.alignment, field->offset);
  // The type of a selection that is read has lost its qualifiers.
  const bool isVolatile = is_volatile_qualified_type(object.type) ||
                          is_or_has_volatile_qualified_type(type) ||
                          is_or_has_volatile_qualified_type(field->type);
  if (field->is_bit_field) {
    // With 8-bit chars, a field of 5 bits that starts at bit 6 ends at bit 11 and is reached
    // through an i16. One of 3 bits at bit 0 needs just an i8.
    llvm::Type* bytes =
        getIntNTy(llvm::alignTo(field->offset_bit_remainder + field->bit_size, targ_char_bit));
    return {offsetAddress(object.address, field->offset, bytes),
            type,
            alignment,
            isVolatile,
            EValue::EVK_Bitfield,
            field};
  }
  if (is_found_by_offset(field))
    return objectAt(offsetAddress(object.address, field->offset, unit.types.translate(field->type)), type,
                    alignment);
  // The members of a union all start at its own address, so no element is selected and objectAt's
  // cast alone gives the member's type.
  const bool isAtStart = is_union_type(object.type) || size_of_type(object.type) == 0;
  Value* address = isAtStart ? object.address
                             : CreateStructGEP(object.storedType(), object.address,
                                               unit.types.elementOf(field), "structele");
  EValue member = objectAt(address, type, alignment);
  // objectAt judges by `type` alone, which would lose the volatility of the enclosing object or of
  // the declared field.
  member.isVolatile = isVolatile;
  return member;
}

// ---- loads ----

Value* E2lBuild::loadWhole(const EValue& from) {
  return CreateAlignedLoad(from.storedType(), from.address, from.alignment, from.isVolatile, "tmp");
}

Value* E2lBuild::emitLoad(const EValue& from) {
  switch (from.kind) {
    case EValue::EVK_Bitfield:
      return loadBitfield(from);
    case EValue::EVK_VectorProj:
      return emitSelectLanes(loadWhole(from), from.indices);
    case EValue::EVK_VectorElem:
      return CreateExtractElement(loadWhole(from), from.index, "tmp");
    default:
      return loadWhole(from);
  }
}

Value* E2lBuild::loadBitfield(const EValue& from) {
  const a_field* field = from.field;
  const unsigned above = from.storedType()->getIntegerBitWidth() - field->bit_size;
  // The left shift drops the neighbours above the field, the right shift those below, and an
  // arithmetic one also copies the sign. For 5 bits at bit 6 of an i16, `above` is 11: left by 5
  // puts the field in bits 11 to 15, right by 11 brings it down to bit 0.
  Value* bits = CreateShl(loadWhole(from), above - field->offset_bit_remainder, "tmp");
  bits = field->bit_field_is_signed ? CreateAShr(bits, above, "tmp") : CreateLShr(bits, above, "tmp");
  return CreateIntCast(bits, unit.types.translate(from.type), field->bit_field_is_signed, "conv");
}

// A lane that isn't there reads as zero: LLVM's undefined lanes would spread through what is made of them.
Value* E2lBuild::emitSelectLanes(Value* vector, llvm::ArrayRef<int> indices) {
  llvm::Type* type = vector->getType();
  // Shuffle indices from the lane count upwards pick from the second vector, which is all zeros:
  // with 3 lanes, index 3 reads 0. A single index gives a scalar, not a vector of one lane.
  if (indices.size() > 1) return CreateShuffleVector(vector, Constant::getNullValue(type), indices, "tmp");
  const auto lane = static_cast<unsigned>(indices[0]);
  return lane < laneCount(type) ? CreateExtractElement(vector, getInt32(lane), "tmp")
                                : Constant::getNullValue(type->getScalarType());
}

// ---- stores ----

void E2lBuild::storeWhole(Value* value, const EValue& to) {
  // Pointers may differ in what they point to, and a store needs the exact type of its place.
  // Other values must already have it.
  if (value->getType()->isPointerTy()) value = emitPointerCast(value, to.storedType());
  CreateAlignedStore(value, to.address, to.alignment, to.isVolatile);
}

void E2lBuild::emitStore(Value* value, const EValue& to) {
  if (to.kind == EValue::EVK_Plain) return storeWhole(value, to);
  if (to.kind == EValue::EVK_Bitfield) return storeBitfield(value, to);
  if (to.kind == EValue::EVK_VectorElem) return storeLanes({{to.index, value}}, to);

  llvm::SmallVector<std::pair<Value*, Value*>, 4> lanes;
  for (unsigned i = 0; i < to.indices.size(); ++i) {
    // A write to a lane that isn't there is dropped, as its read gives zero. Storing to lanes 2
    // and 3 of a 3-lane vector writes the value's lane 0 to lane 2 and nothing else.
    if (static_cast<unsigned>(to.indices[i]) >= laneCount(to.storedType())) continue;
    Value* lane = value->getType()->isVectorTy() ? CreateExtractElement(value, getInt32(i), "tmp") : value;
    lanes.emplace_back(getInt32(to.indices[i]), lane);
  }
  storeLanes(lanes, to);
}

void E2lBuild::storeBitfield(Value* value, const EValue& to) {
  const unsigned first = to.field->offset_bit_remainder;
  const auto mask =
      llvm::APInt::getBitsSet(to.storedType()->getIntegerBitWidth(), first, first + to.field->bit_size);
  // For 5 bits at bit 6 of an i16 the mask is 0x7C0, and a value of 3 becomes 0xC0. The mask also
  // cuts off sign bits beyond the field. The other bits of the same bytes are read and written
  // back unchanged.
  Value* bits =
      CreateAnd(CreateShl(CreateZExtOrTrunc(value, to.storedType(), "conv"), first, "tmp"), mask, "tmp");
  storeWhole(CreateOr(bits, CreateAnd(loadWhole(to), ~mask, "tmp"), "tmp"), to);
}

// Each pair is a lane's number and its value. In shared memory the other lanes may be other work-items' to
// write, and aren't touched. A private vector stays one value, which makes it a register.
void E2lBuild::storeLanes(llvm::ArrayRef<std::pair<Value*, Value*>> lanes, const EValue& to) {
  if (to.addressSpace() == as_none) {
    Value* vector = loadWhole(to);
    for (const auto& [index, value] : lanes) vector = CreateInsertElement(vector, value, index, "tmp");
    return storeWhole(vector, to);
  }
  llvm::Type* element = to.storedType()->getScalarType();
  const uint64_t size = unit.layout.getTypeAllocSize(element);
  Value* first = offsetAddress(to.address, 0, element);
  for (const auto& [index, value] : lanes) {
    const auto* known = llvm::dyn_cast<llvm::ConstantInt>(index);
    // A known lane 2 of 4-byte elements lies at 8, so a vector aligned to 16 gives it an alignment
    // of 8. For an index known only at run time the element's size is used, here 4, which holds
    // for whichever lane it is.
    CreateAlignedStore(value, CreateInBoundsGEP(element, first, index, "ptr"),
                       llvm::commonAlignment(to.alignment, known ? known->getZExtValue() * size : size),
                       to.isVolatile);
  }
}

// What has no data may share its place with what has.
static bool isEmptyClass(const a_type* type) {
  // C++ gives even an empty class a size of at least one, so copying that byte could overwrite a
  // member of the enclosing object.
  return is_cplusplus() && f_skip_typerefs(type)->is_empty_class;
}

// The size is that of the destination's type, and just the addresses are used, so neither side may
// be a bit-field or a selection of lanes.
void E2lBuild::emitCopy(const EValue& from, const EValue& to) {
  if (isEmptyClass(to.type)) return;
  CreateMemCpy(to.address, to.alignment, from.address, from.alignment,
               llvm::ConstantInt::get(unit.types.getSizeType(), size_of_type(to.type)),
               from.isVolatile || to.isVolatile);
}

void E2lBuild::emitStoreConstant(Constant* value, const EValue& to) {
  if (!astTypeIsAggregate(to.type)) return emitStore(value, to);
  if (isEmptyClass(to.type)) return;
  // The device's constant memory can't hold addresses.
  ConstantParts parts;
  // With addresses in the constant the limit is lifted, so collectParts can't fail and the value
  // is always built by stores.
  if (!collectParts(value, 0, unit.layout, value->needsRelocation() ? SIZE_MAX : kMostStores, parts)) {
    llvm::GlobalVariable* image = unit.getConstantVar(value, ".init");
    image->setAlignment(to.alignment);
    image->setUnnamedAddr(llvm::GlobalValue::UnnamedAddr::Global);
    return emitCopy({image, to.type, to.alignment}, to);
  }
  const uint64_t size = size_of_type(to.type);
  uint64_t written = 0;
  for (const auto& part : parts) written += unit.layout.getTypeAllocSize(part.second->getType());
  // Zeroing must come before the stores, and is left out when the parts fill the object. Four
  // nonzero i32 fill 16 bytes and need none; an i8 and an i32 in 8 bytes write just 5, so the
  // rest, padding included, is zeroed first.
  if (written < size)
    CreateMemSet(to.address, getInt8(0), llvm::ConstantInt::get(unit.types.getSizeType(), size), to.alignment,
                 to.isVolatile);
  // The constant may be longer than its type, so parts that start behind the object's end are left
  // out.
  for (const auto& [offset, part] : parts)
    if (offset < size)
      CreateAlignedStore(part, offsetAddress(to.address, offset, part->getType()),
                         llvm::commonAlignment(to.alignment, offset), to.isVolatile);
}

}  // namespace diz2llvm
