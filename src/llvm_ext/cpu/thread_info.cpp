// The CPU's work-item builtins find the thread-info block through a getter, and their local id in that block.
// Both become hidden arguments of every function that needs them, so that work-items can take turns on a
// thread. The library's layout of the block is read from the builtins' bodies.
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/cpu/arguments.h"
#include "llvm_ext/cpu/passes.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/support/pass.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

struct Builtin {
  StringLiteral name;
  bool readsLocalId = false;
};

constexpr Builtin kBuiltins[] = {{"get_global_size"},
                                 {"get_global_id", true},
                                 {"get_global_linear_id", true},
                                 {"get_enqueued_local_size"},
                                 {"get_local_size"},
                                 {"get_local_id", true},
                                 {"get_local_linear_id", true},
                                 {"get_num_groups"},
                                 {"get_group_id"},
                                 {"get_global_offset"},
                                 {"get_work_dim"},
                                 {"__kiv_get_local_mem_addr"},
                                 {"__get_table_base"},
                                 {"__get_scratch"},
                                 {"__kiv_get_builtin_fptr"},
                                 {kBarrierName},
                                 {"work_group_barrier"}};

constexpr unsigned kDimensions = 3;
constexpr unsigned kLocalIdLength = 4;
enum HiddenArgument : unsigned { kBlock, kLocalId };

Function* firstCalleeWith(Function& builtin, size_t argumentCount) {
  for (Instruction& instruction : instructions(builtin))
    if (auto* call = dyn_cast<CallInst>(&instruction);
        call && !isa<IntrinsicInst>(call) && call->arg_size() == argumentCount)
      return call->getCalledFunction();
  return nullptr;
}

// The address `&block->localId[dimension]` in the getter of the local id.
GetElementPtrInst* findLocalIdAddress(Function& getter) {
  for (Instruction& instruction : instructions(getter)) {
    auto* address = dyn_cast<GetElementPtrInst>(&instruction);
    if (address && address->getNumIndices() == 3 && isa<ConstantInt>(address->getOperand(2))) return address;
  }
  return nullptr;
}

// Where the kernel's arguments end in the stub's block. A struct lies there itself.
uint64_t endOfArguments(const Function& kernel) {
  constexpr uint64_t kMaxAlignment = 16;
  const DataLayout& layout = kernel.getParent()->getDataLayout();
  uint64_t end = 0;
  for (const Argument& parameter : kernel.args()) {
    Type* type = parameter.hasByValAttr() ? parameter.getParamByValType() : parameter.getType();
    end = alignTo(end, std::min(layout.getABITypeAlignment(type), kMaxAlignment)) +
          layout.getTypeStoreSize(type);
  }
  return end;
}

class ThreadInfoLowering {
 public:
  explicit ThreadInfoLowering(Module& module) : module_(module), builder_(module.getContext()) {}

  bool run();

 private:
  void findGetters();
  void useHiddenArguments();
  Function* createDelegate(const Function& stub, Function& kernel, Function& lowered);
  void emitAdvance(Value* block);
  void redirectStub(Function& stub);

  Module& module_;
  IRBuilder<> builder_;
  SmallVector<Function*, 16> builtins_;
  Function* blockGetter_ = nullptr;
  Function* localIdGetter_ = nullptr;
  GetElementPtrInst* localIdAddress_ = nullptr;
  SmallVector<Type*, 2> hidden_;
  MapVector<Function*, Function*> replacements_;
};

void ThreadInfoLowering::findGetters() {
  for (const auto& [name, readsLocalId] : kBuiltins) {
    Function* builtin = module_.getFunction(name);
    if (!builtin || builtin->isDeclaration()) continue;
    builtins_.push_back(builtin);
    Function* getter = blockGetter_ ? nullptr : firstCalleeWith(*builtin, 0);
    if (getter && getter->getReturnType()->isPointerTy()) blockGetter_ = getter;
    if (!readsLocalId || localIdGetter_) continue;
    getter = firstCalleeWith(*builtin, 2);
    localIdAddress_ = getter ? findLocalIdAddress(*getter) : nullptr;
    if (localIdAddress_) localIdGetter_ = getter;
  }
}

void ThreadInfoLowering::useHiddenArguments() {
  for (CallInst* call : callsOf(*blockGetter_)) {
    if (isStub(*call->getFunction())) continue;
    builder_.SetInsertPoint(call);
    call->replaceAllUsesWith(
        builder_.CreatePointerCast(call->getFunction()->getArg(kBlock), call->getType()));
    call->eraseFromParent();
  }
  if (!localIdGetter_) return;
  for (CallInst* call : callsOf(*localIdGetter_)) {
    if (isStub(*call->getFunction())) continue;
    builder_.SetInsertPoint(call);
    Value* address =
        builder_.CreateGEP(call->getType(), call->getFunction()->getArg(kLocalId), call->getArgOperand(1));
    call->replaceAllUsesWith(builder_.CreateLoad(call->getType(), address));
    call->eraseFromParent();
  }
}

