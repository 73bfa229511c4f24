// Each barrier region becomes a loop over the work-items. What a work-item must remember while the others
// have their turn, its variables and the values that are live at a barrier, moves into a record of its own.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/cpu/arguments.h"
#include "llvm_ext/cpu/barrier_regions.h"
#include "llvm_ext/cpu/passes.h"
#include "llvm_ext/opencl_passes/liveness.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/support/pass.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

enum GroupArgument : unsigned { kRecords, kItemCount };
constexpr uint64_t kRecordUnit = 64;

// ---- The work-items' records ----

void demoteValuesLiveAt(Function& function, ArrayRef<BasicBlock*> barriers) {
  const LivenessAnalysis liveness(function);
  SetVector<Instruction*> live;
  for (const BasicBlock* barrier : barriers)
    for (const unsigned number : liveness.infoOf(*barrier).liveIn)
      if (const auto* value = dyn_cast<Instruction>(liveness.valueOf(number));
          value && !value->getParent()->isEntryBlock())
        live.insert(const_cast<Instruction*>(value));
  for (Instruction* value : live) DemoteRegToStack(*value);
}

// The CPU loads two floats as it loads four.
bool containsFloat2(const Type* type) {
  if (const auto* vector = dyn_cast<FixedVectorType>(type))
    return vector->getNumElements() == 2 && vector->getElementType()->isFloatTy();
  return type->isAggregateType() && any_of(type->subtypes(), containsFloat2);
}

struct Record {
  explicit Record(Function& function) {
    Align widest(kRecordUnit);
    for (Instruction& instruction : function.getEntryBlock()) {
      auto* slot = dyn_cast<AllocaInst>(&instruction);
      if (!slot) continue;
      const Align alignment =
          std::max(slot->getAlign(), Align(containsFloat2(slot->getAllocatedType()) ? 16 : 1));
      members.emplace_back(slot, alignTo(size, alignment));
      size =
          members.back().second + *slot->getAllocationSizeInBits(function.getParent()->getDataLayout()) / 8;
      widest = std::max(widest, alignment);
    }
    size = alignTo(size, widest);
  }

  std::vector<std::pair<AllocaInst*, uint64_t>> members;  // with their offsets
  uint64_t size = 0;
};

// ---- The loops ----

class WorkGroupLoops {
 public:
  explicit WorkGroupLoops(Function& function)
      : function_(function),
        builder_(&function.getEntryBlock().front()),
        counter_(createOwnSlot("cl@workitem")) {}

  void emitWorkGroupLoop(const BarrierRegion& region);
  void moveIntoRecord(const Record& record);

 private:
  AllocaInst* createOwnSlot(const char* name) {
    builder_.SetInsertPoint(&function_.getEntryBlock().front());
    return builder_.CreateAlloca(builder_.getInt32Ty(), nullptr, name);
  }
  BasicBlock* interpose(BasicBlock* block, const char* name);
  void emitLatch(BasicBlock* block, BasicBlock* header);
  BasicBlock* emitDispatch(const BarrierRegion& region, BasicBlock* init);

  Function& function_;
  IRBuilder<> builder_;
  AllocaInst* const counter_;
};

// A new block on the only edge into `block`, in which the builder then stands.
BasicBlock* WorkGroupLoops::interpose(BasicBlock* block, const char* name) {
  BasicBlock* from = block->getSinglePredecessor();
  BasicBlock* added = BasicBlock::Create(function_.getContext(), name, &function_, block);
  from->getTerminator()->replaceSuccessorWith(block, added);
  builder_.SetInsertPoint(BranchInst::Create(block, added));
  return added;
}

