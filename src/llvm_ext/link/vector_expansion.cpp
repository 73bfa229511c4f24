// Makes the vector forms of builtins by halving them, level by level, down to the scalar form.
#include "llvm_ext/link/vector_expansion.h"

#include <optional>

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace {

// clang-format off
constexpr StringLiteral needExpansionBuiltins[] = {
    "acos", "acosh", "acospi", "asin", "asinh", "asinpi", "atan", "atanpi", "atanh", "cos", "cosh", "cospi",
    "sin", "sinh", "sinpi", "tan", "tanh", "tanpi", "cbrt", "ceil", "erf", "erfc", "exp", "exp2", "exp10",
    "expm1", "fabs", "floor", "lgamma", "log", "log2", "log10", "log1p", "logb", "rint", "round", "rsqrt",
    "sqrt", "trunc", "tgamma", "half_cos", "half_exp", "half_exp2", "half_exp10", "half_log", "half_log2",
    "half_log10", "half_recip", "half_rsqrt", "half_sin", "half_sqrt", "half_tan", "native_cos",
    "native_exp", "native_exp2", "native_exp10", "native_log", "native_log2", "native_log10",
    "native_recip", "native_rsqrt", "native_sin", "native_sqrt", "native_tan", "half_divide", "half_powr",
    "native_divide", "native_powr", "sign", "degrees", "radians", "nan", "clz", "popcnt", "popcount", "abs",
    "ilogb", "atan2", "atan2pi", "copysign", "fdim", "fmax", "fmin", "fmod", "hypot", "nextafter", "pow",
    "powr", "remainder", "mul24", "fract", "modf", "sincos", "upsample", "rootn", "ldexp", "pown", "max",
    "min", "add_sat", "hadd", "rhadd", "mul_hi", "sub_sat", "rotate", "abs_diff", "fma", "mad", "mad_hi",
    "mad_sat", "mad24", "clamp", "mix", "step", "smoothstep", "maxmag", "minmag"};
// clang-format on

constexpr unsigned kVectorWidths[] = {2, 3, 4, 8, 16};

// A builtin's name in its pieces: "__fract_", the letter of a pointer's space, the width, "f32".
struct VariantName {
  StringRef stem;
  bool hasPointer;
  unsigned width;
  StringRef element;

  // The narrower forms point to private memory.
  std::string withWidth(unsigned narrower) const {
    return (stem + (hasPointer ? "p" : "") + (narrower > 1 ? std::to_string(narrower) : "") + element).str();
  }
};

std::optional<VariantName> parseWideName(StringRef name) {
  auto [builtin, suffix] = name.rsplit('_');
  const StringRef stem = name.drop_back(suffix.size());
  if (!builtin.consume_front("__") || !is_contained(needExpansionBuiltins, builtin)) return std::nullopt;
  const bool hasPointer = !suffix.empty() && StringRef("plgr").contains(suffix.front());
  suffix = suffix.drop_front(hasPointer);
  unsigned width;
  if (suffix.consumeInteger(10, width) || !is_contained(kVectorWidths, width)) return std::nullopt;
  return VariantName{stem, hasPointer, width, suffix};
}

// Null unless the type is a vector of `width` elements, or points to one.
Type* narrowed(Type* type, unsigned width, unsigned narrower) {
  auto* vector = dyn_cast<FixedVectorType>(type->isPointerTy() ? type->getPointerElementType() : type);
  if (!vector || vector->getNumElements() != width) return nullptr;
  Type* part =
      narrower > 1 ? FixedVectorType::get(vector->getElementType(), narrower) : vector->getElementType();
  return type->isPointerTy() ? part->getPointerTo() : part;
}

// Null when the program has declared one of the two forms with a type that no builtin has.
Function* declareNarrower(Function& wide, const VariantName& name, unsigned width) {
  SmallVector<Type*, 4> types;  // the result's first
  for (Type* type : wide.getFunctionType()->subtypes()) types.push_back(narrowed(type, name.width, width));
  if (is_contained(types, nullptr) || types.front()->isPointerTy()) return nullptr;
  auto* type = FunctionType::get(types.front(), makeArrayRef(types).drop_front(), false);
  auto* function =
      dyn_cast<Function>(wide.getParent()->getOrInsertFunction(name.withWidth(width), type).getCallee());
  if (function) function->setDoesNotThrow();
  return function;
}

// The elements from `first` to before `end`, and the form that computes them.
struct Part {
  unsigned first;
  unsigned end;
  Function* function;
  const char* callName;
};

Value* loadVectorSlice(IRBuilder<>& builder, const Part& part, Value* vector) {
  if (part.end - part.first == 1)
    return builder.CreateExtractElement(vector, builder.getInt32(part.first), "tmp");
  SmallVector<int, 8> elements;
  for (unsigned i = part.first; i < part.end; ++i) elements.push_back(i);
  return builder.CreateShuffleVector(vector, elements, "tmp");
}

Value* insertVectorSlice(IRBuilder<>& builder, const Part& part, Value* slice, Value* vector) {
  for (unsigned i = part.first; i < part.end; ++i) {
    Value* element = slice->getType()->isVectorTy()
                         ? builder.CreateExtractElement(slice, builder.getInt32(i - part.first), "tmp")
                         : slice;
    vector = builder.CreateInsertElement(vector, element, builder.getInt32(i), "tmp");
  }
  return vector;
}

// What the parts have given so far: the result, and the value for a pointer among the arguments.
struct Joined {
  Value* result;
  Argument* target = nullptr;
  Value* stored = nullptr;
};

void callPart(IRBuilder<>& builder, Function& wide, const Part& part, Joined& joined) {
  SmallVector<Value*, 3> arguments;
  AllocaInst* slot = nullptr;
  for (Argument& argument : wide.args()) {
    if (&argument == joined.target) {
      Type* type = part.function->getArg(argument.getArgNo())->getType()->getPointerElementType();
      arguments.push_back(slot = builder.CreateAlloca(type, nullptr, "ptrres"));
    } else {
      arguments.push_back(loadVectorSlice(builder, part, &argument));
    }
  }
  CallInst* call = builder.CreateCall(part.function, arguments, part.callName);
  call->setCallingConv(part.function->getCallingConv());
  joined.result = insertVectorSlice(builder, part, call, joined.result);
  if (slot)
    joined.stored = insertVectorSlice(
        builder, part, builder.CreateLoad(slot->getAllocatedType(), slot, "tmp"), joined.stored);
}

void buildBody(Function& wide, ArrayRef<Part> parts) {
  IRBuilder<> builder(BasicBlock::Create(wide.getContext(), "entry", &wide));
  Joined joined{UndefValue::get(wide.getReturnType())};
  for (Argument& argument : wide.args()) {
    argument.setName("_p" + Twine(argument.getArgNo() + 1));
    if (!argument.getType()->isPointerTy()) continue;
    joined.target = &argument;
    joined.stored = UndefValue::get(argument.getType()->getPointerElementType());
  }
  for (const Part& part : parts) callPart(builder, wide, part, joined);
  if (joined.target) builder.CreateStore(joined.stored, joined.target);
  builder.CreateRet(joined.result);
  wide.setLinkage(Function::WeakODRLinkage);
}

void checkAndExpand(Function& wide) {
  if (!wide.isDeclaration() || wide.use_empty()) return;
  const std::optional<VariantName> name = parseWideName(wide.getName());
  const auto isPointer = [](const Argument& argument) { return argument.getType()->isPointerTy(); };
  if (!name || count_if(wide.args(), isPointer) != name->hasPointer) return;
  const unsigned half = (name->width + 1) / 2;
  Function* low = declareNarrower(wide, *name, half);
  Function* high = declareNarrower(wide, *name, name->width - half);
  if (!low || !high) return;
  buildBody(wide, {{0, half, low, "lo.call"}, {half, name->width, high, "hi.call"}});
  checkAndExpand(*low);
}

}  // namespace

void clpVectorExpansion(Module& module) {
  for (Function& function : module) checkAndExpand(function);
}
