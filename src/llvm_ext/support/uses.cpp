// Walks from a constant to the instructions that name it.
#include "llvm_ext/support/uses.h"

#include "llvm/IR/Constants.h"
#include "llvm/IR/GlobalAlias.h"
#include "llvm/IR/Instructions.h"

namespace llvm {

SmallVector<Instruction*, 8> instructionsUsing(const Constant& value) {
  SmallVector<Instruction*, 8> found;
  SmallSetVector<Value*, 8> forms;
  forms.insert(const_cast<Constant*>(&value));
  for (size_t i = 0; i < forms.size(); ++i) {
    for (User* user : forms[i]->users()) {
      if (auto* instruction = dyn_cast<Instruction>(user)) found.push_back(instruction);
      if (isa<ConstantExpr, GlobalAlias>(user)) forms.insert(user);
    }
  }
  return found;
}

SmallVector<CallInst*, 8> callsOf(const Function& function) {
  SmallSetVector<CallInst*, 8> calls;
  for (Instruction* user : instructionsUsing(function))
    if (auto* call = dyn_cast<CallInst>(user);
        call && call->getCalledOperand()->stripPointerCastsAndAliases() == &function)
      calls.insert(call);
  return calls.takeVector();
}

SmallVector<Function*, 8> callersOf(const Function& function) {
  SmallSetVector<Function*, 8> callers;
  for (Instruction* user : instructionsUsing(function))
    if (isa<CallBase>(user)) callers.insert(user->getFunction());
  return callers.takeVector();
}

SetVector<Function*> withAllCallers(ArrayRef<Function*> functions) {
  SetVector<Function*> found(functions.begin(), functions.end());
  for (size_t i = 0; i < found.size(); ++i) found.set_union(callersOf(*found[i]));
  return found;
}

}  // namespace llvm
