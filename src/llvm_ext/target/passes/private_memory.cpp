// What has to be in a work-item's private memory before its code runs, and how memory can be aligned.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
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

PointerType* typeInConstantMemory(const Value& address) {
  return PointerType::getWithSamePointeeType(cast<PointerType>(address.getType()), kConstant);
}

using Addresses = SmallSetVector<Value*, 16>;

// The argument, and all pointers that the function computes from it.
Addresses addressesFrom(Argument& argument) {
  Addresses addresses;
  addresses.insert(&argument);
  for (size_t i = 0; i < addresses.size(); ++i)
    for (User* user : addresses[i]->users())
      if (isa<GetElementPtrInst, BitCastInst, PHINode, SelectInst>(user)) addresses.insert(user);
  return addresses;
}

// Whether they serve for loads alone, and none may point elsewhere. A debugger looks for a copy.
bool areOnlyLoaded(const Addresses& addresses) {
  const auto isKnown = [&](Value* value) {
    return !value->getType()->isPointerTy() || addresses.count(value);
  };
  const auto isHarmless = [&](User* user) {
    if (const auto* load = dyn_cast<LoadInst>(user)) return load->isSimple();
    return addresses.count(user) && all_of(user->operand_values(), isKnown);
  };
  return all_of(addresses, [&](Value* address) {
    return address->getType()->isPointerTy() && !address->isUsedByMetadata() &&
           all_of(address->users(), isHarmless);
  });
}

bool isChosen(const Value* address) {
  const auto* element = dyn_cast<GetElementPtrInst>(address);
  return element ? !element->hasAllConstantIndices() : isa<PHINode, SelectInst>(address);
}

// Nobody writes to the runtime's copy, which all work-items share.
void readInPlace(Argument& argument, const Addresses& addresses) {
  const SmallVector<User*, 8> users(argument.users());
  IRBuilder<> builder = atEntryOf(*argument.getParent());
  Value* const original = builder.CreateAddrSpaceCast(&argument, typeInConstantMemory(argument));
  for (User* user : users) user->replaceUsesOfWith(&argument, original);
  for (Value* address : addresses)
    if (address != &argument) address->mutateType(typeInConstantMemory(*address));
}

