// What has to be in a work-item's private memory before its code runs, and how memory can be aligned.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

IRBuilder<> atEntryOf(Function& function) {
  return IRBuilder<>(&*function.getEntryBlock().getFirstInsertionPt());
}

// A kernel has no caller whose private memory a pointer could point into. Null for any other argument.
Type* typeByValue(const Argument& argument) {
  if (argument.hasByValAttr()) return argument.getParamByValType();
  const auto* pointer = dyn_cast<PointerType>(argument.getType());
  if (!pointer || pointer->getAddressSpace() != kPrivate || !isKernelFunc(*argument.getParent()))
    return nullptr;
  Type* const pointee = pointer->getPointerElementType();
  return pointee->isStructTy() && pointee->isSized() ? pointee : nullptr;
}

void copyByValue(Argument& argument, Type* type) {
  Function& function = *argument.getParent();
  const DataLayout& layout = function.getParent()->getDataLayout();
  const Align promised = argument.getParamAlign().getValueOr(layout.getABITypeAlign(type));
  IRBuilder<> builder = atEntryOf(function);
  AllocaInst* copy = builder.CreateAlloca(type, nullptr, argument.getName() + ".copy");
  copy->setAlignment(std::max(copy->getAlign(), promised));
  argument.replaceAllUsesWith(builder.CreatePointerBitCastOrAddrSpaceCast(copy, argument.getType()));
  Value* original = &argument;
  if (isKernelFunc(function))
    original = builder.CreatePointerBitCastOrAddrSpaceCast(original, builder.getInt8PtrTy(kGlobal));
  builder.CreateMemCpy(copy, copy->getAlign(), original, promised, layout.getTypeAllocSize(type));
}

void storeValue(IRBuilder<>& builder, Constant* value, Value* place, Align alignment) {
  const DataLayout& layout = builder.GetInsertBlock()->getModule()->getDataLayout();
  Type* const type = value->getType();
  if (isa<UndefValue>(value)) return;
  if (!type->isAggregateType()) {
    builder.CreateAlignedStore(value, place, alignment);
  } else if (value->isNullValue()) {
    builder.CreateMemSet(place, builder.getInt8(0), layout.getTypeAllocSize(type), alignment);
  } else {
    for (unsigned i = 0; Constant* element = value->getAggregateElement(i); ++i) {
      Value* const indexes[] = {builder.getInt32(0), builder.getInt32(i)};
      storeValue(builder, element, builder.CreateInBoundsGEP(type, place, indexes),
                 commonAlignment(alignment, layout.getIndexedOffsetInType(type, indexes)));
    }
  }
}

}  // namespace

void copyByValueArguments(Module& module) {
  for (Function& function : module)
    for (Argument& argument : function.args())
      if (Type* type = typeByValue(argument); type && !argument.use_empty()) copyByValue(argument, type);
}

void initializePrivateVariables(Module& module) {
  const auto needsValue = [](const GlobalVariable& variable) {
    return variable.getAddressSpace() == kPrivate && variable.hasInitializer();
  };
  if (none_of(module.globals(), needsValue)) return;
  for (Function& kernel : module) {
    if (!isKernelFunc(kernel) || kernel.isDeclaration()) continue;
    const GlobalSet reached = reachableFrom(&kernel);
    IRBuilder<> builder = atEntryOf(kernel);
    for (GlobalVariable& variable : module.globals())
      if (needsValue(variable) && reached.count(&variable))
        storeValue(builder, variable.getInitializer(), &variable, variable.getAlign().valueOrOne());
  }
  for (GlobalVariable& variable : make_filter_range(module.globals(), needsValue)) {
    variable.setInitializer(UndefValue::get(variable.getValueType()));
    variable.setConstant(false);
  }
}

// Selection computes with the low bits of addresses that it believes to be zero.
void limitAlignments(Module& module) {
  const Align most(kMaxAlignment);
  for (GlobalVariable& variable : module.globals())
    if (variable.getValueType()->isSized())
      variable.setAlignment(std::min(module.getDataLayout().getPreferredAlign(&variable), most));
  for (Function& function : module)
    for (Instruction& instruction : instructions(function))
      if (auto* object = dyn_cast<AllocaInst>(&instruction))
        object->setAlignment(std::min(object->getAlign(), most));
}

}  // namespace llvm::HSAIL
