#pragma once
#include "sc/analysis/dominators.h"
#include "sc/opt/alu_eval.h"
#include "sc/opt/values/values.h"

namespace sc {

// Rewrites single instructions by what is known about their sources. Each rewrite tells whether it replaced
// the instruction; what takes its place follows it in the block.
class Simplifier {
 public:
  Simplifier(CompilerBase* compiler, ValueTable& values, const BlockDominators& dominators, bool late)
      : compiler_(compiler), values_(values), dominators_(dominators), evaluator_(compiler), late_(late) {}

  // Before the instruction is numbered.
  bool TrySimplifyInst(SCInst* inst);
  // After it is.
  bool TryRemoveUselessPhi(SCInst* phi);

 private:
  // A sum of a register and constants.
  struct Sum {
    const SCInst* add;  // the innermost one ...
    uint32_t base;      // ... and its source that isn't constant
    uint32_t offset;
  };

  bool TrySimplifyCMov(SCInst* inst);
  bool TryRemoveUselessMerge(SCInst* inst);
  bool TryEvalInst(SCInst* inst);
  bool TryMakeExplicitMemoryOffset(SCInst* inst);
  // These change the instruction where it stands.
  void TryConvertToMul24(SCInst* inst);
  void TryFoldDSOffset(SCInst* inst);
  void TryHoistKillOutCF(SCInst* kill);

  std::optional<Sum> AsSum(const SCInst* inst, uint32_t src, const SCBlock* readIn);
  template <class Accept>
  std::optional<Sum> LongestSum(const SCInst* reader, Accept accept);

  CompilerBase* const compiler_;
  ValueTable& values_;
  const BlockDominators& dominators_;
  AluEvaluator evaluator_;
  const bool late_;
  const SCInst* distributed_ = nullptr;  // the latest product that was taken out of a sum
};

}  // namespace sc
