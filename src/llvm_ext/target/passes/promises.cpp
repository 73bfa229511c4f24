// LLVM's passes use what is known of a call's result. The shader compiler isn't told.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {

bool isJoinedSum(const Instruction& operation) {
  return operation.getOpcode() == Instruction::Or &&
         haveNoCommonBitsSet(operation.getOperand(0), operation.getOperand(1),
                             operation.getModule()->getDataLayout());
}

bool forgetPromises(Function& function, const Settings&) {
  bool changed = false;
  for (Instruction& instruction : instructions(function)) {
    if (isa<CallInst>(instruction) && instruction.getMetadata(LLVMContext::MD_range)) {
      instruction.setMetadata(LLVMContext::MD_range, nullptr);
      changed = true;
    }
    if (!isa<SelectInst>(instruction)) continue;
    for (Value* side : drop_begin(instruction.operands()))
      if (PatternMatch::match(side,
                              PatternMatch::m_NSWSub(PatternMatch::m_Value(), PatternMatch::m_Value())) &&
          isa<Instruction>(side)) {
        cast<Instruction>(side)->setHasNoSignedWrap(false);
        changed = true;
      }
  }
  return changed;
}

}  // namespace llvm::HSAIL
