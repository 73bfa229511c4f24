// Two small passes that make machine instructions what HSAIL writes: constants become immediates, and
// branches on a false condition become branches on a true one.
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/target.h"

namespace llvm::HSAIL {

// ---- immediates ----

namespace {

bool takesImmediate(const MachineOperand& operand) {
  const MachineInstr& user = *operand.getParent();
  const unsigned place = user.getOperandNo(&operand);
  return user.isDebugValue() || (place < user.getDesc().getNumOperands() &&
                                 user.getDesc().OpInfo[place].OperandType == OPERAND_SOURCE);
}

}  // namespace

bool foldImmediates(MachineFunction& function) {
  MachineRegisterInfo& registers = function.getRegInfo();
  bool changed = false;
  for (MachineBasicBlock& block : function) {
    for (MachineInstr& move : make_early_inc_range(block)) {
      if (!move.isMoveImmediate()) continue;
      const Register constant = move.getOperand(0).getReg();
      for (MachineOperand& use : make_early_inc_range(registers.use_operands(constant)))
        if (takesImmediate(use)) use.ChangeToImmediate(move.getOperand(1).getImm());
      if (registers.use_empty(constant)) move.eraseFromParent();
      changed = true;
    }
  }
  return changed;
}

// ---- branches ----

namespace {

using namespace Brig;

// The complement of an ordered comparison of floats is an unordered one.
BrigCompareOperation complementOf(int64_t operation, bool ofFloats) {
  struct Pair {
    BrigCompareOperation operation, ofIntegers, ofFloats;
  };
  constexpr Pair kPairs[] = {{BRIG_COMPARE_EQ, BRIG_COMPARE_NE, BRIG_COMPARE_NEU},
                             {BRIG_COMPARE_NE, BRIG_COMPARE_EQ, BRIG_COMPARE_EQU},
                             {BRIG_COMPARE_LT, BRIG_COMPARE_GE, BRIG_COMPARE_GEU},
                             {BRIG_COMPARE_LE, BRIG_COMPARE_GT, BRIG_COMPARE_GTU},
                             {BRIG_COMPARE_GT, BRIG_COMPARE_LE, BRIG_COMPARE_LEU},
                             {BRIG_COMPARE_GE, BRIG_COMPARE_LT, BRIG_COMPARE_LTU},
                             {BRIG_COMPARE_NUM, BRIG_COMPARE_NAN, BRIG_COMPARE_NAN}};
  const Pair& pair =
      *find_if(kPairs, [&](const Pair& p) { return p.operation == operation || p.ofFloats == operation; });
  return pair.operation != operation ? pair.operation : ofFloats ? pair.ofFloats : pair.ofIntegers;
}

// The comparison that nothing but the branch reads; null when its condition is anything else.
MachineInstr* soleComparisonFor(MachineInstr& branch) {
  MachineBasicBlock& block = *branch.getParent();
  const Register condition = branch.getOperand(0).getReg();
  if (any_of(block.successors(), [&](const MachineBasicBlock* next) { return next->isLiveIn(condition); }))
    return nullptr;
  for (MachineInstr& earlier : make_range(std::next(branch.getReverseIterator()), block.instr_rend())) {
    if (earlier.isDebugInstr()) continue;
    if (earlier.definesRegister(condition)) {
      const Format* format = findFormat(earlier.getOpcode());
      return format && format->layout == Compare ? &earlier : nullptr;
    }
    if (earlier.readsRegister(condition)) break;
  }
  return nullptr;
}

}  // namespace

bool expandNegatedBranches(MachineFunction& function) {
  const HSAILInstrInfo& instructions = *subtargetOf(function).getInstrInfo();
  bool changed = false;
  for (MachineBasicBlock& block : function) {
    for (MachineInstr& branch : block.terminators()) {
      if (branch.getOpcode() != branch_unless) continue;
      if (MachineInstr* comparison = soleComparisonFor(branch)) {
        MachineOperand& operation = comparison->getOperand(kCompareOperation);
        operation.setImm(
            complementOf(operation.getImm(), isOneOf(comparison->getOpcode(), cmp_f32, cmp_f64)));
      } else {
        BuildMI(block, branch, branch.getDebugLoc(), instructions.get(not_b1), kScratchCondition)
            .add(branch.getOperand(0));
        branch.getOperand(0).setReg(kScratchCondition);
      }
      branch.setDesc(instructions.get(branch_cond));
      changed = true;
    }
  }
  return changed;
}

}  // namespace llvm::HSAIL
