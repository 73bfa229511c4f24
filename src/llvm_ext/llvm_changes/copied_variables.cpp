// A variable that nothing but copies touches, as structs are handed on by way of it, or what was left of one
// whose members went to registers. LLVM's own passes for copies are made for a CPU with its `memcpy`.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

constexpr uint64_t kWord = 4;
constexpr uint64_t kMostBytes = 256;

class CopiedVariables {
 public:
  explicit CopiedVariables(Function& function) : function_(function) {}

  bool run() {
    SmallVector<AllocaInst*, 8> variables;
    for (Instruction& each : function_.getEntryBlock())
      if (auto* const variable = dyn_cast<AllocaInst>(&each)) variables.push_back(variable);
    bool changed = false;
    // What was copied from a variable that nobody wrote may have been all that was written to another one.
    for (bool again = true; again;) {
      again = false;
      for (AllocaInst*& variable : variables) {
        if (!variable || !findCopies(*variable) || !(isNeverWritten() || moveToWords(*variable))) continue;
        remove(*variable);
        variable = nullptr;
        again = changed = true;
      }
    }
    if (!words_.empty()) PromoteMemToReg(words_, *OwnDominators(function_));
    return changed;
  }

 private:
  struct Copy {
    MemTransferInst* inst;
    uint64_t offset;  // in the variable
    bool isWrite;     // to the variable
    uint64_t length() const { return cast<ConstantInt>(inst->getLength())->getZExtValue(); }
  };

  // False when there is anything else.
  bool findCopies(AllocaInst& variable) {
    copies_.clear();
    others_.clear();
    const DataLayout& layout = function_.getParent()->getDataLayout();
    const Optional<TypeSize> bits = variable.getAllocationSizeInBits(layout);
    if (!bits || !variable.isStaticAlloca()) return false;
    size_ = bits->getFixedSize() / 8;
    SmallVector<std::pair<Instruction*, uint64_t>, 8> pointers = {{&variable, 0}};
    while (!pointers.empty()) {
      const auto [pointer, offset] = pointers.pop_back_val();
      for (Use& use : pointer->uses()) {
        auto* const user = cast<Instruction>(use.getUser());
        if (isa<BitCastInst>(user)) {
          pointers.push_back({user, offset});
        } else if (auto* const place = dyn_cast<GetElementPtrInst>(user)) {
          APInt distance(layout.getIndexTypeSizeInBits(place->getType()), 0);
          if (!place->accumulateConstantOffset(layout, distance)) return false;
          pointers.push_back({user, offset + distance.getZExtValue()});
        } else if (auto* const copy = dyn_cast<MemTransferInst>(user)) {
          if (!addCopy(*copy, use, offset)) return false;
          continue;
        } else if (!user->isLifetimeStartOrEnd()) {
          return false;
        }
        others_.push_back(user);
      }
    }
    return true;
  }

  bool addCopy(MemTransferInst& copy, const Use& use, uint64_t offset) {
    const auto* const length = dyn_cast<ConstantInt>(copy.getLength());
    if (!length || copy.isVolatile() || offset > size_ || length->getValue().ugt(size_ - offset))
      return false;
    copies_.push_back({&copy, offset, &use == &copy.getRawDestUse()});
    return none_of(makeArrayRef(copies_).drop_back(), [&](const Copy& other) { return other.inst == &copy; });
  }

  bool isNeverWritten() const {
    return none_of(copies_, [](const Copy& copy) { return copy.isWrite; });
  }

  // A variable for each word, which gets a register.
  bool moveToWords(const AllocaInst& variable) {
    if (size_ > kMostBytes) return false;
    for (const Copy& copy : copies_) {
      const MaybeAlign align = copy.isWrite ? copy.inst->getSourceAlign() : copy.inst->getDestAlign();
      if (align.valueOrOne() < kWord || copy.offset % kWord != 0 || copy.length() % kWord != 0) return false;
    }
    IRBuilder<> builder(&function_.getEntryBlock().front());
    SmallVector<AllocaInst*, 16> words;
    for (uint64_t at = 0; at < size_; at += kWord)
      words.push_back(builder.CreateAlloca(builder.getInt32Ty(), nullptr, variable.getName()));
    for (const Copy& copy : copies_) copyWords(copy, words);
    words_.append(words);
    return true;
  }

  static void copyWords(const Copy& copy, ArrayRef<AllocaInst*> words) {
    IRBuilder<> builder(copy.inst);
    Value* const other = copy.isWrite ? copy.inst->getRawSource() : copy.inst->getRawDest();
    const Align align = (copy.isWrite ? copy.inst->getSourceAlign() : copy.inst->getDestAlign()).valueOrOne();
    Type* const word = builder.getInt32Ty();
    Value* const first =
        builder.CreateBitCast(other, word->getPointerTo(other->getType()->getPointerAddressSpace()));
    for (uint64_t at = 0; at < copy.length(); at += kWord) {
      AllocaInst* const own = words[(copy.offset + at) / kWord];
      Value* const place = builder.CreateConstInBoundsGEP1_64(word, first, at / kWord);
      if (copy.isWrite)
        builder.CreateStore(builder.CreateAlignedLoad(word, place, commonAlignment(align, at)), own);
      else
        builder.CreateAlignedStore(builder.CreateLoad(word, own), place, commonAlignment(align, at));
    }
  }

  void remove(AllocaInst& variable) {
    for (const Copy& copy : copies_) copy.inst->eraseFromParent();
    for (Instruction* each : reverse(others_)) each->eraseFromParent();
    variable.eraseFromParent();
  }

  Function& function_;
  uint64_t size_ = 0;  // of the variable in question, in bytes
  SmallVector<Copy, 8> copies_;
  SmallVector<Instruction*, 8> others_;  // pointers to it, and marks of its lifetime; readers come later
  SmallVector<AllocaInst*, 16> words_;
};

}  // namespace

Pass* createKIVCopiedVariablesPass() {
  return makeFunctionPass(PassId::CopiedVariables, preservesCFG,
                          [](Function& function) { return CopiedVariables(function).run(); });
}

}  // namespace llvm
