// Makes SPIR kernels of RenderScript's. Those are called with pointers to one element each; a SPIR kernel
// gets the buffers, in global memory, and finds its elements by the global id.
#include "llvm/IR/DebugInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm_ext/spir/loader.h"
#include "llvm_ext/spir/steps.h"
#include "llvm_ext/support/modules.h"
#include "support/left_on_failure.h"

namespace KivSpir {
namespace {

constexpr StringLiteral kRenderScriptTriple = "armv7-none-linux-gnueabi";

// ---- RenderScript's metadata ----

bool isText(const MDOperand& operand, StringRef text) {
  const auto* string = dyn_cast_or_null<MDString>(operand);
  return string && string->getString() == text;
}

bool tellsKnownVersion(const MDNode* pragma) {
  for (unsigned i = 1; i < pragma->getNumOperands(); ++i)
    if (isText(pragma->getOperand(i - 1), "version") && isText(pragma->getOperand(i), "1")) return true;
  return false;
}

std::vector<Function*> parseMetaData(Module& module) {
  std::vector<Function*> exported;
  for (const NamedMDNode& list : module.named_metadata()) {
    if (list.getName().startswith("#pragma") && none_of(list.operands(), tellsKnownVersion))
      throw Refusal{"its version isn't 1"};
    if (!list.getName().startswith("#rs_export_foreach_name")) continue;
    for (const MDNode* entry : list.operands()) {
      const auto* name =
          entry->getNumOperands() > 0 ? dyn_cast_or_null<MDString>(entry->getOperand(0)) : nullptr;
      Function* function = name ? module.getFunction(name->getString()) : nullptr;
      if (function && !function->isDeclaration() && !is_contained(exported, function))
        exported.push_back(function);
    }
  }
  return exported;
}

// ---- SPIR's metadata ----

std::string openclTypeName(Type* type) {
  if (type->isPointerTy()) {
    const unsigned space = type->getPointerAddressSpace();
    return openclTypeName(type->getPointerElementType()) +
           (space ? "addrspace(" + std::to_string(space) + ")*" : "*");
  }
  if (auto* vector = dyn_cast<FixedVectorType>(type))
    return openclTypeName(vector->getElementType()) + std::to_string(vector->getNumElements());
  constexpr std::pair<unsigned, const char*> kIntegers[] = {
      {1, "bool"}, {8, "char"}, {16, "short"}, {32, "int"}, {64, "long"}};
  for (const auto& [bits, name] : kIntegers)
    if (type->isIntegerTy(bits)) return name;
  std::string text;
  raw_string_ostream stream(text);
  type->print(stream, /*IsForDebug=*/false, /*NoDetails=*/true);
  erase_value(text, ' ');
  return text;
}

void emitSPIR(Function& kernel, const Function& perElement) {
  LLVMContext& context = kernel.getContext();
  const auto text = [&](StringRef value) -> Metadata* { return MDString::get(context, value); };
  const auto list = [&](StringRef name, function_ref<Metadata*(const Argument&)> describe) {
    SmallVector<Metadata*, 8> operands{text(name)};
    for (const Argument& argument : perElement.args()) operands.push_back(describe(argument));
    return MDNode::get(context, operands);
  };
  Metadata* const entry[] = {
      ValueAsMetadata::get(&kernel),
      list("kernel_arg_addr_space",
           [&](const Argument& argument) {
             const unsigned space = argument.getType()->isPointerTy() ? kGlobal : kPrivate;
             return ValueAsMetadata::get(ConstantInt::get(Type::getInt32Ty(context), space));
           }),
      list("kernel_arg_access_qual", [&](const Argument&) { return text("none"); }),
      list("kernel_arg_type",
           [&](const Argument& argument) { return text(openclTypeName(argument.getType())); }),
      list("kernel_arg_type_qual",
           [&](const Argument& argument) {
             return text(argument.hasNoAliasAttr()                    ? "restrict"
                         : argument.hasAttribute(Attribute::ReadOnly) ? "const"
                                                                      : "");
           }),
      list("kernel_arg_name", [&](const Argument& argument) { return text(argument.getName()); })};
  kernel.getParent()->getOrInsertNamedMetadata("opencl.kernels")->addOperand(MDNode::get(context, entry));
}

// ---- the kernel ----

Function& declareKernel(Function& perElement) {
  std::vector<Type*> types = perElement.getFunctionType()->params();
  for (Type*& type : types)
    if (auto* pointer = dyn_cast<PointerType>(type))
      type = PointerType::getWithSamePointeeType(pointer, kGlobal);
  auto* type = FunctionType::get(Type::getVoidTy(perElement.getContext()), types, false);
  Function& kernel = *Function::Create(type, Function::ExternalLinkage, "", perElement.getParent());
  kernel.takeName(&perElement);
  kernel.setCallingConv(CallingConv::SPIR_KERNEL);
  kernel.setDoesNotThrow();
  for (auto [argument, original] : zip(kernel.args(), perElement.args()))
    argument.setName(original.getName());
  perElement.setName(kernel.getName() + ".element");
  perElement.setLinkage(Function::InternalLinkage);
  return kernel;
}

// The body calls the function for its elements, through casts that have to vanish afterwards.
CallInst* addGlobalId(Function& kernel, Function& perElement) {
  IRBuilder<> builder(BasicBlock::Create(kernel.getContext(), "entry", &kernel));
  const FunctionCallee getGlobalId =
      kernel.getParent()->getOrInsertFunction("get_global_id", builder.getInt32Ty(), builder.getInt32Ty());
  Value* id = builder.CreateCall(getGlobalId, builder.getInt32(0));
  SmallVector<Value*, 4> arguments;
  for (auto [argument, original] : zip(kernel.args(), perElement.args())) {
    Value* value = &argument;
    if (argument.getType()->isPointerTy()) {
      Type* element = argument.getType()->getPointerElementType();
      if (element->isSized()) value = builder.CreateGEP(element, value, id);
      value = builder.CreatePointerBitCastOrAddrSpaceCast(value, original.getType());
    }
    arguments.push_back(value);
  }
  CallInst* call = builder.CreateCall(&perElement, arguments);
  builder.CreateRetVoid();
  return call;
}

bool handsOnPointers(const CallBase* call) {
  return call->getCalledFunction() && !call->getCalledFunction()->isDeclaration() &&
         any_of(call->args(), [](const Use& argument) { return argument->getType()->isPointerTy(); });
}

// A function's pointers have one address space for all its callers, so the kernel gets its own copy of each.
void inlineUsersOfPointers(Function& kernel, CallInst* first) {
  constexpr size_t kMostCalls = 1 << 14;  // reached only by recursion
  SmallVector<CallBase*, 16> calls{first};
  for (size_t i = 0; i < calls.size(); ++i) {
    InlineFunctionInfo inlined;
    if (i == kMostCalls || !InlineFunction(*calls[i], inlined).isSuccess())
      throw Refusal{"the calls of the kernel " + kernel.getName().str() + " can't be inlined"};
    copy_if(inlined.InlinedCallSites, std::back_inserter(calls), handsOnPointers);
  }
}

void keepPointersGlobal(Function& kernel) {
  const kcl::LeftOnFailure<legacy::FunctionPassManager> passes(kernel.getParent());
  passes->add(createSROAPass());
  passes->add(createInferAddressSpacesPass(kPrivate));
  passes->add(createAggressiveDCEPass());
  passes->run(kernel);
  if (any_of(instructions(kernel),
             [](const Instruction& instruction) { return isa<AddrSpaceCastInst>(instruction); }))
    throw Refusal{"the kernel " + kernel.getName().str() +
                  " mixes pointers to its elements with private ones"};
}

// The processor's conventions mean nothing on the device.
void dropCallingConventions(Module& module) {
  for (Function& function : module) {
    function.setCallingConv(CallingConv::C);
    for (Instruction& instruction : instructions(function))
      if (auto* call = dyn_cast<CallInst>(&instruction)) call->setCallingConv(CallingConv::C);
  }
}

void transform(Module& module, const Target& target) {
  if (module.getTargetTriple() != kRenderScriptTriple)
    throw Refusal{"its triple isn't " + kRenderScriptTriple.str()};
  module.setTargetTriple("spir-unknown-unknown");
  module.setDataLayout(openclDataLayout(target.pointerBits));
  StripDebugInfo(module);
  dropHostDetails(module);
  dropCallingConventions(module);
  for (Function* perElement : parseMetaData(module)) {
    Function& kernel = declareKernel(*perElement);
    emitSPIR(kernel, *perElement);
    inlineUsersOfPointers(kernel, addGlobalId(kernel, *perElement));
    keepPointersGlobal(kernel);
    if (perElement->use_empty()) perElement->eraseFromParent();
  }
}

}  // namespace

bool loadRenderScript(Module& module, const Target& target, std::string& log) {
  try {
    transform(module, target);
  } catch (const Refusal& refusal) {
    log += "Error: RenderScript can't be loaded: " + refusal.reason + ".\n";
    return false;
  }
  return loadSpir(module, target, log);
}

}  // namespace KivSpir
