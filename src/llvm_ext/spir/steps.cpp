// What several steps of the SPIR loader need.
#include "llvm_ext/spir/steps.h"

#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/spir/demangle/demangle.h"

namespace KivSpir {

Function& Kernel::functionIn(Module& module) const {
  return *module.getFunction(nameOfKernelPart(name, KernelPart::Kernel));
}

// Only names with the prefix count as mangled: `f` alone would be read as the type float.
DemangledName::DemangledName(StringRef name) : base(name) {
  if (!name.startswith("_Z")) return;
  const std::unique_ptr<char, void (*)(void*)> demangled(
      __cxa_demangle(base.c_str(), nullptr, nullptr, nullptr), free);
  if (!demangled) return;
  text = demangled.get();
  base = text.substr(0, text.find('('));
}

void replaceCalls(Function& callee, function_ref<Value*(IRBuilder<>&, CallInst&)> replacement) {
  SmallVector<CallInst*, 8> calls;
  for (Use& use : callee.uses())
    if (auto* call = dyn_cast<CallInst>(use.getUser()); call && call->isCallee(&use)) calls.push_back(call);
  for (CallInst* call : reverse(calls)) {
    IRBuilder<> builder(call);
    Value* value = replacement(builder, *call);
    if (!value) continue;
    call->replaceAllUsesWith(value);
    call->eraseFromParent();
  }
}

void redirectCalls(Function& old, FunctionCallee callee) {
  replaceCalls(old, [&](IRBuilder<>& builder, CallInst& call) {
    SmallVector<Value*, 4> arguments(call.args());
    for (auto [argument, type] : zip(arguments, callee.getFunctionType()->params())) {
      if (argument->getType() == type) continue;
      auto* vector = dyn_cast<FixedVectorType>(type);
      argument = vector ? builder.CreateVectorSplat(vector->getNumElements(), argument, "conv")
                        : builder.CreateIntToPtr(argument, type, "conv");
    }
    CallInst* redirected = builder.CreateCall(callee, arguments);
    redirected->setCallingConv(call.getCallingConv());
    return redirected;
  });
}

Function* moveToType(Function& old, FunctionType* type) {
  Function* function = Function::Create(type, old.getLinkage());
  old.getParent()->getFunctionList().insert(old.getIterator(), function);
  function->takeName(&old);
  function->copyAttributesFrom(&old);
  function->copyMetadata(&old, 0);
  function->getBasicBlockList().splice(function->end(), old.getBasicBlockList());
  for (auto [oldArgument, argument] : zip(old.args(), function->args())) argument.takeName(&oldArgument);
  return function;
}

namespace {

// The pointer takes the place of an integer, which is made of it only for what isn't an image read.
void passAsPointer(Argument& integer, Argument& pointer) {
  for (User* user : make_early_inc_range(integer.users())) {
    auto* cast = dyn_cast<IntToPtrInst>(user);
    if (!cast || cast->getType() != pointer.getType()) continue;
    cast->replaceAllUsesWith(&pointer);
    cast->eraseFromParent();
  }
  if (integer.use_empty()) return;
  IRBuilder<> builder(&pointer.getParent()->front().front());
  integer.replaceAllUsesWith(builder.CreatePtrToInt(&pointer, integer.getType()));
}

}  // namespace

Function* changeParameters(Function& old, ArrayRef<Type*> types) {
  Function* function = moveToType(old, FunctionType::get(old.getReturnType(), types, old.isVarArg()));
  for (auto [oldArgument, argument] : zip(old.args(), function->args())) {
    if (argument.getType() == oldArgument.getType()) {
      oldArgument.replaceAllUsesWith(&argument);
      continue;
    }
    function->setAttributes(
        function->getAttributes().removeParamAttributes(old.getContext(), argument.getArgNo()));
    passAsPointer(oldArgument, argument);
  }
  redirectCalls(old, function);
  old.replaceAllUsesWith(ConstantExpr::getBitCast(function, old.getType()));
  old.eraseFromParent();
  return function;
}

GlobalVariable* getConstantStrVar(Module& module, StringRef text, StringRef name) {
  Constant* characters = ConstantDataArray::getString(module.getContext(), text);
  return new GlobalVariable(module, characters->getType(), /*isConstant=*/true, GlobalValue::InternalLinkage,
                            characters, name, nullptr, GlobalValue::NotThreadLocal, kConstant);
}

std::vector<std::pair<GlobalVariable*, std::string>> getAutoArrays(Module& module, const Kernel& kernel,
                                                                   AddressSpace space) {
  std::vector<std::pair<GlobalVariable*, std::string>> arrays;
  for (GlobalVariable& variable : module.globals()) {
    StringRef name = variable.getName();
    if (variable.hasInternalLinkage() && variable.getAddressSpace() == space &&
        name.consume_front(kernel.name + "."))
      arrays.emplace_back(&variable, name);
  }
  return arrays;
}

}  // namespace KivSpir
