// Loops whose work-items start at different counts, but make equally many iterations, as in
// `for (j = get_local_id(0); j < 256; j += 64)` with 64 work-items. A counter of their own tells their end:
// they can be unrolled then, and no lane waits for another.
#include <optional>

#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

// How often the loop comes back to its header, if that is one number that LLVM doesn't see in the test.
std::optional<unsigned> findReturns(const Loop& loop, ScalarEvolution& evolution) {
  constexpr unsigned kMostReturns = 1 << 16;
  const BasicBlock* const latch = loop.getLoopLatch();
  const ICmpInst* const test = loop.getLatchCmpInst();
  if (!latch || !test || !loop.isLoopExiting(latch) || !loop.getLoopPreheader()) return std::nullopt;
  const SCEV* const returns = evolution.getExitCount(&loop, latch);
  if (isa<SCEVCouldNotCompute, SCEVConstant>(returns)) return std::nullopt;
  const ConstantRange range = evolution.getUnsignedRange(returns);
  const APInt* const only = range.getSingleElement();
  if (!only || only->ugt(kMostReturns)) return std::nullopt;
  return only->getZExtValue();
}

void countReturns(const Loop& loop, unsigned returns) {
  auto* const branch = cast<BranchInst>(loop.getLoopLatch()->getTerminator());
  Value* const test = branch->getCondition();
  IRBuilder<> builder(branch);
  PHINode* const counter = PHINode::Create(builder.getInt32Ty(), 2, "returns", &loop.getHeader()->front());
  Value* const next = builder.CreateAdd(counter, builder.getInt32(1), "", /*HasNUW=*/true, /*HasNSW=*/true);
  counter->addIncoming(builder.getInt32(0), loop.getLoopPreheader());
  counter->addIncoming(next, loop.getLoopLatch());
  const bool staysOnTrue = branch->getSuccessor(0) == loop.getHeader();
  branch->setCondition(builder.CreateICmp(staysOnTrue ? ICmpInst::ICMP_NE : ICmpInst::ICMP_EQ, next,
                                          builder.getInt32(returns + 1)));
  RecursivelyDeleteTriviallyDeadInstructions(test);
}

bool evenLoops(Function&, Pass& pass) {
  auto& evolution = pass.getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool changed = false;
  for (Loop* loop : pass.getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
    if (const std::optional<unsigned> returns = findReturns(*loop, evolution)) {
      countReturns(*loop, *returns);
      evolution.forgetLoop(loop);
      changed = true;
    }
  return changed;
}

}  // namespace

Pass* createKIVEvenLoopsPass() {
  const auto usage = [](AnalysisUsage& usage) {
    usage.addRequired<LoopInfoWrapperPass>();
    usage.addRequired<ScalarEvolutionWrapperPass>();
    usage.setPreservesAll();
  };
  return makeFunctionPass(PassId::EvenLoops, usage, evenLoops);
}

}  // namespace llvm
