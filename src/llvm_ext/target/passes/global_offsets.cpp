// HSAIL knows no offset of a launch, so the runtime passes one for each dimension as a kernel's first
// arguments. Functions that need the offsets get them from their callers in the same way.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/kernel_info.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

std::string offsetName(unsigned dimension) { return "global_offset_" + std::to_string(dimension); }

// The calls of a function without a body that takes a dimension and gives a number.
std::vector<CallInst*> queriesOf(Module& module, StringRef name) {
  Function* query = module.getFunction(name);
  const bool fits = query && query->isDeclaration() && query->getReturnType()->isIntegerTy() &&
                    query->arg_size() == 1 && query->getArg(0)->getType()->isIntegerTy();
  return callsOf(fits ? query : nullptr);
}

SetVector<Function*> findTakers(Module& module, ArrayRef<CallInst*> ids, ArrayRef<CallInst*> offsets) {
  SetVector<Function*> takers;
  for (Function& function : module)
    if (isKernelFunc(function) && !function.isDeclaration()) takers.insert(&function);
  for (CallInst* query : concat<CallInst* const>(ids, offsets)) takers.insert(query->getFunction());
  for (size_t i = 0; i < takers.size(); ++i)
    for (CallInst* call : callsOf(takers[i])) takers.insert(call->getFunction());
  return takers;
}

AttributeList behindOffsets(AttributeList old, unsigned argumentCount, LLVMContext& context) {
  SmallVector<AttributeSet, 16> arguments(kDimensions);
  for (unsigned i = 0; i < argumentCount; ++i) arguments.push_back(old.getParamAttrs(i));
  return AttributeList::get(context, old.getFnAttrs(), old.getRetAttrs(), arguments);
}

// The new function takes the body and the name.
Function* addOffsetArguments(Function& old, Type* offsetType) {
  SmallVector<Type*, 16> types(kDimensions, offsetType);
  append_range(types, old.getFunctionType()->params());
  Function* function =
      Function::Create(FunctionType::get(old.getReturnType(), types, old.isVarArg()), old.getLinkage());
  old.getParent()->getFunctionList().insert(old.getIterator(), function);
  function->copyAttributesFrom(&old);
  function->setAttributes(behindOffsets(old.getAttributes(), old.arg_size(), old.getContext()));
  function->copyMetadata(&old, 0);
  function->takeName(&old);
  function->getBasicBlockList().splice(function->end(), old.getBasicBlockList());
  for (Argument& argument : old.args()) {
    Argument* moved = function->getArg(kDimensions + argument.getArgNo());
    argument.replaceAllUsesWith(moved);
    moved->takeName(&argument);
  }
  return function;
}

void passOffsets(CallInst& old, Function& callee) {
  SmallVector<Value*, 16> arguments;
  for (unsigned dimension = 0; dimension < kDimensions; ++dimension)
    arguments.push_back(old.getFunction()->getArg(dimension));
  append_range(arguments, old.args());
  CallInst* call = IRBuilder<>(&old).CreateCall(&callee, arguments);
  call->setCallingConv(old.getCallingConv());
  call->setAttributes(behindOffsets(old.getAttributes(), old.arg_size(), old.getContext()));
  old.replaceAllUsesWith(call);
  old.eraseFromParent();
}

void describeOffsets(HSAILKernel& kernel, Type* offsetType) {
  const bool hasTypeNames = kernel.typeNames.size() == kernel.arguments.size();
  for (unsigned dimension = kDimensions; dimension-- > 0;)
    kernel.arguments.insert(kernel.arguments.begin(), {offsetName(dimension), offsetType});
  if (hasTypeNames) kernel.typeNames.insert(kernel.typeNames.begin(), kDimensions, "size_t");
}

// The offset in the query's dimension, behind the query.
Value* offsetFor(CallInst& query, IRBuilder<>& builder) {
  builder.SetInsertPoint(query.getNextNode());
  builder.SetCurrentDebugLocation(query.getDebugLoc());
  return selectByDimension(
      builder, query.getArgOperand(0), ConstantInt::get(query.getType(), 0), [&](unsigned dimension) {
        return builder.CreateZExtOrTrunc(query.getFunction()->getArg(dimension), query.getType());
      });
}

}  // namespace

void insertGlobalOffsets(Module& module, HSAILModuleInfo& info) {
  Type* const offsetType = module.getDataLayout().getIntPtrType(module.getContext());
  const std::vector<CallInst*> ids = queriesOf(module, "__hsail_get_global_id");
  const std::vector<CallInst*> offsets = queriesOf(module, "__hsail_get_global_offset");

  std::vector<std::pair<Function*, Function*>> replaced;
  for (Function* old : findTakers(module, ids, offsets))
    replaced.emplace_back(old, addOffsetArguments(*old, offsetType));
  for (const auto& [old, function] : replaced) {
    for (CallInst* call : callsOf(old)) passOffsets(*call, *function);
    if (const auto found = info.kernels.find(old); found != info.kernels.end()) {
      HSAILKernel kernel = std::move(found->second);
      info.kernels.erase(found);
      describeOffsets(kernel, offsetType);
      info.kernels[function] = std::move(kernel);
    }
    for (unsigned dimension = 0; dimension < kDimensions; ++dimension)
      function->getArg(dimension)->setName(offsetName(dimension));
    old->replaceAllUsesWith(ConstantExpr::getBitCast(function, old->getType()));
    old->eraseFromParent();
  }

  IRBuilder<> builder(module.getContext());
  for (CallInst* id : ids) {
    Value* offset = offsetFor(*id, builder);
    Instruction* sum = builder.Insert(BinaryOperator::CreateAdd(id, offset));
    id->replaceAllUsesWith(sum);
    sum->setOperand(0, id);
  }
  for (CallInst* query : offsets) {
    query->replaceAllUsesWith(offsetFor(*query, builder));
    query->eraseFromParent();
  }
}

}  // namespace llvm::HSAIL