void placeByValue(Argument& argument, Type* type) {
  // A copy that takes no more accesses stays in registers, so that loops wait for no loads. But registers
  // have no addresses: to choose one of them takes more than a load.
  constexpr uint64_t kShortCopy = 64;
  Function& function = *argument.getParent();
  const DataLayout& layout = function.getParent()->getDataLayout();
  const Align promised = argument.getParamAlign().getValueOr(layout.getABITypeAlign(type));
  const uint64_t size = layout.getTypeAllocSize(type);
  if (isKernelFunc(function)) {
    const Addresses addresses = addressesFrom(argument);
    const bool isLong = size > kShortCopy * std::min(promised, Align(8)).value();
    if ((isLong || any_of(addresses, isChosen)) && areOnlyLoaded(addresses))
      return readInPlace(argument, addresses);
  }
  IRBuilder<> builder = atEntryOf(function);
  AllocaInst* copy = builder.CreateAlloca(type, nullptr, argument.getName() + ".copy");
  copy->setAlignment(std::max(copy->getAlign(), promised));
  argument.replaceAllUsesWith(builder.CreatePointerBitCastOrAddrSpaceCast(copy, argument.getType()));
  Value* original = &argument;
  if (isKernelFunc(function))
    original = builder.CreatePointerBitCastOrAddrSpaceCast(original, builder.getInt8PtrTy(kGlobal));
  builder.CreateMemCpy(copy, copy->getAlign(), original, promised, size);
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

// Whether the program may learn the address, and not only access what lies there.
bool isAddressSeen(const Value& pointer) {
  return any_of(pointer.users(), [&](const User* user) {
    if (isa<GEPOperator>(user) || isa<BitCastOperator>(user)) return isAddressSeen(*user);
    if (const auto* store = dyn_cast<StoreInst>(user)) return store->getValueOperand() == &pointer;
    return !isa<LoadInst>(user) && !isa<IntrinsicInst>(user);
  });
}

// The first address from `room` on that is aligned as wanted, as a pointer of the object's type.
Value* roundUp(IRBuilderBase& builder, Value* room, Align wanted, const Value& object,
               const DataLayout& layout) {
  Value* const bytes =
      builder.CreateBitCast(room, builder.getInt8PtrTy(room->getType()->getPointerAddressSpace()));
  Value* const address = builder.CreatePtrToInt(bytes, layout.getIntPtrType(bytes->getType()));
  Value* const gap = builder.CreateAnd(builder.CreateNeg(address), wanted.value() - 1);
  return builder.CreateBitCast(builder.CreateInBoundsGEP(builder.getInt8Ty(), bytes, gap), object.getType());
}

Type* roomFor(uint64_t size, Align wanted, LLVMContext& context) {
  return ArrayType::get(Type::getInt8Ty(context), size + wanted.value() - kMaxAlignment);
}

void limitAlignment(AllocaInst& object, const DataLayout& layout) {
  const Align wanted = object.getAlign();
  if (wanted <= kMaxAlignment) return;
  object.setAlignment(Align(kMaxAlignment));
  const auto bits = object.getAllocationSizeInBits(layout);
  if (!bits || !isAddressSeen(object)) return;
  IRBuilder<> builder(&object);
  AllocaInst* room = builder.CreateAlloca(roomFor(bits->getKnownMinSize() / 8, wanted, object.getContext()));
  room->setAlignment(object.getAlign());
  object.replaceAllUsesWith(roundUp(builder, room, wanted, object, layout));
  object.eraseFromParent();
}

// Gives the variable a size that keeps the next one at its alignment.
GlobalVariable& fillUp(GlobalVariable& variable, Align alignment, const DataLayout& layout) {
  Type* const type = variable.getValueType();
  const uint64_t size = layout.getTypeAllocSize(type);
  if (isAligned(alignment, size)) return variable;
  Constant* const value = variable.hasInitializer() ? variable.getInitializer() : UndefValue::get(type);
  Type* const gap = ArrayType::get(Type::getInt8Ty(variable.getContext()), alignTo(size, alignment) - size);
  Constant* const filled = ConstantStruct::getAnon({value, UndefValue::get(gap)});
  auto* wider = new GlobalVariable(*variable.getParent(), filled->getType(), variable.isConstant(),
                                   variable.getLinkage(), filled, "", &variable, GlobalValue::NotThreadLocal,
                                   variable.getAddressSpace());
  wider->setAlignment(alignment);
  wider->copyMetadata(&variable, 0);
  wider->takeName(&variable);
  variable.replaceAllUsesWith(ConstantExpr::getBitCast(wider, variable.getType()));
  variable.eraseFromParent();
  return *wider;
}

// A program's variables lie in one block of memory, one behind the other. Those that need more than BRIG can
// say come first, the widest in front.
void orderByAlignment(Module& module) {
  const DataLayout& layout = module.getDataLayout();
  SmallVector<std::pair<Align, GlobalVariable*>, 8> wide;
  for (GlobalVariable& variable : module.globals()) {
    if (isPerLaunch(variable.getAddressSpace()) || !variable.getValueType()->isSized()) continue;
    const Align wanted = layout.getPreferredAlign(&variable);
    if (wanted > kMaxAlignment) wide.emplace_back(wanted, &variable);
  }
  stable_sort(wide, [](const auto& one, const auto& other) { return one.first < other.first; });
  Module::GlobalListType& list = module.getGlobalList();
  for (const auto& [wanted, variable] : wide)
    list.splice(list.begin(), list, fillUp(*variable, wanted, layout).getIterator());
}

void limitAlignment(GlobalVariable& variable, const DataLayout& layout) {
  const Align wanted = layout.getPreferredAlign(&variable);
  variable.setAlignment(std::min(wanted, Align(kMaxAlignment)));
  if (wanted <= kMaxAlignment || variable.getAddressSpace() != kGroup || !isAddressSeen(variable)) return;
  Type* const type = roomFor(layout.getTypeAllocSize(variable.getValueType()), wanted, variable.getContext());
  auto* room = new GlobalVariable(*variable.getParent(), type, false, variable.getLinkage(),
                                  UndefValue::get(type), "", &variable, GlobalValue::NotThreadLocal, kGroup);
  room->setAlignment(variable.getAlign());
  room->takeName(&variable);
  IRBuilder<> constants(variable.getContext());
  variable.replaceAllUsesWith(roundUp(constants, room, wanted, variable, layout));
}

// Neighbouring elements of group memory can be accessed at once only from aligned places on. A kernel whose
// arrays fill the memory has no room for that.
void alignVectors(const Function& kernel, Module& module) {
  constexpr uint64_t kVectorSize = 16, kSmallestMemory = 32 << 10;  // other chips have a multiple of it
  const GlobalSet reached = reachableFrom(&kernel);
  SmallVector<GlobalVariable*, 8> arrays;
  uint64_t bytes = 0;
  for (GlobalVariable& variable : module.globals()) {
    if (variable.getAddressSpace() != kGroup || !reached.count(&variable)) continue;
    const uint64_t size = module.getDataLayout().getTypeAllocSize(variable.getValueType());
    bytes += size;
    if (size >= kVectorSize && variable.getAlign().valueOrOne() < kVectorSize) arrays.push_back(&variable);
  }
  if (arrays.size() * kVectorSize > alignTo(bytes, kSmallestMemory) - bytes) return;
  for (GlobalVariable* array : arrays) array->setAlignment(Align(kVectorSize));
}

}  // namespace

