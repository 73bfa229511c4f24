// A loop's header has two phis that begin alike and get the same in each iteration, as where a function keeps
// what it writes by pointer, and its caller's variable has become a register, too. One takes the other's
// place.
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/own_analyses.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

constexpr size_t kMostPhis = 16;  // as each pair is compared
constexpr unsigned kDeepest = 6;

class Pair {
 public:
  Pair(const Loop& loop, const LoopInfo& loops, const PHINode& gone, const PHINode& kept)
      : loop_(loop), loops_(loops), gone_(gone), kept_(kept) {}

  // If both are the same in an iteration, are they in the next one?
  bool isEqual() const {
    const BasicBlock *const before = loop_.getLoopPredecessor(), *const latch = loop_.getLoopLatch();
    return gone_.getType() == kept_.getType() &&
           gone_.getIncomingValueForBlock(before) == kept_.getIncomingValueForBlock(before) &&
           replaces(*kept_.getIncomingValueForBlock(latch), *gone_.getIncomingValueForBlock(latch), 0);
  }

 private:
  // Whether `kept` is what `gone` is, wherever that has a value at all.
  bool replaces(const Value& kept, const Value& gone, unsigned depth) const {
    if (&kept == &gone || (&kept == &kept_ && &gone == &gone_)) return true;
    if (depth > kDeepest || !isComputed(gone)) return false;
    const auto& inst = cast<Instruction>(gone);
    if (isComputed(kept) && isSameOperation(cast<Instruction>(kept), inst, depth)) return true;
    const auto* const choice = dyn_cast<SelectInst>(&inst);
    return choice && replaces(kept, *choice->getTrueValue(), depth + 1) &&
           replaces(kept, *choice->getFalseValue(), depth + 1);
  }

  // Flags like "nsw" count, as they leave some results open.
  bool isSameOperation(const Instruction& kept, const Instruction& gone, unsigned depth) const {
    if (!kept.isSameOperationAs(&gone) || !kept.hasSameSubclassOptionalData(&gone)) return false;
    for (unsigned i = 0; i < kept.getNumOperands(); ++i)
      if (!replaces(*kept.getOperand(i), *gone.getOperand(i), depth + 1)) return false;
    return true;
  }

  // From its operands alone, and once in each iteration.
  bool isComputed(const Value& value) const {
    return isa<BinaryOperator, CastInst, CmpInst, SelectInst>(value) &&
           loops_.getLoopFor(cast<Instruction>(value).getParent()) == &loop_;
  }

  const Loop& loop_;
  const LoopInfo& loops_;
  const PHINode &gone_, &kept_;
};

bool joinPhis(const Loop& loop, const LoopInfo& loops) {
  if (!loop.getLoopPredecessor() || !loop.getLoopLatch()) return false;
  SmallVector<PHINode*, kMostPhis> phis(make_pointer_range(loop.getHeader()->phis()));
  if (phis.size() > kMostPhis) return false;
  bool changed = false;
  for (PHINode*& gone : phis) {
    const auto* const kept = find_if(phis, [&](const PHINode* each) {
      return each && each != gone && Pair(loop, loops, *gone, *each).isEqual();
    });
    if (kept == phis.end()) continue;
    gone->replaceAllUsesWith(*kept);
    gone->eraseFromParent();
    gone = nullptr;
    changed = true;
  }
  return changed;
}

bool joinEqualPhis(Function& function) {
  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  bool changed = false;
  for (const Loop* loop : loops->getLoopsInPreorder()) changed |= joinPhis(*loop, *loops);
  return changed;
}

}  // namespace

Pass* createKIVEqualPhisPass() { return makeFunctionPass(PassId::EqualPhis, preservesCFG, joinEqualPhis); }

}  // namespace llvm
