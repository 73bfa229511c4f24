#pragma once
#include "ilc/asm/flow_program.h"
#include "ilc/asm/machine_assembler.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// A program while it is assembled. Functions for each kind of instruction add its words.
class MachineAssembler {
 public:
  explicit MachineAssembler(CFG* cfg);

  AssembledProgram Run();

  CFG* const cfg;
  const HwLimits& chip;
  const RegisterFile registers;
  FlowProgram flow;
  AssembledProgram program;  // what has been found out so far
  const bool readsMemory;    // that it may have written: its stores must be marked

  bool OptionIsOn(int flag) const { return cfg->compiler->OptFlagIsOn(flag); }
  // What should have been seen to by an earlier step.
  [[noreturn]] void InternalError() const { cfg->compiler->Error(sc::SCERR_INTERNAL); }

  // A register's number as instruction words have it.
  int32_t RegisterOf(int32_t number) const {
    constexpr int32_t kLast = 127;
    return number < registers.temps ? number : kLast - (number - registers.temps);
  }

 private:
  void AssembleBlock(const Block* block);
  void AssembleGroups(const Block* block);
  void Finish();
};

// alu.cpp
void AssembleAluClause(MachineAssembler& a, const Clause& clause, const std::vector<Group>& groups);

// An operand of a fetch or of memory: a register, and the channel or number for each position.
struct RegisterOperand {
  int32_t gpr = 0;
  int32_t selects[4] = {};  // as kXYZW, 4: 0, 5: 1.0
};
// fetches.cpp
RegisterOperand RegisterOperandOf(const MachineAssembler& a, const IRInst* inst, int input);
// The register that a fetch writes, and what each of its channels gets.
void SetDestination(const MachineAssembler& a, const IRInst* inst, SwizzleOrMaskInfo swizzle,
                    words::FetchWord& word);
void AppendFetch(MachineAssembler& a, const IRInst* inst, std::vector<words::FetchWord>& clause);

// memory.cpp: what the control-flow program does by itself.
void AssembleMemoryAccess(MachineAssembler& a, const IRInst* inst);

}  // namespace ilc
