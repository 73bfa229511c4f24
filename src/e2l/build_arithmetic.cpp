// Arithmetic, comparisons and conversions. Divisions, and conversions of floats to integers, become
// instructions even when all is constant: the optimiser gives some value to those that have none in LLVM.
#include "e2l/build.h"

namespace diz2llvm {
namespace {

using llvm::BinaryOperator;
using llvm::CmpInst;
using llvm::Constant;
using llvm::Value;

struct Comparison {
  an_expr_operator_kind op;
  CmpInst::Predicate ofUnsigned, ofSigned, ofFloats;
};
constexpr Comparison kComparisons[] = {
    {eok_eq, CmpInst::ICMP_EQ, CmpInst::ICMP_EQ, CmpInst::FCMP_OEQ},
    {eok_ne, CmpInst::ICMP_NE, CmpInst::ICMP_NE, CmpInst::FCMP_UNE},
    {eok_gt, CmpInst::ICMP_UGT, CmpInst::ICMP_SGT, CmpInst::FCMP_OGT},
    {eok_lt, CmpInst::ICMP_ULT, CmpInst::ICMP_SLT, CmpInst::FCMP_OLT},
    {eok_ge, CmpInst::ICMP_UGE, CmpInst::ICMP_SGE, CmpInst::FCMP_OGE},
    {eok_le, CmpInst::ICMP_ULE, CmpInst::ICMP_SLE, CmpInst::FCMP_OLE},
};

bool hasThreeLanes(llvm::Type* type) {
  const auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type);
  return vector && vector->getNumElements() == 3;
}

}  // namespace

// ---- arithmetic ----

Value* E2lBuild::emitBinary(an_expr_operator_kind op, Value* left, Value* right, const a_type* type) {
  if (op == eok_shiftl || op == eok_shiftr) right = normShiftValue(right, left->getType());
  if (left->getType() != right->getType()) cannotTranslate("an operation on these types");
  if (left->getType()->isFPOrFPVectorTy()) return emitFloatBinary(op, left, right);

  const bool isSigned = astTypeIsSigned(type);
  // Narrow integers and lanes wrap.
  const bool cannotWrap = isSigned && is_integral_type(type) && !astTypeIsPromotable(type);
  switch (op) {
    case eok_add:
      return CreateAdd(left, right, "tmp", false, cannotWrap);
    case eok_subtract:
      return CreateSub(left, right, "tmp", false, cannotWrap);
    case eok_multiply:
      return CreateMul(left, right, "tmp");
    case eok_divide:
      return Insert(
          BinaryOperator::Create(isSigned ? BinaryOperator::SDiv : BinaryOperator::UDiv, left, right), "tmp");
    case eok_remainder:
      return Insert(
          BinaryOperator::Create(isSigned ? BinaryOperator::SRem : BinaryOperator::URem, left, right), "tmp");
    case eok_shiftl:
      return CreateShl(left, right, "tmp");
    case eok_shiftr:
      return isSigned ? CreateAShr(left, right, "tmp") : CreateLShr(left, right, "tmp");
    case eok_and:
      return CreateAnd(left, right, "tmp");
    case eok_or:
      return CreateOr(left, right, "tmp");
    default:
      return CreateXor(left, right, "tmp");
  }
}

Value* E2lBuild::emitFloatBinary(an_expr_operator_kind op, Value* left, Value* right) {
  switch (op) {
    case eok_add:
      return CreateFAdd(left, right, "tmp");
    case eok_subtract:
      return CreateFSub(left, right, "tmp");
    case eok_multiply:
      return CreateFMul(left, right, "tmp");
    case eok_divide:
      if (settings.kiv_opencl_enable_precisefp32 && !is_x86_target() &&
          left->getType()->getScalarType()->isFloatTy())
        return CreateCall(unit.getPreciseFunction("div", left->getType(), 2), {left, right}, "tmp");
      return CreateFDiv(left, right, "tmp");
    default:
      cannotTranslate("this operation on floating-point values");
  }
}

// Counts are taken modulo the width of what is shifted.
Value* E2lBuild::normShiftValue(Value* count, llvm::Type* type) {
  if (auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type); vector && !count->getType()->isVectorTy())
    count = CreateVectorSplat(vector->getNumElements(), count, "conv");
  return CreateAnd(CreateZExtOrTrunc(count, type, "conv"), type->getScalarSizeInBits() - 1, "tmp");
}

// ---- truth ----

Value* E2lBuild::emitCompare(an_expr_operator_kind op, Value* left, Value* right, const a_type* type) {
  const Comparison& row =
      *llvm::find_if(kComparisons, [op](const Comparison& each) { return each.op == op; });
  if (left->getType()->isPointerTy() && right->getType()->isPointerTy())
    right = emitPointerCast(right, left->getType());
  if (left->getType() != right->getType()) cannotTranslate("a comparison of these types");
  if (left->getType()->isFPOrFPVectorTy()) return CreateFCmp(row.ofFloats, left, right, "cmp");
  return CreateICmp(astTypeIsSigned(type) ? row.ofSigned : row.ofUnsigned, left, right, "cmp");
}