// Counts the local id up, dimension 0 fastest. The group's sizes are the field before it.
void ThreadInfoLowering::emitAdvance(Value* block) {
  Type* blockType = localIdAddress_->getSourceElementType();
  Type* idType = localIdAddress_->getResultElementType();
  const uint64_t idField = cast<ConstantInt>(localIdAddress_->getOperand(2))->getZExtValue();
  block = builder_.CreatePointerCast(block, localIdAddress_->getPointerOperandType());
  const auto component = [&](uint64_t field, unsigned dimension) {
    return builder_.CreateInBoundsGEP(
        blockType, block, {builder_.getInt32(0), builder_.getInt32(field), builder_.getInt32(dimension)});
  };
  Value* carry = builder_.getTrue();
  for (unsigned dimension = 0; dimension < kDimensions; ++dimension) {
    Value* id = component(idField, dimension);
    Value* next = builder_.CreateLoad(idType, id);
    next = builder_.CreateAdd(next, builder_.CreateZExt(carry, idType));
    carry = builder_.CreateICmpUGE(next, builder_.CreateLoad(idType, component(idField - 1, dimension)));
    builder_.CreateStore(builder_.CreateSelect(carry, ConstantInt::get(idType, 0), next), id);
  }
}

Function* ThreadInfoLowering::createDelegate(const Function& stub, Function& kernel, Function& lowered) {
  Function* delegate = CreateFunctionWithNewArguments(kernel, hidden_[kBlock], Body::Leave);
  delegate->setName(delegateName(stub.getName()));
  delegate->setLinkage(GlobalValue::InternalLinkage);
  delegate->removeFnAttr(Attribute::AlwaysInline);
  delegate->addFnAttr(Attribute::NoInline);
  builder_.SetInsertPoint(BasicBlock::Create(module_.getContext(), "", delegate));
  builder_.SetCurrentDebugLocation({});

  SmallVector<Value*, 8> arguments(make_pointer_range(delegate->args()));
  if (localIdGetter_) {
    Type* idType = localIdGetter_->getReturnType();
    Value* localId = builder_.CreateAlloca(idType, builder_.getInt32(kLocalIdLength));
    Value* block = builder_.CreatePointerCast(arguments[kBlock], localIdGetter_->getArg(0)->getType());
    for (unsigned dimension = 0; dimension < kLocalIdLength; ++dimension) {
      CallInst* id = builder_.CreateCall(
          localIdGetter_, {block, ConstantInt::get(localIdGetter_->getArg(1)->getType(), dimension)});
      id->setCallingConv(localIdGetter_->getCallingConv());
      builder_.CreateStore(id, builder_.CreateConstGEP1_32(idType, localId, dimension));
    }
    emitAdvance(block);
    arguments.insert(arguments.begin() + kLocalId, localId);
  }
  CallInst* call = builder_.CreateCall(&lowered, arguments);
  call->setCallingConv(lowered.getCallingConv());
  builder_.CreateRetVoid();
  return delegate;
}

// The stub's last call is that of its kernel.
void ThreadInfoLowering::redirectStub(Function& stub) {
  CallInst* call = nullptr;
  for (Instruction& instruction : instructions(stub))
    if (auto* each = dyn_cast<CallInst>(&instruction); each && replacements_.count(each->getCalledFunction()))
      call = each;
  if (!call || stub.arg_empty() || !call->getType()->isVoidTy()) return;
  Function& kernel = *call->getCalledFunction();

  const DataLayout& layout = module_.getDataLayout();
  uint64_t offset =
      alignTo(endOfArguments(kernel),
              std::max<uint64_t>(layout.getPointerSize(), layout.getPointerABIAlignment(0).value()));
  module_.getOrInsertNamedMetadata(offsetNodeName(stub.getName()))
      ->addOperand(MDNode::get(module_.getContext(), ConstantAsMetadata::get(builder_.getInt32(offset))));
  const SmallVector<Value*, 2> block =
      EmitLoadAggregateArguments(*stub.getArg(0), hidden_[kBlock], offset, *call);
  AddArgumentsToCallSite(*call, block, *createDelegate(stub, kernel, *replacements_[&kernel]));
}

bool ThreadInfoLowering::run() {
  findGetters();
  if (!blockGetter_) return false;
  hidden_ = {blockGetter_->getReturnType()};
  append_range(builtins_, callersOf(*blockGetter_));
  if (localIdGetter_) {
    localIdGetter_->setName("cl@get_tib_local_id");
    hidden_.push_back(localIdGetter_->getReturnType()->getPointerTo());
    append_range(builtins_, callersOf(*localIdGetter_));
  }
  for (Function* function : withAllCallers(builtins_))
    if (!isStub(*function))
      replacements_[function] = CreateFunctionWithNewArguments(*function, hidden_, Body::Take);
  useHiddenArguments();
  for (Function* stub : OpenCLSymbols(module_).stubs) redirectStub(*stub);
  for (const auto& [old, replacement] : replacements_) {
    TransferFunctionUses(*old, *replacement);
    old->eraseFromParent();
  }
  if (blockGetter_->use_empty()) blockGetter_->eraseFromParent();
  return true;
}

}  // namespace

Pass* createKIVLowerThreadInfoBlockPass() {
  return makeModulePass(PassId::LowerThreadInfoBlock, preservesNothing,
                        [](Module& module) { return ThreadInfoLowering(module).run(); });
}

}  // namespace llvm
