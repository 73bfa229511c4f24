#pragma once
#include "hsail_asm/builder.h"
#include "llvm_ext/target/brig/debug_info.h"
#include "llvm_ext/target/function_info.h"
#include "llvm_ext/target/target.h"

// Fills one BRIG container with a module: its variables and declarations first, then each function as its
// machine code is finished.
namespace llvm {

class BRIGAsmPrinter {
 public:
  BRIGAsmPrinter(const Module& module, const HSAILSubtarget& subtarget);

  // The last pass over each function, for the printer that is there when it runs.
  static FunctionPass* createPass(std::optional<BRIGAsmPrinter>& printer);
  // Validates the container and writes it out.
  HSAIL::Product finish();

 private:
  class Pass;
  using Inst = HSAIL_ASM::Inst;
  using Operand = HSAIL_ASM::Operand;
  using Variable = HSAIL_ASM::DirectiveVariable;

  // ---- the module: printer.cpp ----
  template <class Step>
  void attempt(Step step);
  void emitPrologue();

  // ---- variables: variables.cpp ----
  std::string nameOf(const GlobalValue& global) const;
  void emitGlobalVariable(const GlobalVariable& variable);
  void emitVariableInitializer(const Variable& variable, const Constant& value);
  void declareSamplers();
  Variable declareParameter(const HSAIL::Parameter& parameter, Brig::BrigSegment segment);

  // ---- kernels and functions: functions.cpp ----
  void emitFunction(const MachineFunction& function);
  void declareFunction(const Function& function);
  HSAIL::SegmentSizes segmentSizesOf(const MachineFunction& kernel) const;
  void emitMetadata(const MachineFunction& kernel);
  uint32_t declareStack(const HSAIL::Stack& stack);
  void emitBlock(const MachineBasicBlock& block);
  static std::string labelOf(const MachineBasicBlock& block);

  // ---- instructions: instructions.cpp ----
  void emitInstruction(const MachineInstr& instruction);
  void emitPlain(StringRef mnemonic, ArrayRef<MachineOperand> operands);
  void emitAccess(const MachineInstr& access, Brig::BrigOpcode opcode);
  void emitBuiltin(const MachineInstr& instruction);
  void startArgScope(const Function& callee);
  void emitCall(const Function& callee);
  void addOperand(const MachineOperand& operand);
  void addOperands(ArrayRef<MachineOperand> operands);
  void addAddress(ArrayRef<MachineOperand> parts);

  const Module& module_;
  const HSAILSubtarget& subtarget_;
  HSAIL_ASM::BrigContainer container_;
  HSAIL_ASM::Brigantine builder_{container_};
  std::string failure_;  // the builder's first error; nothing is added after it

  std::optional<BRIGDwarfDebug> debug_;  // for a module with debug metadata

  size_t declaredSamplers_ = 0;
  std::vector<Variable> callInputs_, callOutputs_;  // of the open argument scope
  Inst last_;                                       // null behind a label
};

}  // namespace llvm
