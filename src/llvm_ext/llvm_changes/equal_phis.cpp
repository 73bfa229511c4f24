// Phis of a loop's header that another one makes needless. Two begin alike and get the same in each
// iteration, as where a function keeps what it writes by pointer, and its caller's variable has become a
// register, too: one takes the other's place. Or one is always the other's extension, and is computed from
// it.
#include "llvm/IR/IRBuilder.h"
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

bool isExtension(const Value& wide, Value& narrow, Instruction::CastOps operation) {
  if (auto* const number = dyn_cast<ConstantInt>(&narrow))
    return &wide == ConstantExpr::getCast(operation, number, wide.getType());
  const auto* const cast = dyn_cast<CastInst>(&wide);
  return cast && cast->getOpcode() == operation && cast->getOperand(0) == &narrow;
}

// Value numbering hands on a counter's extension beside the counter, which tells it in each iteration.
bool extendPhis(const Loop& loop) {
  BasicBlock& header = *loop.getHeader();
  const BasicBlock *const before = loop.getLoopPredecessor(), *const latch = loop.getLoopLatch();
  if (!before || !latch) return false;
  bool changed = false;
  for (PHINode& wide : make_early_inc_range(header.phis())) {
    const auto* const next = dyn_cast<CastInst>(wide.getIncomingValueForBlock(latch));
    if (!next || !isa<ZExtInst, SExtInst>(next)) continue;
    const auto narrow = find_if(header.phis(), [&](const PHINode& phi) {
      return phi.getIncomingValueForBlock(latch) == next->getOperand(0) &&
             isExtension(*wide.getIncomingValueForBlock(before), *phi.getIncomingValueForBlock(before),
                         next->getOpcode());
    });
    if (narrow == header.phis().end()) continue;
    IRBuilder<> builder(&header, header.getFirstInsertionPt());
    wide.replaceAllUsesWith(builder.CreateCast(next->getOpcode(), &*narrow, wide.getType()));
    wide.eraseFromParent();
    changed = true;
  }
  return changed;
}

bool joinEqualPhis(Function& function) {
  const OwnDominators dominators(function);
  const OwnLoops loops(*dominators);
  bool changed = false;
  for (const Loop* loop : loops->getLoopsInPreorder()) {
    changed |= joinPhis(*loop, *loops);
    changed |= extendPhis(*loop);
  }
  return changed;
}

}  // namespace

Pass* createKIVEqualPhisPass() { return makeFunctionPass(PassId::EqualPhis, preservesCFG, joinEqualPhis); }

}  // namespace llvm