void copyByValueArguments(Module& module) {
  for (Function& function : module)
    for (Argument& argument : function.args())
      if (Type* type = typeByValue(argument); type && !argument.use_empty()) placeByValue(argument, type);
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

// Selection computes with the low bits of addresses that it believes to be zero. An object whose address the
// program sees keeps its alignment within a larger one.
void limitAlignments(Module& module) {
  orderByAlignment(module);
  for (GlobalVariable& variable : module.globals())
    if (variable.getValueType()->isSized()) limitAlignment(variable, module.getDataLayout());
  if (any_of(module.globals(), [](const auto& variable) { return variable.getAddressSpace() == kGroup; }))
    for (const Function& function : module)
      if (isKernelFunc(function) && !function.isDeclaration()) alignVectors(function, module);
  for (Function& function : module)
    for (Instruction& instruction : make_early_inc_range(instructions(function)))
      if (auto* object = dyn_cast<AllocaInst>(&instruction)) limitAlignment(*object, module.getDataLayout());
}

// Accesses name their variable. Where another block has computed the address, a register has to hold it, and
// the variable can't lie at address 0.
bool placePrivateAddresses(Function& function, const Settings&) {
  SmallVector<Instruction*, 16> casts;
  for (Instruction& instruction : instructions(function))
    if (isa<BitCastInst>(instruction) && isa<AllocaInst>(instruction.getOperand(0)))
      casts.push_back(&instruction);
  bool changed = false;
  for (Instruction* address : casts) {
    DenseMap<const BasicBlock*, Instruction*> copies;
    copies[address->getParent()] = address;
    for (Use& use : make_early_inc_range(address->uses())) {
      auto* const user = cast<Instruction>(use.getUser());
      if (isa<PHINode>(user)) continue;  // it is a register in any case
      Instruction*& copy = copies[user->getParent()];
      if (copy == address) continue;
      if (!copy) {
        copy = address->clone();
        copy->insertBefore(&*user->getParent()->getFirstInsertionPt());
      }
      use.set(copy);
      changed = true;
    }
    if (address->use_empty()) address->eraseFromParent();
  }
  return changed;
}

}  // namespace llvm::HSAIL
