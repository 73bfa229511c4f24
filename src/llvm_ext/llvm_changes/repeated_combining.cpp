// Instruction combining goes through a function until no rule applies, and takes longer than any other pass
// of the optimiser. Much of that would go into functions that nothing has changed since.
#include "llvm_ext/llvm_changes/repeated_combining.h"

#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"

namespace llvm {
namespace {

// Of all that the rules ask for and other passes may change.
class Fingerprint {
 public:
  explicit Fingerprint(const Function& function) {
    add(function.getAttributes().getRawPointer());
    for (const BasicBlock& block : function) {
      add(&block);
      for (const Instruction& instruction : block) add(instruction);
    }
  }

  uint64_t value() const { return value_; }

 private:
  void add(uint64_t number) {
    value_ = (value_ ^ number) * 0x9e3779b97f4a7c15;
    value_ ^= value_ >> 32;
  }
  void add(const void* object) { add(reinterpret_cast<uintptr_t>(object)); }

  void add(const Instruction& instruction) {
    add(&instruction);
    add(instruction.getType());
    add(instruction.getOpcode() << 8 | instruction.getRawSubclassOptionalData());
    for (const Use& operand : instruction.operands()) add(operand.get());
    addProperties(instruction);
    if (!instruction.hasMetadataOtherThanDebugLoc()) return;
    SmallVector<std::pair<unsigned, MDNode*>, 4> attached;
    instruction.getAllMetadataOtherThanDebugLoc(attached);
    for (const auto& [kind, node] : attached) add(kind), add(node);
  }

  void addProperties(const Instruction& instruction) {
    if (const auto* phi = dyn_cast<PHINode>(&instruction)) {
      for (const BasicBlock* block : phi->blocks()) add(block);
    } else if (const auto* comparison = dyn_cast<CmpInst>(&instruction)) {
      add(comparison->getPredicate());
    } else if (const auto* address = dyn_cast<GetElementPtrInst>(&instruction)) {
      add(address->getSourceElementType());
    } else if (const auto* load = dyn_cast<LoadInst>(&instruction)) {
      add(load->getAlign().value() << 1 | load->isVolatile());
    } else if (const auto* store = dyn_cast<StoreInst>(&instruction)) {
      add(store->getAlign().value() << 1 | store->isVolatile());
    } else if (const auto* variable = dyn_cast<AllocaInst>(&instruction)) {
      add(variable->getAllocatedType());
      add(variable->getAlign().value());
    } else if (const auto* shuffle = dyn_cast<ShuffleVectorInst>(&instruction)) {
      for (const int element : shuffle->getShuffleMask()) add(element);
    } else if (const auto* call = dyn_cast<CallBase>(&instruction)) {
      add(call->getAttributes().getRawPointer());
      if (const Function* callee = call->getCalledFunction()) add(callee->getAttributes().getRawPointer());
    }
  }

  uint64_t value_ = 0;
};

}  // namespace

struct RepeatedCombining::CombiningPass : InstructionCombiningPass {
  explicit CombiningPass(std::shared_ptr<Fingerprints> settled) : settled(std::move(settled)) {}

  bool runOnFunction(Function& function) override {
    const auto last = settled->find(&function);
    if (last != settled->end() && last->second == Fingerprint(function).value()) return false;
    const bool changed = InstructionCombiningPass::runOnFunction(function);
    (*settled)[&function] = Fingerprint(function).value();
    return changed;
  }

  const std::shared_ptr<Fingerprints> settled;
};

Pass* RepeatedCombining::createPass() const { return new CombiningPass(settled_); }

}  // namespace llvm
