// Makes the vector forms of builtins by halving them, level by level, down to the scalar form.
#include "llvm_ext/link/vector_expansion.h"

#include <optional>

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "support/builtin_names.h"

using namespace llvm;

namespace {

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
  if (!builtin.consume_front("__")) return std::nullopt;
  const bool hasPointer = !suffix.empty() && StringRef("plgr").contains(suffix.front());
  suffix = suffix.drop_front(hasPointer);
  unsigned width;
  if (suffix.consumeInteger(10, width) || !is_contained(kVectorWidths, width)) return std::nullopt;
  if (!kcl::isElementwiseBuiltin(builtin)) return std::nullopt;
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
