// Leaves out what is written where memory holds it anyway: the rest of a struct behind
// `struct S s = p[i]; s.x = 0; p[i] = s;`. LLVM sees that only if nothing is written in between.
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

constexpr unsigned kMostSteps = 100;
// The neighbours of a smaller value may be stored together with it.
constexpr uint64_t kWholeStore = 16;

class UnchangedMemory {
 public:
  UnchangedMemory(Function& function, AAResults& aliases)
      : function_(function), layout_(function.getParent()->getDataLayout()), aliases_(aliases) {}

  bool run() {
    SmallVector<Instruction*, 8> needless;
    for (Instruction& instruction : instructions(function_)) {
      if (auto* store = dyn_cast<StoreInst>(&instruction); store && writesBack(*store))
        needless.push_back(store);
      if (auto* copy = dyn_cast<MemCpyInst>(&instruction); copy && writesBack(*copy))
        needless.push_back(copy);
    }
    for (Instruction* instruction : needless) instruction->eraseFromParent();
    return !needless.empty();
  }

 private:
  bool writesBack(const StoreInst& store) {
    const auto* load = dyn_cast<LoadInst>(store.getValueOperand());
    return load && load->isSimple() && store.isSimple() &&
           load->getPointerOperand() == store.getPointerOperand() &&
           layout_.getTypeStoreSize(load->getType()) >= kWholeStore &&
           isUnchanged(*load, store, MemoryLocation::get(&store));
  }

  // By way of a variable that nothing but copies touches.
  bool writesBack(const MemCpyInst& copy) {
    const auto* variable = dyn_cast<AllocaInst>(copy.getRawSource()->stripPointerCasts());
    const MemCpyInst* first = variable ? findOnlyWrite(*variable, copy) : nullptr;
    return first && first->getRawDest()->stripPointerCasts() == variable &&
           first->getLength() == copy.getLength() && isa<ConstantInt>(copy.getLength()) &&
           !first->isVolatile() && !copy.isVolatile() &&
           first->getRawSource()->stripPointerCasts() == copy.getRawDest()->stripPointerCasts() &&
           isUnchanged(*first, copy, MemoryLocation::getForDest(&copy));
  }

  static const MemCpyInst* findOnlyWrite(const AllocaInst& variable, const MemCpyInst& copy) {
    const MemCpyInst* write = nullptr;
    SmallVector<const Value*, 4> pointers = {&variable};
    while (!pointers.empty())
      for (const User* user : pointers.pop_back_val()->users()) {
        const auto* access = dyn_cast<MemCpyInst>(user);
        if (isa<BitCastInst>(user)) {
          pointers.push_back(user);
        } else if (access && access->getRawDest()->stripPointerCasts() == &variable) {
          if (write || access->getRawSource()->stripPointerCasts() == &variable) return nullptr;
          write = access;
        } else if (!access && !cast<Instruction>(user)->isLifetimeStartOrEnd()) {
          return nullptr;
        }
      }
    return write && write != &copy ? write : nullptr;
  }

  // Nobody writes there from the first instruction to the last one.
  bool isUnchanged(const Instruction& first, const Instruction& last, const MemoryLocation& location) {
    if (first.getParent() != last.getParent()) return false;
    unsigned steps = 0;
    for (const Instruction* each = first.getNextNode(); each != &last; each = each->getNextNode())
      if (!each || ++steps > kMostSteps ||
          (each->mayWriteToMemory() && isModSet(aliases_.getModRefInfo(each, location))))
        return false;
    return true;
  }

  Function& function_;
  const DataLayout& layout_;
  AAResults& aliases_;
};

}  // namespace

Pass* createKIVUnchangedMemoryPass() {
  const auto usage = [](AnalysisUsage& usage) {
    usage.addRequired<AAResultsWrapperPass>();
    usage.setPreservesCFG();
  };
  return makeFunctionPass(PassId::UnchangedMemory, usage, [](Function& function, Pass& pass) {
    return UnchangedMemory(function, pass.getAnalysis<AAResultsWrapperPass>().getAAResults()).run();
  });
}

}  // namespace llvm
