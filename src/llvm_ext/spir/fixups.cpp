// The loader's small steps: attributes, refusals, names, calling conventions, strings, dead declarations.
#include "llvm/IR/DebugInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/spir/steps.h"

namespace KivSpir {
namespace {

// How to optimise is for the options to say, and the optimiser finds the barriers itself.
template <class FunctionOrCall>
void dropHostAttributes(FunctionOrCall& value) {
  const AttributeList attributes = value.getAttributes();
  AttributeMask dropped;
  dropped.addAttribute(Attribute::Convergent).addAttribute(Attribute::OptimizeNone);
  if (attributes.hasFnAttr(Attribute::OptimizeNone)) dropped.addAttribute(Attribute::NoInline);
  for (const Attribute& attribute : attributes.getFnAttrs())
    if (attribute.isStringAttribute()) dropped.addAttribute(attribute);
  value.setAttributes(attributes.removeFnAttributes(value.getContext(), dropped));
}

// Debug information without its version would be thrown away.
void dropModuleFlags(Module& module) {
  const unsigned debugVersion = getDebugMetadataVersionFromModule(module);
  for (const char* name : {"llvm.module.flags", "llvm.ident"})
    if (NamedMDNode* node = module.getNamedMetadata(name)) module.eraseNamedMetadata(node);
  if (debugVersion != 0) module.addModuleFlag(Module::Warning, "Debug Info Version", debugVersion);
}

bool isGenericCast(const Value* value) {
  const auto* cast = dyn_cast<AddrSpaceCastOperator>(value);
  return cast && cast->getDestAddressSpace() == kGeneric;
}

// clang gives this function a generic pointer in every version of OpenCL.
void stripGenericEvents(Function& wait) {
  FunctionType* type = wait.getFunctionType();
  if (type->getNumParams() != 2 || !type->getParamType(1)->isPointerTy()) return;
  auto* events = cast<PointerType>(type->getParamType(1));
  if (events->getAddressSpace() != kGeneric) return;
  Type* privateEvents = PointerType::getWithSamePointeeType(events, kPrivate);
  const FunctionCallee plain = wait.getParent()->getOrInsertFunction(
      "wait_group_events", type->getReturnType(), type->getParamType(0), privateEvents);
  SmallVector<WeakVH, 4> casts;
  replaceCalls(wait, [&](IRBuilder<>& builder, CallInst& call) -> Value* {
    auto* generic = dyn_cast<AddrSpaceCastOperator>(call.getArgOperand(1));
    if (!generic || generic->getSrcAddressSpace() != kPrivate) return nullptr;
    casts.emplace_back(generic);
    Value* list = builder.CreatePointerCast(generic->getPointerOperand(), privateEvents);
    return builder.CreateCall(plain, {call.getArgOperand(0), list});
  });
  for (Value* generic : casts)
    if (auto* instruction = dyn_cast_or_null<Instruction>(generic); instruction && instruction->use_empty())
      instruction->eraseFromParent();
}

bool computesWithHalves(const Instruction& instruction) {
  return isa<BinaryOperator, UnaryOperator, FCmpInst, IntrinsicInst>(instruction) &&
         any_of(instruction.operands(),
                [](const Use& use) { return use->getType()->getScalarType()->isHalfTy(); });
}

void foldSpirSuffix(Function& function) {
  StringRef name = function.getName();
  if (!function.isDeclaration() || !name.consume_back("_spir") || name.empty()) return;
  FunctionCallee namesake =
      function.getParent()->getOrInsertFunction(name, function.getFunctionType(), function.getAttributes());
  function.replaceAllUsesWith(namesake.getCallee());
}

bool isSpirConvention(CallingConv::ID convention) {
  return convention == CallingConv::SPIR_FUNC || convention == CallingConv::SPIR_KERNEL;
}

// The values that point to the variable's start in the constant address space. LLVM reads an old cast between
// address spaces as a way through an integer.
void findConstantViews(Value& value, SmallVectorImpl<Value*>& views) {
  for (User* user : value.users()) {
    const auto* address = dyn_cast<GEPOperator>(user);
    const bool isCast = Instruction::isCast(Operator::getOpcode(user));
    if (!isCast && !(address && address->hasAllZeroIndices())) continue;
    if (user->getType()->isPointerTy() && user->getType()->getPointerAddressSpace() == kConstant)
      views.push_back(user);
    else
      findConstantViews(*user, views);
  }
}

void eraseDeadCasts(Value& value) {
  for (User* user : make_early_inc_range(value.users())) {
    if (!isa<CastInst, GetElementPtrInst, ConstantExpr>(user) || user->getOperand(0) != &value) continue;
    eraseDeadCasts(*user);
    if (auto* instruction = dyn_cast<Instruction>(user); instruction && user->use_empty())
      instruction->eraseFromParent();
  }
}

void moveToConstantSpace(GlobalVariable& variable, ArrayRef<Value*> views) {
  const std::string name = variable.hasName() ? variable.getName().str() : ".str";
  auto* moved = new GlobalVariable(*variable.getParent(), variable.getValueType(), variable.isConstant(),
                                   variable.getLinkage(), variable.getInitializer(), name + ".const",
                                   &variable, variable.getThreadLocalMode(), kConstant);
  moved->setAlignment(variable.getAlign());
  for (Value* view : views) view->replaceAllUsesWith(ConstantExpr::getBitCast(moved, view->getType()));
  eraseDeadCasts(variable);
  variable.removeDeadConstantUsers();
  if (!variable.use_empty()) return;
  variable.eraseFromParent();
  moved->setName(name);
}

}  // namespace

void dropHostDetails(Module& module) {
  dropModuleFlags(module);
  for (Function& function : module) {
    dropHostAttributes(function);
    for (Instruction& instruction : instructions(function))
      if (auto* call = dyn_cast<CallInst>(&instruction)) dropHostAttributes(*call);
    if (function.isDeclaration() && function.getName().startswith("_Z17wait_group_events"))
      stripGenericEvents(function);
  }
}

void refuseWhatTargetsLack(const Module& module) {
  for (const Function& function : module) {
    for (const Instruction& instruction : instructions(function)) {
      if (isGenericCast(&instruction) || any_of(instruction.operand_values(), isGenericCast))
        throw Refusal{"the function " + function.getName().str() + " uses generic pointers"};
      if (computesWithHalves(instruction))
        throw Refusal{"the function " + function.getName().str() + " does arithmetic on half"};
    }
  }
}

void renameSPIRFunctions(Module& module) {
  for (Function& function : module) {
    if (function.getCallingConv() != CallingConv::SPIR_KERNEL) {
      foldSpirSuffix(function);
      continue;
    }
    const std::string name = nameOfKernelPart(bareKernelName(function), KernelPart::Kernel);
    function.setName(name);
    if (function.getName() != name) throw Refusal{"the name " + name + " is taken"};
  }
}

void changeCallingConventions(Module& module) {
  for (Function& function : module) {
    if (isSpirConvention(function.getCallingConv())) function.setCallingConv(CallingConv::C);
    for (Instruction& instruction : instructions(function))
      if (auto* call = dyn_cast<CallInst>(&instruction); call && isSpirConvention(call->getCallingConv()))
        call->setCallingConv(CallingConv::C);
  }
}

void transformStringBitcast(Module& module) {
  for (GlobalVariable& variable : make_early_inc_range(module.globals())) {
    if (!variable.hasGlobalUnnamedAddr() || variable.isDeclaration() ||
        variable.getAddressSpace() == kConstant)
      continue;
    SmallVector<Value*, 4> views;
    findConstantViews(variable, views);
    if (!views.empty()) moveToConstantSpace(variable, views);
  }
}

// The steps leave behind the declarations that they have replaced.
void removeUnusedGlobals(Module& module) {
  for (Function& function : make_early_inc_range(module)) {
    function.removeDeadConstantUsers();
    if (function.isDeclaration() && function.use_empty()) function.eraseFromParent();
  }
}

}  // namespace KivSpir