Value* E2lBuild::emitConvToBool(Value* value) {
  if (auto* widened = llvm::dyn_cast<llvm::ZExtInst>(value); widened && widened->getSrcTy()->isIntegerTy(1)) {
    Value* bit = widened->getOperand(0);
    if (widened->use_empty()) widened->eraseFromParent();
    return bit;
  }
  Constant* zero = Constant::getNullValue(value->getType());
  return value->getType()->isFPOrFPVectorTy() ? CreateFCmpUNE(value, zero, "tobool")
                                              : CreateICmpNE(value, zero, "tobool");
}

Value* E2lBuild::emitTruthValue(Value* bits, const a_type* type) {
  return CreateIntCast(bits, unit.types.translate(type), is_vector_type(type), "cmp.ext");
}

// ---- pointers ----

Value* E2lBuild::normIndex(Value* index, const a_type* type) {
  return CreateIntCast(index, unit.types.getSizeType(), astTypeIsSigned(type), "conv");
}

Value* E2lBuild::emitPointerAdd(Value* pointer, Value* index, const llvm::Twine& name) {
  llvm::Type* element = pointer->getType()->getPointerElementType();
  if (!element->isSized()) cannotTranslate("arithmetic on this pointer");
  return CreateGEP(element, pointer, index, name);
}

Value* E2lBuild::emitPdiff(Value* left, Value* right, const a_type* pointerType) {
  llvm::IntegerType* number = unit.types.getSizeType();
  Value* from = CreatePtrToInt(left, number, "sub.ptr.lhs.cast");
  Value* bytes = CreateSub(from, CreatePtrToInt(right, number, "sub.ptr.rhs.cast"), "sub.ptr.sub");
  const uint64_t size = size_of_type(type_pointed_to(pointerType));
  return size > 1 ? CreateExactSDiv(bytes, llvm::ConstantInt::get(number, size), "sub.ptr.div") : bytes;
}

Value* E2lBuild::emitPointerCast(Value* pointer, llvm::Type* type) {
  if (auto* constant = llvm::dyn_cast<Constant>(pointer)) return castConstantPointer(constant, type);
  return CreatePointerBitCastOrAddrSpaceCast(pointer, type, "conv");
}

// ---- conversions ----

Value* E2lBuild::transCastScalar(Value* value, const a_type* from, const a_type* to) {
  if (is_bool_type(to) && !is_bool_type(from)) return emitTruthValue(emitConvToBool(value), to);
  llvm::Type* source = value->getType();
  llvm::Type* target = unit.types.translate(to);
  if (source == target) return value;
  if (source->isVectorTy()) return emitReinterpret(value, target);
  if (auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(target)) {
    llvm::Type* element = vector->getElementType();
    if (!is_bool_type(from))
      value = transCastScalar(value, from, skip_vector_type(to));
    else if (element->isIntegerTy())  // true fills its lanes with -1
      value = CreateSExt(emitConvToBool(value), element, "frombool");
    else
      value = CreateSIToFP(emitConvToBool(value), element, "frombool");
    return CreateVectorSplat(vector->getNumElements(), value, "conv");
  }
  if (source->isPointerTy() && target->isPointerTy()) return emitPointerCast(value, target);
  if (source->isPointerTy() && target->isIntegerTy()) return CreatePtrToInt(value, target, "conv");
  if (source->isIntegerTy() && target->isPointerTy())
    return CreateIntToPtr(normIndex(value, from), target, "conv");
  if (source->isPointerTy() || target->isPointerTy()) cannotTranslate("this cast");
  return transVectorConvert(value, from, to);
}

Value* E2lBuild::transVectorConvert(Value* value, const a_type* from, const a_type* to) {
  llvm::Type* target = unit.types.translate(to);
  if (value->getType()->isIntOrIntVectorTy()) {
    const bool isSigned = astTypeIsSigned(from);
    if (target->isIntOrIntVectorTy()) return CreateIntCast(value, target, isSigned, "conv");
    return isSigned ? CreateSIToFP(value, target, "conv") : CreateUIToFP(value, target, "conv");
  }
  if (target->isFPOrFPVectorTy()) return CreateFPCast(value, target, "conv");
  const auto opcode = astTypeIsSigned(to) ? llvm::Instruction::FPToSI : llvm::Instruction::FPToUI;
  return Insert(llvm::CastInst::Create(opcode, value, target), "conv");
}

Value* E2lBuild::emitReinterpret(Value* value, llvm::Type* type) {
  llvm::Type* source = value->getType();
  if (source->isPointerTy() && type->isPointerTy()) return emitPointerCast(value, type);
  if (source->isPointerTy())
    return emitReinterpret(CreatePtrToInt(value, unit.types.getSizeType(), "conv"), type);
  if (type->isPointerTy())
    return CreateIntToPtr(emitReinterpret(value, unit.types.getSizeType()), type, "conv");
  if (source->getPrimitiveSizeInBits() == type->getPrimitiveSizeInBits())
    return CreateBitCast(value, type, "conv");
  if (hasThreeLanes(source)) return emitReinterpret(emitSelectLanes(value, {0, 1, 2, 3}), type);
  if (!hasThreeLanes(type)) cannotTranslate("a reinterpretation as a type of another size");
  return emitSelectLanes(emitReinterpret(value, llvm::FixedVectorType::get(type->getScalarType(), 4)),
                         {0, 1, 2});
}

}  // namespace diz2llvm
