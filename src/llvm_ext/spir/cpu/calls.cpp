// How a kernel meets a CPU's runtime: the stub through which it is called, and the routines that hand out
// local memory and printf.
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// Constants can't hold the result of a call, so those that are built on the old value become instructions.
void replaceInFunction(Constant& old, Value* replacement, IRBuilder<>& builder) {
  const Function* function = builder.GetInsertBlock()->getParent();
  old.replaceUsesWithIf(replacement, [&](Use& use) {
    const auto* instruction = dyn_cast<Instruction>(use.getUser());
    return instruction && instruction->getFunction() == function;
  });
  for (User* user : SmallVector<User*, 8>(old.users())) {
    auto* expression = dyn_cast<ConstantExpr>(user);
    if (!expression) continue;
    Instruction* instruction = builder.Insert(expression->getAsInstruction(), "tmp");
    instruction->replaceUsesOfWith(&old, replacement);
    replaceInFunction(*expression, instruction, builder);
  }
}

// The arguments lie one behind the other. A vector of three has no padding, and nothing is aligned to more
// than 16.
class ArgumentBlock {
 public:
  ArgumentBlock(IRBuilder<>& builder, Argument& start)
      : builder_(builder), start_(start), layout_(start.getParent()->getParent()->getDataLayout()) {}

  Value* take(const Argument& argument) {
    constexpr uint64_t kMostAlignment = 16;
    Type* type = argument.hasByValAttr() ? argument.getParamByValType() : argument.getType();
    if (!type->isSized())
      throw Refusal{"an argument of " + argument.getParent()->getName().str() + " has no size"};
    const Align alignment = std::min(layout_.getABITypeAlign(type), Align(kMostAlignment));
    const uint64_t size = layout_.getTypeStoreSize(type);
    offset_ = alignTo(offset_, alignment);
    Value* bytes = builder_.CreateConstGEP1_32(builder_.getInt8Ty(), &start_, offset_, "ptr");
    offset_ += size;
    if (!argument.hasByValAttr())
      return builder_.CreateAlignedLoad(type, builder_.CreateBitCast(bytes, type->getPointerTo(), "conv"),
                                        alignment, "tmp");
    AllocaInst* copy = builder_.CreateAlloca(type, nullptr, "tmp");
    builder_.CreateMemCpy(copy, copy->getAlign(), bytes, alignment, size);
    return copy;
  }

 private:
  IRBuilder<>& builder_;
  Argument& start_;
  const DataLayout& layout_;
  uint64_t offset_ = 0;
};

}  // namespace

void placeLocalArrays(Module& module, const Kernel& kernel) {
  BasicBlock& entry = kernel.functionIn(module).front();
  IRBuilder<> builder(
      &*find_if_not(entry, [](const Instruction& instruction) { return isa<AllocaInst>(instruction); }));
  const DataLayout& layout = module.getDataLayout();
  uint64_t offset = 0;
  for (const auto& [array, name] : getAutoArrays(module, kernel, kLocal)) {
    const FunctionCallee getAddress = module.getOrInsertFunction(
        "__kiv_get_local_mem_addr", builder.getInt8PtrTy(kLocal), builder.getInt64Ty());
    offset = alignTo(offset, layout.getValueOrABITypeAlignment(array->getAlign(), array->getValueType()));
    Value* address = builder.CreateCall(getAddress, builder.getInt64(offset), "call");
    offset += layout.getTypeAllocSize(array->getValueType());
    replaceInFunction(*array, builder.CreateBitCast(address, array->getType(), "conv"), builder);
    array->removeDeadConstantUsers();
    if (array->use_empty()) array->eraseFromParent();
  }
}

void generateStubFunction(Module& module, const Kernel& kernel) {
  Function& function = kernel.functionIn(module);
  IRBuilder<> builder(module.getContext());
  Function* stub =
      Function::Create(FunctionType::get(builder.getVoidTy(), builder.getInt8PtrTy(), false),
                       linkageOfCompanion(function), nameOfKernelPart(kernel.name, KernelPart::Stub), module);
  stub->setDoesNotThrow();
  stub->getArg(0)->setName("_stubArgs");
  builder.SetInsertPoint(BasicBlock::Create(module.getContext(), "entry", stub));
  ArgumentBlock block(builder, *stub->getArg(0));
  SmallVector<Value*, 8> arguments;
  for (const Argument& argument : function.args()) arguments.push_back(block.take(argument));
  builder.CreateCall(&function, arguments)->setAttributes(function.getAttributes());
  builder.CreateRetVoid();
}

void transformPrintf(Module& module) {
  constexpr uint32_t kPrintfIndex = 0;
  Function* printf = module.getFunction("printf");
  if (!printf || !printf->isDeclaration()) return;
  replaceCalls(*printf, [&](IRBuilder<>& builder, CallInst& call) {
    const FunctionCallee getBuiltin =
        module.getOrInsertFunction("__kiv_get_builtin_fptr", printf->getType(), builder.getInt32Ty());
    auto* indirect = cast<CallInst>(call.clone());
    indirect->setCalledOperand(builder.CreateCall(getBuiltin, builder.getInt32(kPrintfIndex), "call"));
    return builder.Insert(indirect);
  });
}

}  // namespace KivSpir
