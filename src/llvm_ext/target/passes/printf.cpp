// A call of printf becomes a record in private memory, which a system call hands to the runtime: the size of
// a pointer, the format's address, then each argument's size and bytes. Every field begins at a multiple
// of 4.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/target/intrinsics.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

constexpr unsigned kFieldAlignment = 4;
constexpr unsigned kPrintfService = 64;

class HSAILPrintfConvert {
 public:
  explicit HSAILPrintfConvert(Module& module) : module_(module), builder_(module.getContext()) {}

  // The records of a function's calls lie one behind the other.
  void convert(Function& function, ArrayRef<CallInst*> calls) {
    uint64_t size = 0;
    for (const CallInst* call : calls)
      for (const Value* argument : call->args())
        size += kFieldAlignment + alignTo(sizeOf(argument), kFieldAlignment);
    buffer_ =
        new AllocaInst(ArrayType::get(builder_.getInt8Ty(), size), kPrivate, nullptr, Align(kFieldAlignment),
                       "printf_buf", &*function.getEntryBlock().getFirstInsertionPt());
    offset_ = 0;
    for (CallInst* call : calls) convert(*call);
  }

 private:
  uint64_t sizeOf(const Value* value) const {
    return module_.getDataLayout().getTypeStoreSize(value->getType());
  }

  Value* here() {
    return builder_.CreateConstInBoundsGEP2_32(buffer_->getAllocatedType(), buffer_, 0, offset_);
  }

  void append(Value* value) {
    builder_.CreateAlignedStore(value,
                                builder_.CreateBitCast(here(), value->getType()->getPointerTo(kPrivate)),
                                Align(kFieldAlignment));
    offset_ = alignTo(offset_ + sizeOf(value), kFieldAlignment);
  }

  // A known text gets a variable of its own; any other pointer is passed as it is.
  Value* formatOf(CallInst& call) {
    StringRef text;
    if (!getConstantStringInfo(call.getArgOperand(0), text)) return call.getArgOperand(0);
    Constant* bytes = ConstantDataArray::getString(module_.getContext(), text);
    return new GlobalVariable(module_, bytes->getType(), true, GlobalValue::ExternalLinkage, bytes,
                              "__fmtStr" + Twine(formatCount_++), nullptr, GlobalValue::NotThreadLocal,
                              kConstant);
  }

  void convert(CallInst& call) {
    builder_.SetInsertPoint(&call);
    Value* const begin = builder_.CreatePtrToInt(here(), builder_.getInt32Ty());
    for (const Use& argument : call.args()) {
      append(builder_.getInt32(sizeOf(argument)));
      append(argument.getOperandNo() == 0 ? formatOf(call) : argument.get());
    }
    Value* const end = builder_.CreatePtrToInt(here(), builder_.getInt32Ty());
    builder_.CreateCall(declareIntrinsic(module_, "__hsail_syscall"),
                        {builder_.getInt32(kPrintfService), begin, end, builder_.getInt32(0)});
    if (!call.use_empty()) call.replaceAllUsesWith(Constant::getNullValue(call.getType()));
    call.eraseFromParent();
  }

  Module& module_;
  IRBuilder<> builder_;
  AllocaInst* buffer_ = nullptr;
  uint64_t offset_ = 0;
  unsigned formatCount_ = 0;
};

}  // namespace

void convertPrintf(Module& module) {
  const Function* printf = module.getFunction("printf");
  if (!printf || !printf->isDeclaration() || printf->arg_empty() ||
      !printf->getArg(0)->getType()->isPointerTy())
    return;
  HSAILPrintfConvert converter(module);
  for (Function& function : module) {
    std::vector<CallInst*> calls;
    for (Instruction& instruction : instructions(function))
      if (auto* call = dyn_cast<CallInst>(&instruction); call && call->getCalledFunction() == printf)
        calls.push_back(call);
    if (!calls.empty()) converter.convert(function, calls);
  }
}

}  // namespace llvm::HSAIL
