// Subroutines, which stand behind the program's end, and ifs whose condition is a boolean constant.
#include <algorithm>

#include "ilc/asm/assembler.h"

namespace ilc {

using namespace words;

// The word that jumps for all lanes unless the boolean constant is as told.
int MachineAssembler::JumpUnless(int32_t constant, bool isSet) {
  const int jump = flow.AppendInst(CfJump);
  flow.encode.Set(flow[jump], CfConst, constant);
  flow.encode.Set(flow[jump], CFCond, isSet ? WhenTrue : WhenFalse);
  return jump;
}

void MachineAssembler::AssembleCall(const Block* block) {
  AssembleGroups(block);
  if (levels_ != 0) EnterActiveLanes();
  const int units = chip.facts.groups.stackUnitsPerCall;
  flow.Enter(units);
  calls_.push_back({flow.AppendInst(CfCall), block->subroutine});
  flow.Leave(units);
  if (levels_ != 0) flow.Pop();
}

void MachineAssembler::BeginSubroutine(const Block* block) {
  const auto index = static_cast<size_t>(block->subroutine->index);
  entries_[index] = flow.size();
  flow.BeginRoutine(plan_.bases[index]);
  counter_ = -1;
  AssembleGroups(block);
}

void MachineAssembler::EndSubroutine(const Block* block) {
  AssembleGroups(block);
  flow.AppendInst(CfReturn);
}

void MachineAssembler::SetCallTargets() {
  for (const Call& call : calls_) flow.encode.Set(flow[call.word], Addr, entries_[call.callee->index]);
}

// The register that starts a vertex program gets the vertex's number in x, and in y what stood above it.
void MachineAssembler::PartCorner() {
  constexpr int32_t kNumberBits = 30;
  AluWord number, corner;
  for (AluWord* word : {&number, &corner}) {
    flow.encode.Set(*word, AluSel1, SelectLiteral);
    flow.encode.Set(*word, AluDstWriteMask, 1);
  }
  flow.encode.Set(number, AluInst, cfg->ops().HwOpcode(IrAndInt));
  flow.encode.Set(corner, AluInst, cfg->ops().HwOpcode(IrLshrInt));
  flow.encode.Set(corner, AluChan1, 1);
  flow.encode.Set(corner, AluDstChan, 1);
  flow.encode.Set(corner, AluLast, 1);
  CountGroup(2);
  program.registers = std::max(program.registers, 1);
  flow.AppendAluClause(Clause(cfg), {number, corner, {{(1u << kNumberBits) - 1, kNumberBits}}});
}

// To 0, 0, 0 and 1, for what the client's code leaves out. That code starts from the first register, which
// stays.
void MachineAssembler::ClearInputs() {
  for (const IRInst* inst : cfg->entry->insts) {
    const bool isLoaded = inst->op() == IrLoad && inst->writesRegister && RegTypeIsGpr(inst->destType);
    if (!isLoaded || inst->destNumber == 0) continue;
    AppendMoves(RegisterOf(inst->destNumber), {{SelectZero}, {SelectZero}, {SelectZero}, {SelectOne}});
  }
}

// The client's own code, which loads what vertices have.
void MachineAssembler::CallFetchShader() {
  bool hasInputs = false;
  for (const IRInst* inst : cfg->entry->insts) hasInputs |= inst->op() == IrLoad;
  if (!hasInputs && !OptionIsOn(sc::SCFLAG_CALL_FETCH_SHADER)) return;
  const int units = chip.facts.groups.stackUnitsPerCall;
  flow.Enter(units);
  flow.AppendInst(cfg->ops().HwOpcode(IrFetchShaderCall));
  flow.Leave(units);
}

}  // namespace ilc
