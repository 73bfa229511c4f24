// The vector builtins of x86 that are intrinsics. Of those that LLVM has dropped it still knows the meaning,
// for the sake of old bitcode, and rewrites a call of one in plain IR.
#include <llvm/IR/AutoUpgrade.h>
#include <llvm/IR/IntrinsicsX86.h>

#include "e2l/cpu/cpu.h"

namespace diz2llvm {
namespace {

using llvm::StringRef;
using llvm::Value;
using Values = llvm::ArrayRef<Value*>;

constexpr std::pair<const char*, const char*> kIntrinsics[] = {
#define X86_BUILTIN(builtin, intrinsic) {builtin, intrinsic},
#include "e2l/cpu/x86_builtins.def"
#undef X86_BUILTIN
};

Value* convertOperand(E2lBuild& builder, Value* value, llvm::Type* type) {
  if (type->isVoidTy()) return value;
  if (value->getType()->isIntegerTy() && type->isIntegerTy())
    return builder.CreateZExtOrTrunc(value, type, "conv");
  if (!value->getType()->isPointerTy() &&
      value->getType()->getPrimitiveSizeInBits() != type->getPrimitiveSizeInBits())
    cannotTranslate("a call of this builtin");
  return builder.emitReinterpret(value, type);
}

Value* callIntrinsic(E2lBuild& builder, llvm::Intrinsic::ID id, Values arguments, llvm::Type* result) {
  llvm::Function* intrinsic = llvm::Intrinsic::getDeclaration(&builder.unit.module, id);
  if (intrinsic->arg_size() != arguments.size()) cannotTranslate("a call of this builtin");
  std::vector<Value*> converted;
  for (const llvm::Argument& parameter : intrinsic->args()) {
    converted.push_back(convertOperand(builder, arguments[parameter.getArgNo()], parameter.getType()));
    if (parameter.hasAttribute(llvm::Attribute::ImmArg) && !llvm::isa<llvm::ConstantInt>(converted.back()))
      cannotTranslate("an immediate operand that is not constant");
  }
  return convertOperand(builder, builder.CreateCall(intrinsic, converted), result);
}

Value* callFormerIntrinsic(E2lBuild& builder, const std::string& name, Values arguments, llvm::Type* result) {
  std::vector<Value*> values;
  std::vector<llvm::Type*> types;
  for (Value* argument : arguments) {
    // Only the conversions take an integer that is no immediate.
    if (argument->getType()->isIntegerTy() && !llvm::isa<llvm::ConstantInt>(argument) &&
        !StringRef(name).contains(".cvtsi"))
      cannotTranslate("an immediate operand that is not constant");
    values.push_back(argument->getType()->isPointerTy()
                         ? builder.emitPointerCast(argument, builder.getInt8PtrTy())
                         : argument);
    types.push_back(values.back()->getType());
  }
  auto* former = llvm::Function::Create(llvm::FunctionType::get(result, types, false),
                                        llvm::Function::ExternalLinkage, name, builder.unit.module);
  const llvm::WeakTrackingVH value = builder.CreateCall(former, values);
  llvm::UpgradeCallsToIntrinsic(former);
  if (builder.unit.module.getFunction(name)) cannotTranslate("a call of this builtin");
  return result->isVoidTy() ? values[0] : &*value;
}

// The control register is read and written through memory.
Value* transMxcsr(E2lBuild& builder, Values arguments) {
  llvm::BasicBlock& entry = builder.GetInsertBlock()->getParent()->getEntryBlock();
  Value* slot = llvm::IRBuilder<>(&entry, entry.begin()).CreateAlloca(builder.getInt32Ty(), nullptr, "tmp");
  if (!arguments.empty()) builder.CreateStore(arguments[0], slot);
  builder.CreateIntrinsic(
      arguments.empty() ? llvm::Intrinsic::x86_sse_stmxcsr : llvm::Intrinsic::x86_sse_ldmxcsr, {},
      builder.emitPointerCast(slot, builder.getInt8PtrTy()));
  return builder.CreateLoad(builder.getInt32Ty(), slot, "stmxcsr");
}

Value* transPSStore(E2lBuild& builder, Values arguments, uint64_t half) {
  Value* halves =
      builder.CreateBitCast(arguments[1], llvm::FixedVectorType::get(builder.getInt64Ty(), 2), "cast");
  return builder.CreateAlignedStore(
      builder.CreateExtractElement(halves, half, "extract"),
      builder.emitPointerCast(arguments[0], builder.getInt64Ty()->getPointerTo()), llvm::Align(4));
}

}  // namespace

Value* transX86Builtin(E2lBuild& builder, StringRef name, Values arguments, llvm::Type* result) {
  const StringRef operation = name.drop_front(StringRef("__builtin_ia32_").size());
  if (Value* plain = transPlainX86Builtin(builder, operation, arguments, result)) return plain;
  if (const llvm::Intrinsic::ID id = llvm::Intrinsic::getIntrinsicForGCCBuiltin("x86", name))
    return callIntrinsic(builder, id, arguments, result);

  if (operation == "ldmxcsr" || operation == "stmxcsr") return transMxcsr(builder, arguments);
  if (operation == "storelps" || operation == "storehps")
    return transPSStore(builder, arguments, operation == "storehps");

  const auto* row = llvm::find_if(kIntrinsics, [&](const auto& each) { return operation == each.first; });
  if (row == std::end(kIntrinsics)) cannotTranslate("a builtin of SSE5");
  const std::string intrinsic = "llvm.x86." + std::string(row->second);
  const llvm::Intrinsic::ID id = llvm::Function::lookupIntrinsicID(intrinsic);
  return id ? callIntrinsic(builder, id, arguments, result)
            : callFormerIntrinsic(builder, intrinsic, arguments, result);
}

// Of the address, whether it is for writing, and how long it should stay near, the last two may be left out.
Value* transPrefetch(E2lBuild& builder, Values arguments) {
  const auto hint = [&](size_t position, uint64_t usual, uint64_t most) {
    const auto* given =
        position < arguments.size() ? llvm::dyn_cast<llvm::ConstantInt>(arguments[position]) : nullptr;
    return builder.getInt32(given ? given->getLimitedValue(most) : usual);
  };
  constexpr uint32_t kDataCache = 1;
  return builder.CreateIntrinsic(llvm::Intrinsic::prefetch, arguments[0]->getType(),
                                 {arguments[0], hint(1, 0, 1), hint(2, 3, 3), builder.getInt32(kDataCache)});
}

}  // namespace diz2llvm
