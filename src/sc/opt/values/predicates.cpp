// Which instructions are copies, and which may leave their place.
#include "sc/opt/values/predicates.h"

#include <algorithm>

#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

bool IsValueTemp(SCRegType kind) { return kind == SCREG_VTEMP || kind == SCREG_STEMP || kind == SCREG_BOOL; }

// One source that isn't single-def is enough for true; an instruction without sources gives false.
bool UsesNonTempRegister(const SCInst* inst) {
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(),
                     [](const SCInst::src_desc& src) { return !IsSingleDefOperand(src.operand); });
}

// Clamp, output modifier, negation and absolute value alter the number itself. A width below 4
// covers only part of a word, and an extension widens a narrower read.
bool ChangesBits(const SCInstVectorAlu* move) {
  return move->clamp || move->outputModifier != SCOMOD_NONE || move->dstWidth < 4 || move->GetSrcNegate(0) ||
         move->GetSrcAbsVal(0) || move->GetSrcExtend(0) != SCEXTEND_NONE;
}

bool LiesInFixedBlock(const SCInst* inst) {
  return inst->block->nonResidential || inst->block->region->IsJumpTableRegion();
}

}  // namespace

bool DefIsTempRegister(const SCInst* inst) { return inst->Dst() && IsValueTemp(inst->Dst()->kind); }

bool IsSingleDefOperand(const SCOperand* operand) {
  if (operand->IsConstant() || IsValueTemp(operand->kind)) return true;
  // Registers of other kinds count only when sys_input or init_opnd defines them; one without a
  // definition doesn't.
  return operand->Def() && operand->Def()->Is(op::sys_input, op::init_opnd);
}

bool IsStraightMov(const SCInst* inst) {
  if (!inst->Is(op::v_mov_b32, op::v_mov_b64, op::s_mov_b32, op::s_mov_b64, op::merge)) return false;
  // The size compared is that of the piece read, not of the register: 4 bytes of an 8-byte
  // register moved into a 4-byte result still pass.
  if (inst->NumSrcs() != 1 || inst->NumDsts() != 1 || inst->GetSrcSize(0) != inst->Dst()->size) return false;
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  // `alu` is null for a move that is no vector operation, and then there are no modifiers to look
  // at.
  return !inst->IsOptRestrictedByExecMask() && !(alu && ChangesBits(alu));
}

bool IsIntMultiply(SCOpcode opcode) {
  return opcode == op::s_mul_i32 || opcode == op::v_mul_lo_i32 || opcode == op::v_mul_lo_u32 ||
         opcode == op::v_mul_i32_i24 || opcode == op::v_mul_u32_u24;
}

bool ReadMem(const SCInst* inst) {
  return inst->Is(op::s_load_dword) || (inst->IsLoad() && (inst->ResourceBuffer() || inst->ResourceImage()));
}

bool IsNonMovable(const SCInst* inst) {
  if (inst->Has(SCINST_NO_MERGE) || inst->Has(SCINST_BALLOT) || inst->IsOptRestrictedByExecMask())
    return true;
  if (LiesInFixedBlock(inst) || inst->block->cfg->IsInRootSet(inst)) return true;
  if (!DefIsTempRegister(inst) || inst->IsCF() || inst->IsAtomic() || inst->AccessDataShare()) return true;
  if (inst->Is(op::phi, op::init_args, op::init_ret_addr, op::ret_values, op::init_opnd, op::sys_input))
    return true;
  const bool isBufferLoad = inst->IsLoad() && inst->ResourceBuffer();
  // Buffer loads and interpolations pass whatever registers they read. Anything else stays if a
  // source isn't single-def, as that register might hold another value elsewhere.
  return !isBufferLoad && !inst->IsInterp() && UsesNonTempRegister(inst);
}

}  // namespace sc
