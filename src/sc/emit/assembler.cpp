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

// The literal is the way from behind the first instruction to the target; it is filled in when all blocks
// have their places.
void SCAssembler::SCEmitGetPCAddAndSwap(const SCInst* inst) {
  constexpr uint32_t kZero = 128;
  const uint32_t pc = EncodeSDst7(inst, 0);
  emitter.SCEmitSOp1(HwOpcode(op::s_getpc_b64), pc, 0);
  emitter.SetLiteral(0);
  emitter.SCEmitSOp2(HwOpcode(op::s_add_u32), pc, pc, SCTargetInfo::kLiteral);
  emitter.SCEmitSOp2(HwOpcode(op::s_addc_u32), pc + 1, pc + 1, kZero);
  if (inst->Is(op::call)) return emitter.SCEmitSOp1(HwOpcode(op::s_swappc_b64), pc, pc);
  if (!inst->Is(op::s_cbranch_fork)) return emitter.SCEmitSOp1(HwOpcode(op::s_setpc_b64), 0, pc);
  const bool maskIsInVcc = inst->Dst()->num == inst->GetSrcOperand(0)->num;
  emitter.SCEmitSOp2(HwOpcode(op::s_cbranch_g_fork), 0,
                     maskIsInVcc ? SCTargetInfo::kVccSGPRId : EncodeSSrc8(inst, 0), pc);
}

bool SCAssembler::FollowedByEndPgm(const SCInst* inst) {
  const SCInst* next = inst->Next();
  while (next && next->Is(op::s_waitcnt)) next = next->Next();
  return next && next->IsEndPgm();
}

// ---- register counts ----

void SCAssembler::SetMaxVRegs(const SCOperand* operand) {
  vgprCount = std::max(vgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

void SCAssembler::SetMaxSRegs(const SCOperand* operand) {
  sgprCount = std::max(sgprCount, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

void SCAssembler::SetMaxRegsSubrDescriptor(const SubrDescriptor& subr) {
  const auto count = [](const BitSet& used, uint32_t& registers) {
    for (uint32_t i = used.size(); i > registers; --i)
      if (used.Has(i - 1)) registers = i;
  };
  count(subr.usedVectors, vgprCount);
  count(subr.usedScalars, sgprCount);
}

void SCAssembler::MarkPrimId(const SCOperand* operand) {
  const int32_t reg = shaderInfo->IsHullShader() ? 0 : 2;
  const int32_t end = operand->num + static_cast<int32_t>(operand->DwordSize());
  readsPrimitiveId |= shaderInfo->usesPrimitiveId && operand->num <= reg && reg < end;
}

// ---- ways out ----

void SCAssembler::FatalError(const char*) { compiler->Error(SCERR_INTERNAL); }
void SCAssembler::BadOperand(const char* message, const SCOperand*) { FatalError(message); }
void SCAssembler::BadInstruction(const char* message, const SCInst*) { FatalError(message); }