// The block's jump is taken only by the last work-item; behind the others the next one has its turn.
void WorkGroupLoops::emitLatch(BasicBlock* block, BasicBlock* header) {
  Instruction* jump = block->getTerminator();
  builder_.SetInsertPoint(jump);
  Value* next =
      builder_.CreateAdd(builder_.CreateLoad(builder_.getInt32Ty(), counter_), builder_.getInt32(1));
  builder_.CreateStore(next, counter_);
  builder_.CreateCondBr(builder_.CreateICmpULT(next, function_.getArg(kItemCount)), header,
                        jump->getSuccessor(0));
  jump->eraseFromParent();
}

// The state tells behind which barrier the work-items go on; any other number starts them at the entry.
BasicBlock* WorkGroupLoops::emitDispatch(const BarrierRegion& region, BasicBlock* init) {
  AllocaInst* state = createOwnSlot("cl@state");
  builder_.SetInsertPoint(init->getTerminator());
  builder_.CreateStore(builder_.getInt32(region.innerBarriers.size()), state);
  BasicBlock* dispatch = interpose(region.entry, "switch.barriers");
  SwitchInst* choice = builder_.CreateSwitch(builder_.CreateLoad(builder_.getInt32Ty(), state), region.entry);
  dispatch->back().eraseFromParent();

  for (BasicBlock* barrier : region.innerBarriers) {
    BasicBlock* arrival = barrier->getSinglePredecessor();
    ConstantInt* number = builder_.getInt32(choice->getNumCases());
    interpose(barrier, "");
    builder_.CreateStore(builder_.getInt32(0), counter_);
    builder_.CreateStore(number, state);
    emitLatch(arrival, dispatch);
    choice->addCase(number, barrier);
  }
  return dispatch;
}

void WorkGroupLoops::emitWorkGroupLoop(const BarrierRegion& region) {
  BasicBlock* init = interpose(region.entry, "wgloop.init");
  builder_.CreateStore(builder_.getInt32(0), counter_);
  BasicBlock* header = region.innerBarriers.empty() ? region.entry : emitDispatch(region, init);
  emitLatch(region.end->getSinglePredecessor(), header);
}

// The address is worked out at each use: the work-item changes at every barrier.
void WorkGroupLoops::moveIntoRecord(const Record& record) {
  Type* recordType = ArrayType::get(builder_.getInt8Ty(), record.size);
  for (const auto& [slot, offset] : record.members) {
    while (!slot->use_empty()) {
      Use& use = *slot->use_begin();
      auto* phi = dyn_cast<PHINode>(use.getUser());
      builder_.SetInsertPoint(phi ? phi->getIncomingBlock(use)->getTerminator()
                                  : cast<Instruction>(use.getUser()));
      Value* item = builder_.CreateLoad(builder_.getInt32Ty(), counter_);
      Value* records = builder_.CreateBitCast(function_.getArg(kRecords), recordType->getPointerTo());
      Value* address = builder_.CreateBitCast(
          builder_.CreateGEP(recordType, records, {item, builder_.getInt32(offset)}), slot->getType());
      if (phi)
        phi->setIncomingValueForBlock(phi->getIncomingBlock(use), address);
      else
        use.set(address);
    }
    slot->eraseFromParent();
  }
}

// ---- From the delegate to the stub ----

// The records' address and their number follow the address of the thread-info block.
CallInst* addWorkGroupArguments(Function& stub, CallInst& call, const NamedMDNode& offsetNode) {
  Function& delegate = *call.getCalledFunction();
  uint64_t offset = mdconst::extract<ConstantInt>(offsetNode.getOperand(0)->getOperand(0))->getZExtValue() +
                    stub.getParent()->getDataLayout().getPointerSize();
  Type* const added[] = {Type::getInt8PtrTy(stub.getContext()), Type::getInt32Ty(stub.getContext())};
  const SmallVector<Value*, 2> loads = EmitLoadAggregateArguments(*stub.getArg(0), added, offset, call);
  CallInst* extended =
      AddArgumentsToCallSite(call, loads, *CreateFunctionWithNewArguments(delegate, added, Body::Take));
  delegate.eraseFromParent();
  return extended;
}

