#pragma once
#include "sc/opt/values/merging.h"
#include "sc/opt/values/operations.h"
#include "sc/opt/values/simplify.h"

// Gives equal values equal numbers, by Simpson's method.
//
// Blocks are taken behind all that lead to them, and a loop with everything in it at once. A loop is first
// numbered in hope: what would come over a back edge counts only once that edge is known to be taken, and
// iterations follow each other until nothing that crosses one changes any more. These iterations have a table
// of their own and rewrite nothing. Then comes the valid pass, the only one for other blocks. It simplifies
// each instruction, numbers it, and merges it with an earlier one of its number. Blocks behind decided
// branches are left out.
namespace sc {

class ValueNumbering {
 public:
  ValueNumbering(CompilerBase* compiler, ValueTable& values, Simplifier& simplifier, ValueMerger* merger);

  // Forgets the operations of the last iteration.
  void BeginIteration() { optimistic_->Clear(); }
  void BeginLoop();
  // True when a value changed that was read across a back edge.
  bool NumberInHope(SCBlock* block);
  // Takes back all that iterations found out about a block's values.
  void Forget(SCBlock* block);
  void NumberValid(SCBlock* block);

 private:
  bool NumberInstructions(SCBlock* block);
  bool NumberPhis(SCBlock* block);
  CurrentValue MakePhiValue(SCInst* phi);
  CurrentValue MakeOperationValue(SCInst* inst);
  std::optional<CurrentValue> AllInputsSameValue(const SCInst* phi);
  std::optional<CurrentValue> MergedConstant(const SCInst* merge);
  CurrentValue FindOrCreateOperation(SCInst* inst);
  bool MakeResultValue(SCOperand* result, CurrentValue value);

  CurrentValue OwnValue(SCOperand* reg) { return {&values_.PropOf(reg), 0}; }
  bool IsValidPass() const { return current_ == &valid_; }

  Arena own_;  // the operations go with it, before code motion
  Arena* const arena_ = &own_;
  ValueTable& values_;
  Simplifier& simplifier_;
  ValueMerger* const merger_;  // null: equal values stay apart
  OperationTable valid_;
  OperationTable* optimistic_ = nullptr;
  OperationTable* current_ = &valid_;
  Vector<CurrentValue> phiValues_;
};

}  // namespace sc
