// A function's type can't change, so it is made anew, and so is each of its calls.
#include "llvm_ext/cpu/arguments.h"

#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

FunctionType* GetFunctionTypeWithNewArguments(FunctionType* old, ArrayRef<Type*> added) {
  SmallVector<Type*, 8> parameters(added.begin(), added.end());
  append_range(parameters, old->params());
  return FunctionType::get(old->getReturnType(), parameters, old->isVarArg());
}

AttributeList shifted(AttributeList old, size_t oldCount, size_t addedCount, LLVMContext& context) {
  SmallVector<AttributeSet, 8> parameters(addedCount);
  for (unsigned i = 0; i < oldCount; ++i) parameters.push_back(old.getParamAttrs(i));
  return AttributeList::get(context, old.getFnAttrs(), old.getRetAttrs(), parameters);
}

}  // namespace

Function* CreateFunctionWithNewArguments(Function& old, ArrayRef<Type*> added, Body body) {
  Function* made = Function::Create(GetFunctionTypeWithNewArguments(old.getFunctionType(), added),
                                    old.getLinkage(), old.getAddressSpace());
  old.getParent()->getFunctionList().insert(old.getIterator(), made);
  made->copyAttributesFrom(&old);
  made->setAttributes(shifted(old.getAttributes(), old.arg_size(), added.size(), old.getContext()));
  for (Argument& parameter : old.args()) {
    Argument* successor = made->getArg(added.size() + parameter.getArgNo());
    successor->setName(parameter.getName());
    if (body == Body::Take) parameter.replaceAllUsesWith(successor);
  }
  if (body == Body::Take) {
    made->takeName(&old);
    made->copyMetadata(&old, 0);
    made->getBasicBlockList().splice(made->end(), old.getBasicBlockList());
  }
  return made;
}

CallInst* AddArgumentsToCallSite(CallInst& call, ArrayRef<Value*> added, Function& callee) {
  FunctionType* type = GetFunctionTypeWithNewArguments(
      call.getFunctionType(), callee.getFunctionType()->params().take_front(added.size()));
  SmallVector<Value*, 8> arguments(added.begin(), added.end());
  append_range(arguments, call.args());
  CallInst* made =
      CallInst::Create(type, ConstantExpr::getBitCast(&callee, type->getPointerTo()), arguments, "", &call);
  made->setCallingConv(call.getCallingConv());
  made->setAttributes(shifted(call.getAttributes(), call.arg_size(), added.size(), call.getContext()));
  made->setDebugLoc(call.getDebugLoc());
  made->takeName(&call);
  call.replaceAllUsesWith(made);
  call.eraseFromParent();
  return made;
}

void TransferFunctionUses(Function& old, Function& replacement) {
  const ArrayRef<Type*> added = replacement.getFunctionType()->params().drop_back(old.arg_size());
  for (CallInst* call : callsOf(old)) {
    Function& caller = *call->getFunction();
    if (caller.getFunctionType()->params().take_front(added.size()) != added)
      report_fatal_error(caller.getName() + " lacks the hidden arguments of " + replacement.getName());
    SmallVector<Value*, 2> arguments;
    for (unsigned i = 0; i < added.size(); ++i) arguments.push_back(caller.getArg(i));
    AddArgumentsToCallSite(*call, arguments, replacement);
  }
  old.replaceAllUsesWith(ConstantExpr::getBitCast(&replacement, old.getType()));
}

SmallVector<Value*, 2> EmitLoadAggregateArguments(Value& base, ArrayRef<Type*> types, uint64_t& offset,
                                                  Instruction& before) {
  const DataLayout& layout = before.getModule()->getDataLayout();
  IRBuilder<> builder(&before);
  Value* bytes = builder.CreatePointerCast(&base, builder.getInt8PtrTy());
  SmallVector<Value*, 2> loads;
  for (Type* type : types) {
    offset = alignTo(offset, layout.getABITypeAlign(type));
    Value* address = builder.CreateConstGEP1_64(builder.getInt8Ty(), bytes, offset);
    loads.push_back(builder.CreateLoad(type, builder.CreateBitCast(address, type->getPointerTo())));
    offset += layout.getTypeStoreSize(type);
  }
  return loads;
}

}  // namespace llvm
