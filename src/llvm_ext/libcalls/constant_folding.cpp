// Builtins with constant arguments become constants, in every pass that uses LLVM's folder, and denormal
// floats compare as on the chip: the linker hands the calls of the folder's entries to the wrappers at the
// end of this file. A builtin is "__", a family, an operation and a type, as in `__hsail_nsqrt_f32`.
#include <cmath>

#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm_ext/support/hook.h"

namespace llvm {
namespace {

// Each includes the one behind it.
enum class Family { Any, Prefixed, Hsail };

using Operands = ArrayRef<Constant*>;
using Fold = Constant* (*)(Type* result, Operands operands);

// The chip keeps the denormals of doubles.
bool isFlushed(const APFloat& number) {
  return number.isDenormal() && &number.getSemantics() == &APFloat::IEEEsingle();
}

// Floats that the GPU would flush are left to it, like infinities and NaN.
bool isOrdinary(const APFloat& number) { return number.isFinite() && !isFlushed(number); }

bool areOrdinary(Type* result, Operands operands, size_t count) {
  return operands.size() == count && (result->isFloatTy() || result->isDoubleTy()) &&
         all_of(operands, [&](const Constant* operand) {
           return operand->getType() == result && isa<ConstantFP>(operand) &&
                  isOrdinary(cast<ConstantFP>(operand)->getValue());
         });
}

const APFloat& valueOf(const Constant* operand) { return cast<ConstantFP>(operand)->getValue(); }

Constant* ifOrdinary(Constant* result) { return isOrdinary(valueOf(result)) ? result : nullptr; }

template <double (*function)(double)>
Constant* unary(Type* result, Operands operands) {
  if (!areOrdinary(result, operands, 1)) return nullptr;
  return ifOrdinary(ConstantFP::get(result, function(valueOf(operands[0]).convertToDouble())));
}

// Hosts reduce the largest angles with too few digits for a result near 0.
template <double (*function)(double)>
Constant* ofAngle(Type* result, Operands operands) {
  constexpr double kMaxAngle = 0x1p26;
  if (!areOrdinary(result, operands, 1)) return nullptr;
  if (result->isDoubleTy() && std::fabs(valueOf(operands[0]).convertToDouble()) > kMaxAngle) return nullptr;
  return unary<function>(result, operands);
}

template <double (*function)(double, double)>
Constant* binary(Type* result, Operands operands) {
  if (!areOrdinary(result, operands, 2)) return nullptr;
  const double value =
      function(valueOf(operands[0]).convertToDouble(), valueOf(operands[1]).convertToDouble());
  return ifOrdinary(ConstantFP::get(result, value));
}

double powerOfTen(double x) { return std::pow(10.0, x); }
double reciprocal(double x) { return 1 / x; }
double minimum(double x, double y) { return y < x ? y : x; }
double maximum(double x, double y) { return y > x ? y : x; }

// Rounds once.
Constant* fusedMultiplyAdd(Type* result, Operands operands) {
  if (!areOrdinary(result, operands, 3)) return nullptr;
  APFloat value = valueOf(operands[0]);
  value.fusedMultiplyAdd(valueOf(operands[1]), valueOf(operands[2]), APFloat::rmNearestTiesToEven);
  return ifOrdinary(ConstantFP::get(result, value));
}

Constant* loadExponent(Type* result, Operands operands) {
  const auto* exponent = operands.size() == 2 ? dyn_cast<ConstantInt>(operands[1]) : nullptr;
  if (!exponent || !areOrdinary(result, operands.take_front(), 1)) return nullptr;
  const APFloat value = scalbn(valueOf(operands[0]), exponent->getValue().sextOrTrunc(32).getSExtValue(),
                               APFloat::rmNearestTiesToEven);
  return isFlushed(value) ? nullptr : ConstantFP::get(result, value);
}

Constant* flushed(Constant* number) {
  const APFloat& value = valueOf(number);
  if (!isFlushed(value)) return number;
  return ConstantFP::get(number->getContext(), APFloat::getZero(value.getSemantics(), value.isNegative()));
}

Constant* flushToZero(Type* result, Operands operands) {
  const bool fits = operands.size() == 1 && isa<ConstantFP>(operands[0]) && operands[0]->getType() == result;
  return fits ? flushed(operands[0]) : nullptr;
}

Constant* testNaN(Type* result, Operands operands) {
  if (operands.size() != 1 || !isa<ConstantFP>(operands[0]) || !result->isIntegerTy()) return nullptr;
  return ConstantInt::get(result, valueOf(operands[0]).isNaN());
}

// The bits of the mask: two kinds of NaN, then the classes from minus infinity up to infinity.
unsigned classOf(const APFloat& value) {
  constexpr unsigned kSignaling = 0, kQuiet = 1, kNegativeZero = 5, kPositiveZero = 6;
  if (value.isNaN()) return value.isSignaling() ? kSignaling : kQuiet;
  const unsigned fromZero = value.isZero() ? 0 : value.isDenormal() ? 1 : value.isFinite() ? 2 : 3;
  return value.isNegative() ? kNegativeZero - fromZero : kPositiveZero + fromZero;
}

Constant* testClass(Type* result, Operands operands) {
  if (operands.size() != 2 || !isa<ConstantFP>(operands[0]) || !isa<ConstantInt>(operands[1]) ||
      !result->isIntegerTy())
    return nullptr;
  return ConstantInt::get(
      result, cast<ConstantInt>(operands[1])->getLimitedValue() >> classOf(valueOf(operands[0])) & 1);
}

template <const APInt& (*choose)(const APInt&, const APInt&)>
Constant* chooseInteger(Type* result, Operands operands) {
  const auto fits = [&](const Constant* operand) {
    return isa<ConstantInt>(operand) && operand->getType() == result;
  };
  if (operands.size() != 2 || !all_of(operands, fits)) return nullptr;
  return ConstantInt::get(result, choose(operands[0]->getUniqueInteger(), operands[1]->getUniqueInteger()));
}

struct Operation {
  StringLiteral name;
  Family family;
  Fold fold;
};

// The first row that fits holds.
constexpr Operation kOperations[] = {
    {"abs", Family::Any, unary<std::fabs>},
    {"acos", Family::Any, unary<std::acos>},
    {"asin", Family::Any, unary<std::asin>},
    {"atan", Family::Any, unary<std::atan>},
    {"atan2", Family::Any, binary<std::atan2>},
    {"ceil", Family::Any, unary<std::ceil>},
    {"class", Family::Prefixed, testClass},
    {"copysign", Family::Hsail, binary<std::copysign>},
    {"cos", Family::Any, ofAngle<std::cos>},
    {"cosf", Family::Any, ofAngle<std::cos>},
    {"cosh", Family::Any, unary<std::cosh>},
    {"exp", Family::Any, unary<std::exp>},
    {"exp10", Family::Any, unary<powerOfTen>},
    {"exp2", Family::Any, unary<std::exp2>},
    {"fabs", Family::Any, unary<std::fabs>},
    {"fldexp", Family::Any, loadExponent},
    {"floor", Family::Any, unary<std::floor>},
    {"fma", Family::Prefixed, fusedMultiplyAdd},
    {"fmod", Family::Any, binary<std::fmod>},
    {"ftz", Family::Prefixed, flushToZero},
    {"isnan", Family::Any, testNaN},
    {"ldexp", Family::Any, loadExponent},
    {"log", Family::Any, unary<std::log>},
    {"log10", Family::Any, unary<std::log10>},
    {"log2", Family::Any, unary<std::log2>},
    {"mad", Family::Prefixed, fusedMultiplyAdd},
    {"max", Family::Any, binary<maximum>},
    {"max_s32", Family::Hsail, chooseInteger<APIntOps::smax>},
    {"max_s64", Family::Hsail, chooseInteger<APIntOps::smax>},
    {"max_u32", Family::Hsail, chooseInteger<APIntOps::umax>},
    {"max_u64", Family::Hsail, chooseInteger<APIntOps::umax>},
    {"min", Family::Any, binary<minimum>},
    {"min_s32", Family::Hsail, chooseInteger<APIntOps::smin>},
    {"min_s64", Family::Hsail, chooseInteger<APIntOps::smin>},
    {"min_u32", Family::Hsail, chooseInteger<APIntOps::umin>},
    {"min_u64", Family::Hsail, chooseInteger<APIntOps::umin>},
    {"ncos", Family::Hsail, ofAngle<std::cos>},
    {"nexp2", Family::Hsail, unary<std::exp2>},
    {"nfma", Family::Hsail, fusedMultiplyAdd},
    {"nlog2", Family::Hsail, unary<std::log2>},
    {"nrcp", Family::Hsail, unary<reciprocal>},
    {"nsin", Family::Hsail, ofAngle<std::sin>},
    {"nsqrt", Family::Hsail, unary<std::sqrt>},
    {"pow", Family::Any, binary<std::pow>},
    {"round", Family::Hsail, unary<std::nearbyint>},  // the chip rounds to even
    {"round", Family::Any, unary<std::round>},
    {"sin", Family::Any, ofAngle<std::sin>},
    {"sinf", Family::Any, ofAngle<std::sin>},
    {"sinh", Family::Any, unary<std::sinh>},
    {"sqrt", Family::Any, unary<std::sqrt>},
    {"sqrtf", Family::Any, unary<std::sqrt>},
    {"tan", Family::Any, ofAngle<std::tan>},
    {"tanh", Family::Any, unary<std::tanh>},
};

// A name with neither family nor type is the program's own, whatever it says.
const Operation* parseBuiltinName(StringRef name) {
  if (!name.consume_front("__")) return nullptr;
  Family family = Family::Any;
  if (name.consume_front("hsail_"))
    family = Family::Hsail;
  else if (name.consume_front("kivil_") || name.consume_front("native_") || name.consume_front("qrn_"))
    family = Family::Prefixed;
  if (!name.consume_back("_f32") && !name.consume_back("_f64") && family == Family::Any) return nullptr;
  for (const Operation& operation : kOperations)
    if (operation.name == name && operation.family <= family) return &operation;
  return nullptr;
}

}  // namespace

// The symbols' names stand in cmake/llvm.cmake, too.
#define KCL_CAN_FOLD "_ZN4llvm21canConstantFoldCallToEPKNS_8CallBaseEPKNS_8FunctionE"
#define KCL_FOLD                                                                               \
  "_ZN4llvm16ConstantFoldCallEPKNS_8CallBaseEPNS_8FunctionENS_8ArrayRefIPNS_8ConstantEEEPKNS_" \
  "17TargetLibraryInfoE"
#define KCL_FOLD_COMPARISON "_ZN4llvm30ConstantFoldCompareInstructionENS_7CmpInst9PredicateEPNS_8ConstantES3_"
decltype(canConstantFoldCallTo) stockCanFold asm("__real_" KCL_CAN_FOLD), wrappedCanFold
    asm("__wrap_" KCL_CAN_FOLD);
decltype(ConstantFoldCall) stockFold asm("__real_" KCL_FOLD), wrappedFold asm("__wrap_" KCL_FOLD);
using FoldComparison = Constant*(CmpInst::Predicate, Constant*, Constant*);
FoldComparison stockFoldComparison asm("__real_" KCL_FOLD_COMPARISON), wrappedFoldComparison
    asm("__wrap_" KCL_FOLD_COMPARISON);

bool wrappedCanFold(const CallBase* call, const Function* callee) {
  return parseBuiltinName(callee->getName()) || stockCanFold(call, callee);
}

Constant* wrappedFold(const CallBase* call, Function* callee, Operands operands,
                      const TargetLibraryInfo* library) {
  const Operation* operation = parseBuiltinName(callee->getName());
  return operation ? operation->fold(callee->getReturnType(), operands)
                   : stockFold(call, callee, operands, library);
}

// Of vectors, it is asked for each element.
Constant* wrappedFoldComparison(CmpInst::Predicate predicate, Constant* left, Constant* right) {
  const KIVLLVMContextHook* hook = getKIVLLVMContextHook(left->getContext());
  if (hook && hook->IsGPU && isa<ConstantFP>(left) && isa<ConstantFP>(right)) {
    left = flushed(left);
    right = flushed(right);
  }
  return stockFoldComparison(predicate, left, right);
}

}  // namespace llvm