// Not every level has an inliner. Without recursion, no chain of calls is longer than there are functions.
void inlineUpToBarriers(Function& delegate, Function& barrier) {
  const SetVector<Function*> reaching = withAllCallers(&barrier);
  for (size_t depth = 0; depth < reaching.size(); ++depth) {
    SmallVector<CallInst*, 8> calls;
    for (Function* callee : drop_begin(reaching))
      copy_if(callsOf(*callee), std::back_inserter(calls),
              [&](CallInst* call) { return call->getFunction() == &delegate; });
    if (calls.empty()) return;
    for (CallInst* call : calls) {
      InlineFunctionInfo info;
      if (!InlineFunction(*call, info).isSuccess()) depth = reaching.size();
    }
  }
  report_fatal_error("a barrier of " + delegate.getName() + " lies in a function that can't be inlined");
}

// They would tell of one work-item what isn't true of the next.
void removeLifetimeIntrinsics(Function& function) {
  for (Instruction& instruction : make_early_inc_range(instructions(function))) {
    const auto* call = dyn_cast<IntrinsicInst>(&instruction);
    if (!call || !(call->isLifetimeStartOrEnd() || call->getIntrinsicID() == Intrinsic::invariant_start ||
                   call->getIntrinsicID() == Intrinsic::invariant_end))
      continue;
    if (!instruction.use_empty()) instruction.replaceAllUsesWith(UndefValue::get(instruction.getType()));
    instruction.eraseFromParent();
  }
}

// Gives the size of a work-item's record.
uint64_t runAllWorkItems(Function& delegate) {
  Function* barrier = delegate.getParent()->getFunction(kBarrierName);
  if (barrier) inlineUpToBarriers(delegate, *barrier);
  removeLifetimeIntrinsics(delegate);
  const std::vector<BarrierRegion> regions = calculateBarrierRegions(delegate, barrier);
  std::vector<BasicBlock*> barriers;
  for (const BarrierRegion& region : regions) {
    if (&region != &regions.front()) barriers.push_back(region.entry);
    append_range(barriers, region.innerBarriers);
  }
  demoteValuesLiveAt(delegate, barriers);
  const Record record(delegate);

  WorkGroupLoops loops(delegate);
  for (const BarrierRegion& region : regions) loops.emitWorkGroupLoop(region);
  if (barriers.empty()) return 0;
  loops.moveIntoRecord(record);
  return record.size;
}

void recordSize(Function& stub, uint64_t size) {
  GlobalVariable* nature =
      stub.getParent()->getNamedGlobal(nameOfKernelPart(bareKernelName(stub), KernelPart::Nature));
  if (!nature || !nature->hasInitializer()) return;
  Constant* flags = nature->getInitializer()->getAggregateElement(0u);
  nature->setInitializer(ConstantStruct::get(cast<StructType>(nature->getValueType()),
                                             {flags, ConstantInt::get(flags->getType(), size)}));
}

bool executeWorkGroups(Module& module) {
  bool changed = false;
  for (Function* stub : OpenCLSymbols(module).stubs) {
    Function* delegate = module.getFunction(delegateName(stub->getName()));
    const NamedMDNode* offsetNode = module.getNamedMetadata(offsetNodeName(stub->getName()));
    if (!delegate || !offsetNode || !delegate->hasOneUse()) continue;
    CallInst* call = addWorkGroupArguments(*stub, *cast<CallInst>(delegate->user_back()), *offsetNode);
    delegate = call->getCalledFunction();
    recordSize(*stub, runAllWorkItems(*delegate));
    InlineFunctionInfo info;
    if (InlineFunction(*call, info).isSuccess()) delegate->eraseFromParent();
    changed = true;
  }
  return changed;
}

}  // namespace

Pass* createKIVWorkGroupLevelExecutionPass() {
  return makeModulePass(PassId::WorkGroupLevelExecution, preservesNothing, executeWorkGroups);
}

}  // namespace llvm
