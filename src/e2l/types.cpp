// Translates types, and lays structs and unions out as the front end did.
#include "e2l/types.h"

namespace diz2llvm {
namespace {

// The member that stands for a whole union: the first of the most aligned, and among them of the largest.
const a_field* representativeOf(const a_type* type) {
  // Pairs compare by alignment first. In a union of char[12], int and float the ranks are (1, 12),
  // (4, 4) and (4, 4): the int wins, and the float, being only equal, doesn't replace it. If there
  // are only bit-fields the result is null.
  const auto rank = [](const a_field* field) {
    return std::pair(alignment_of_field(field), size_of_type(field->type));
  };
  const a_field* best = nullptr;
  for (const a_field* field : each(type->field_list))
    if (!field->is_bit_field && (!best || rank(field) > rank(best))) best = field;
  return best;
}

}  // namespace

llvm::Type* E2lType::translate(const a_type* type) {
  llvm::Type* result = transTypeRecursive(type);
  // Laying out one struct can declare more, so this runs until none is left. Only then has every
  // complete struct that was reached got its body, which callers need for sizes and elements.
  while (!declared_.empty()) {
    const a_type* next = declared_.back();
    declared_.pop_back();
    transStructUnionType(next);
  }
  return result;
}

llvm::Type* E2lType::getBytesType(uint64_t count) const {
  return llvm::ArrayType::get(llvm::Type::getInt8Ty(context_), count);
}

llvm::Type* E2lType::transTypeRecursive(const a_type* type) {
  // Typedefs and repeated declarations lead to one key, so a struct gets a single LLVM type.
  type = canonical_entry(f_skip_typerefs(type));
  if (llvm::Type* known = cache_.lookup(type)) return known;
  check_stack();
  llvm::Type* result = transNewType(type);
  // The entry is made only after the translation, which may itself add to the cache. Recursion
  // through pointers still ends, because a struct is merely declared and its members are not
  // visited here.
  return cache_[type] = result;
}

llvm::Type* E2lType::transNewType(const a_type* type) {
  switch (type->kind) {
    case tk_void:
      return llvm::Type::getVoidTy(context_);
    case tk_integer:
      return llvm::Type::getIntNTy(context_, type->size * targ_char_bit);
    case tk_float:
      return transFloatType(type);
    case tk_pointer: {
      if (type->size != targ_sizeof_pointer) cannotTranslate("a near or far pointer");
      // LLVM has no pointer to void, so a pointer to bytes takes its place.
      llvm::Type* pointee = is_void_type(type->type_pointed_to) ? llvm::Type::getInt8Ty(context_)
                                                                : transTypeRecursive(type->type_pointed_to);
      return pointee->getPointerTo(getAddrSpaceId(type->type_pointed_to));
    }
    case tk_routine:
      return transRoutineType(type);
    case tk_array:
      return llvm::ArrayType::get(transTypeRecursive(type->element_type), type->number_of_elements);
    case tk_vector:
      return llvm::FixedVectorType::get(transTypeRecursive(type->element_type), type->number_of_elements);
    // A pointer to a data member is a plain integer as wide as the front end made it.
    case tk_ptr_to_member:
      if (is_function_type(type->type_pointed_to)) cannotTranslate("a pointer to a member function");
      [[fallthrough]];
    case tk_nullptr:
      return llvm::Type::getIntNTy(context_, type->size * targ_char_bit);
    case tk_struct:
    case tk_union:
      return declareStructUnionType(type);
    default:
      cannotTranslate("this type");
  }
}

llvm::Type* E2lType::transFloatType(const a_type* type) const {
  switch (type->float_kind) {
    case fk_half:
      return llvm::Type::getHalfTy(context_);
    case fk_float:
      return llvm::Type::getFloatTy(context_);
    case fk_double:
      return llvm::Type::getDoubleTy(context_);
    default:
      return llvm::Type::getFP128Ty(context_);
  }
}

// The optimiser looks at all arguments of a call for each that it learns about.
constexpr size_t kMostParameters = 10000;

llvm::Type* E2lType::transRoutineType(const a_type* type) {
  llvm::SmallVector<llvm::Type*> parameters;
  llvm::Type* result = transTypeRecursive(type->return_type);
  // The address for an aggregate result comes first, then the object of a member function, then
  // the declared parameters. A function that takes an int and returns a struct S becomes void (S*,
  // i32). Calls and definitions must keep to this order.
  if (!getReturnTypeABI(type->return_type)) {
    parameters.push_back(result->getPointerTo());
    result = llvm::Type::getVoidTy(context_);
  }
  if (const a_type* object = type->object_type)
    parameters.push_back(transTypeRecursive(object)->getPointerTo(getAddrSpaceId(object)));
  const a_routine_type_supplement* info = routine_type_info(type);
  for (const a_param_type* parameter : each(info->param_type_list)) {
    llvm::Type* translated = transTypeRecursive(parameter->type);
    parameters.push_back(getParamTypeABI(parameter->type) ? translated : translated->getPointerTo());
  }
  // The hidden parameters count too.
  if (parameters.size() > kMostParameters) cannotTranslate("a function with this many parameters");
  return llvm::FunctionType::get(result, parameters, info->has_ellipsis);
}

// ---- structs and unions ----

llvm::Type* E2lType::declareStructUnionType(const a_type* type) {
  // The struct starts opaque, so that a type that points to itself can refer to it. Its place in
  // `declared_` makes translate give it a body later.
  llvm::StructType* result = llvm::StructType::create(context_);
  const a_class_type_supplement* info = type->class_type_supplement;
  const char* prefix = type->kind == tk_union            ? "union."
                       : info && info->declared_as_class ? "class."
                                                         : "struct.";
  if (const char* name = type->source_corresp.name) result->setName(prefix + std::string(name));
  declared_.push_back(type);
  return result;
}

// With its size known.
llvm::Type* E2lType::transMemberType(const a_field* field) {
  llvm::Type* result = transTypeRecursive(field->type);
  // A struct held by value, even inside arrays, must have its body now, because the caller asks
  // for its size and alignment. One behind a pointer can wait. The line above has already put it
  // in the cache, where transStructUnionType looks for it.
  const a_type* innermost = canonical_entry(f_skip_typerefs(skip_array_types(field->type)));
  if (is_class_struct_union_type(innermost)) transStructUnionType(innermost);
  return result;
}

void E2lType::transStructUnionType(const a_type* type) {
  auto* result = llvm::cast<llvm::StructType>(cache_.lookup(type));
  // A struct laid out early as a member is still in `declared_` and comes by again; it is skipped
  // here. An incomplete one stays opaque.
  if (type->incomplete || !result->isOpaque()) return;
  // Empty structs of empty structs double without growing, and LLVM would visit each.
  if (type->size == 0) return result->setBody(llvm::None);
  check_stack();

  llvm::SmallVector<llvm::Type*> elements;
  // The offset just behind the last element. For a char and an int at offset 4 the elements are
  // i8, three bytes of padding and i32.
  uint64_t end = 0;
  const auto addPadding = [&](uint64_t offset) {
    if (offset > end) elements.push_back(getBytesType(offset - end));
  };
  const a_field* only = type->kind == tk_union ? representativeOf(type) : nullptr;
  bool packed = type->is_packed;
  for (const a_field* field : each(type->field_list)) {
    if (field->is_bit_field || is_found_by_offset(field) || (only && field != only)) continue;
    llvm::Type* element = transMemberType(field);
    const llvm::Align natural = layout_.getABITypeAlign(element);
    // If an offset or the whole size is no multiple of the element's natural alignment, as with an
    // int at offset 2, LLVM would add padding of its own and shift the fields. Packing prevents
    // that, and the other offsets stay, since every gap is filled explicitly.
    packed |= !llvm::isAligned(natural, field->offset) || !llvm::isAligned(natural, type->size);
    addPadding(field->offset);
    // The index counts the padding in front: in a struct of a char and an int, the int is element
    // 2.
    fieldElements_[field] = elements.size();
    elements.push_back(element);
    end = field->offset + layout_.getTypeAllocSize(element);
  }
  // The tail brings the struct to the front end's size. A union of char[12] and int becomes an i32
  // and 8 bytes.
  addPadding(type->size);
  result->setBody(elements, packed);
}

}  // namespace diz2llvm
