// Value numbering computes a value on each path to a block if one of them does so anyway. For a step like
// `index | 4`, which an access often takes for nothing, that costs a register and a branch of its own.
#include <optional>

#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/llvm_changes/passes.h"
#include "llvm_ext/support/pass.h"

namespace llvm {
namespace {

constexpr size_t kMostSteps = 4;

using Step = SmallVector<Instruction*, 4>;  // one on each path

bool isCheapStep(const Instruction& step) {
  if (isa<CastInst>(step)) return step.getType()->isIntegerTy();
  switch (step.getOpcode()) {
    case Instruction::Add:
    case Instruction::Or:
    case Instruction::And:
    case Instruction::Shl:
    case Instruction::LShr:
    case Instruction::AShr:
      return step.getType()->isIntegerTy();
    default:
      return false;
  }
}

std::optional<Step> takeStep(ArrayRef<Value*> values) {
  Step step;
  for (Value* value : values) {
    auto* const each = dyn_cast<Instruction>(value);
    if (!each || !isCheapStep(*each)) return std::nullopt;
    if (!step.empty() &&
        (each->getOpcode() != step[0]->getOpcode() || each->getType() != step[0]->getType() ||
         each->getOperand(0)->getType() != step[0]->getOperand(0)->getType() ||
         (each->getNumOperands() == 2 && each->getOperand(1) != step[0]->getOperand(1))))
      return std::nullopt;
    step.push_back(each);
  }
  return step;
}

// The steps from a value that all paths have in common, the last one first. Second operands are the same,
// too.
std::pair<SmallVector<Step, kMostSteps>, Value*> findCommonSteps(const PHINode& phi) {
  SmallVector<Step, kMostSteps> steps;
  SmallVector<Value*, 4> values(phi.incoming_values());
  while (!is_splat(values)) {
    const std::optional<Step> step = steps.size() < kMostSteps ? takeStep(values) : std::nullopt;
    if (!step) return {};
    steps.push_back(*step);
    transform(*step, values.begin(), [](const Instruction* each) { return each->getOperand(0); });
  }
  return {steps, values[0]};
}

bool hasConstant(const Step& step) {
  return step[0]->getNumOperands() == 2 && isa<ConstantInt>(step[0]->getOperand(1));
}

class EqualPhis {
 public:
  explicit EqualPhis(Pass& pass)
      : dominators_(pass.getAnalysis<DominatorTreeWrapperPass>().getDomTree()),
        loops_(pass.getAnalysis<LoopInfoWrapperPass>().getLoopInfo()) {}

  bool run(Function& function) {
    bool changed = false;
    for (BasicBlock& block : function) {
      if (!dominators_.isReachableFromEntry(&block)) continue;
      SmallVector<WeakVH, 16> phis;
      for (PHINode& phi : block.phis()) phis.push_back(&phi);
      for (const WeakVH& phi : phis)
        if (phi) changed |= computeOnce(*cast<PHINode>(phi));
    }
    return changed;
  }

 private:
  bool isKnownAt(const Value* value, const PHINode& phi) const { return dominators_.dominates(value, &phi); }

  // Where the paths part. A loop that they leave would compute the value in each iteration.
  Instruction* findPlace(const BasicBlock& end) const {
    BasicBlock* const fork = dominators_.getNode(&end)->getIDom()->getBlock();
    const Loop* const loop = loops_.getLoopFor(fork);
    return !loop || loop->contains(&end) ? fork->getTerminator() : nullptr;
  }

  bool computeOnce(PHINode& phi) {
    const auto [steps, start] = findCommonSteps(phi);
    const auto hasKnownSecond = [&phi = phi, this](const Step& step) {
      return step[0]->getNumOperands() == 1 || isKnownAt(step[0]->getOperand(1), phi);
    };
    if (none_of(steps, hasConstant) || !isKnownAt(start, phi) || !all_of(steps, hasKnownSecond)) return false;
    Instruction* const place = findPlace(*phi.getParent());
    if (!place) return false;
    Value* value = start;
    SmallVector<WeakTrackingVH, 16> replaced;
    for (const Step& step : reverse(steps)) {
      Instruction* const once = step[0]->clone();
      for (const Instruction* other : drop_begin(step)) once->andIRFlags(other);
      once->dropUnknownNonDebugMetadata();
      once->setOperand(0, value);
      once->insertBefore(place);
      once->updateLocationAfterHoist();
      for (Instruction* each : step) {
        if (isKnownAt(each, phi)) continue;  // it may stand before the fork
        each->replaceAllUsesWith(once);
        replaced.push_back(each);
      }
      value = once;
    }
    phi.replaceAllUsesWith(value);
    replaced.push_back(&phi);
    RecursivelyDeleteTriviallyDeadInstructionsPermissive(replaced);
    return true;
  }

  const DominatorTree& dominators_;
  const LoopInfo& loops_;
};

}  // namespace

Pass* createKIVEqualPhisPass() {
  const auto usage = [](AnalysisUsage& usage) {
    usage.addRequired<DominatorTreeWrapperPass>();
    usage.addRequired<LoopInfoWrapperPass>();
    usage.setPreservesCFG();
  };
  return makeFunctionPass(PassId::EqualPhis, usage,
                          [](Function& function, Pass& pass) { return EqualPhis(pass).run(function); });
}

}  // namespace llvm
