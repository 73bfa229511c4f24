#include "sc/emit/assembler.h"

#include <algorithm>

#include "sc/ir/subr_descriptor.h"

SCAssembler::SCAssembler(CompilerBase* compiler)
    : compiler(compiler),
      cfg(compiler->cfg),
      target(*compiler->target),
      shaderInfo(compiler->shaderInfo),
      emitter(compiler, &compiler->passArena, shaderInfo ? shaderInfo->statistics : nullptr),
      exitBranches(&compiler->passArena, 8) {}

void SCAssembler::AssembleInst(SCInst* inst) {
  if (emitter.hazards) AwaitOperands(inst);
  switch (inst->Class()) {
#define SC_CLASS(name, fields, ...)               \
  case SCInstClass::name:                         \
    SCAssemble##name(static_cast<fields*>(inst)); \
    break;
#include "sc/ir/inst_classes.def"
#undef SC_CLASS
  }
  if (emitter.hazards) MarkOperands(inst);
}

void SCAssembler::SCEmitSNop(int waitStates) {
  emitter.SCEmitSOpP(emitter.GetHwOpcode(op::s_nop), waitStates - 1);
}

// ---- register counts ----

void SCAssembler::SetMaxVRegs(const SCOperand* operand) {
  vgprCount = std::max(vgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

void SCAssembler::SetMaxSRegs(const SCOperand* operand) {
  sgprCount = std::max(sgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

// ---- ways out ----

void SCAssembler::FatalError(const char*) { compiler->Error(SCERR_INTERNAL); }
void SCAssembler::BadOperand(const char* message, const SCOperand*) { FatalError(message); }
void SCAssembler::BadInstruction(const char* message, const SCInst*) { FatalError(message); }
