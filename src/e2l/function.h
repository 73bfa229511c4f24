// The translation of one routine: its frame, its variables and its labels.
#pragma once

#include <llvm/ADT/MapVector.h>

#include "e2l/build.h"

namespace diz2llvm {

class E2lFunction {
 public:
  E2lFunction(E2lModule& unit, llvm::Function* function)
      : unit(unit), builder(unit, function), function_(function) {}

  void translate(const a_routine* routine);

  // Gives the scope's automatic variables their storage, and those with a fixed value that value.
  void declareLocals(const a_scope* scope);
  EValue getLocal(const a_variable* variable);
  llvm::BasicBlock* getLabelBB(const a_label* label);

  // Where a returned value goes before the jump to the return block. No address in a void routine.
  const EValue& returnSlot() const { return returnSlot_; }
  llvm::BasicBlock* returnBlock() const { return returnBlock_; }

  // What is emitted from now on belongs to that place in the source.
  void emitStopPoint(a_source_position position);

  E2lModule& unit;
  E2lBuild builder;
  unsigned loopDepth = 0;  // of the statement that is being translated

 private:
  void transFormal(const a_variable* parameter, llvm::Argument* argument, bool isKernel);
  void emitReturn(const a_type* type);

  llvm::Function* const function_;
  EValue returnSlot_;
  llvm::BasicBlock* returnBlock_ = nullptr;
  llvm::MapVector<const a_variable*, EValue> locals_;
  llvm::DenseMap<const a_label*, llvm::BasicBlock*> labels_;
};

// A kernel's `__local x` is a reference to a variable of the module. It needs no storage: this is its value.
// Null for other variables.
inline const a_constant* fixedReferenceOf(const a_variable* variable) {
  return is_reference_type(variable->type) && variable->init_kind == initk_static
             ? variable->initializer.constant
             : nullptr;
}

}  // namespace diz2llvm
