// GNU C's builtin functions whose arguments are known only at run time.
#include "e2l/gnu_builtins.h"

#include <llvm/IR/Intrinsics.h>

namespace diz2llvm {
namespace {

using llvm::Value;

Value* countZeros(E2lBuild& builder, llvm::Intrinsic::ID intrinsic, Value* number) {
  // The false flag keeps zero a defined input, for which LLVM returns the width: 32 for an i32.
  return builder.CreateBinaryIntrinsic(intrinsic, number, builder.getFalse());
}

// The place of the lowest bit, counted from 1.
Value* findFirstSet(E2lBuild& builder, Value* number) {
  Value* zero = llvm::Constant::getNullValue(number->getType());
  // For 8, which is 1000 in binary, cttz gives 3 and the place is 4. For a 32-bit zero the sum
  // would be 33, so the select puts 0 there instead.
  Value* place = builder.CreateAdd(countZeros(builder, llvm::Intrinsic::cttz, number),
                                   llvm::ConstantInt::get(number->getType(), 1));
  return builder.CreateSelect(builder.CreateICmpEQ(number, zero), zero, place);
}

Value* magnitude(E2lBuild& builder, Value* number) {
  return builder.CreateUnaryIntrinsic(llvm::Intrinsic::fabs, number);
}
Value* infinity(Value* number) { return llvm::ConstantFP::getInfinity(number->getType()); }

Value* isNormal(E2lBuild& builder, Value* number) {
  const llvm::fltSemantics& semantics = number->getType()->getFltSemantics();
  Value* smallest = llvm::ConstantFP::get(number->getType(), llvm::APFloat::getSmallestNormalized(semantics));
  Value* size = magnitude(builder, number);
  // Normal numbers reach from the smallest normalized one up to, but not including, infinity. Both
  // comparisons are ordered, so NaN fails them.
  return builder.CreateAnd(builder.CreateFCmpOGE(size, smallest),
                           builder.CreateFCmpOLT(size, infinity(number)));
}

// Chooses among its arguments: for NaN, infinity, normal, subnormal and zero.
Value* classify(E2lBuild& builder, llvm::ArrayRef<Value*> arguments) {
  // The number comes last, after the five results to choose from, so six arguments are needed.
  Value* number = arguments.back();
  Value* isZero = builder.CreateFCmpOEQ(number, llvm::ConstantFP::getNullValue(number->getType()));
  // The selects are built from the inside out, and a later one overrides those before it.
  // Subnormal has no test of its own: it is what remains when the number is neither zero, normal,
  // infinite nor NaN.
  Value* result = builder.CreateSelect(isZero, arguments[4], arguments[3]);
  result = builder.CreateSelect(isNormal(builder, number), arguments[2], result);
  result = builder.CreateSelect(builder.CreateFCmpOEQ(magnitude(builder, number), infinity(number)),
                                arguments[1], result);
  // An unordered comparison of a number with itself holds only for NaN.
  return builder.CreateSelect(builder.CreateFCmpUNO(number, number), arguments[0], result);
}

}  // namespace

Value* transGnuBuiltin(E2lBuild& builder, a_builtin_function_kind kind, llvm::ArrayRef<Value*> arguments) {
  Value* first = arguments.empty() ? nullptr : arguments[0];
  switch (kind) {
    case bfk_constant_p:
      // LLVM settles the answer during optimisation, when more operands may have become constants.
      return builder.CreateIntrinsic(llvm::Intrinsic::is_constant, first->getType(), first);
    case bfk_builtin_abs:
      // With false, the most negative number is returned unchanged; with true it would be poison.
      return builder.CreateBinaryIntrinsic(llvm::Intrinsic::abs, first, builder.getFalse());
    case bfk_builtin_clz:
      return countZeros(builder, llvm::Intrinsic::ctlz, first);
    case bfk_builtin_ctz:
      return countZeros(builder, llvm::Intrinsic::cttz, first);
    case bfk_builtin_ffs:
      return findFirstSet(builder, first);
    case bfk_builtin_parity:
      // The lowest bit of the count tells odd from even: 7 has three bits set, which gives 1.
      return builder.CreateAnd(builder.CreateUnaryIntrinsic(llvm::Intrinsic::ctpop, first), 1);
    case bfk_builtin_popcount:
      return builder.CreateUnaryIntrinsic(llvm::Intrinsic::ctpop, first);
    case bfk_builtin_isnan:
      return builder.CreateFCmpUNO(first, first);
    case bfk_builtin_isinf:
      // Dropping the sign lets one comparison cover both infinities.
      return builder.CreateFCmpOEQ(magnitude(builder, first), infinity(first));
    case bfk_builtin_isfinite:
      // Ordered, so NaN isn't finite, and neither infinity is less than itself.
      return builder.CreateFCmpOLT(magnitude(builder, first), infinity(first));
    case bfk_builtin_isnormal:
      return isNormal(builder, first);
    default:
      return classify(builder, arguments);
  }
}

}  // namespace diz2llvm
