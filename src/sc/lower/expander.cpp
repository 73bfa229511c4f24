#include "sc/lower/expander.h"

#include "sc/lower/expansions.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- the walk ----

// Expansions that split a block move what follows their instruction. So each block is walked from its end.
// What they add is not visited.
bool Expander::Expand() {
  bool changed = false;
  for (SCBlock* block : cfg_->blocks)
    for (SCInst* inst : block->insts.Reversed()) changed |= ExpandInst(inst);
  return changed;
}

bool Expander::ExpandInst(SCInst* inst) {
  switch (inst->Class()) {
    case SCInstClass::VectorOp1:
      return ExpandVectorOp1(inst);
    case SCInstClass::VectorOp2:
      return ExpandVectorOp2(inst);
    case SCInstClass::VectorOp3:
      return ExpandVectorOp3(inst);
    case SCInstClass::VectorOp3ReceiveLane:
      return ExpandReceiveLaneOp(inst);
    case SCInstClass::ScalarOp2:
      return ExpandScalarOp2(inst);
    default:
      if (inst->ResourceBuffer()) return ExpandMemBuf(inst);
      if (inst->ResourceImage()) return ExpandImage(inst);
      return inst->AccessDataShare() && ExpandDataShare(inst);
  }
}

// ---- what becomes of operations that the chip doesn't have ----

namespace {

struct Expansion {
  SCOpcode opcode;
  void (*expand)(SCInst* inst);
};

// Says whether it replaced the instruction.
bool ExpandBy(std::initializer_list<Expansion> table, SCInst* inst) {
  for (const Expansion& row : table) {
    if (!inst->Is(row.opcode)) continue;
    if (inst->block->cfg->compiler->target->HasHwOpcode(row.opcode)) return false;
    row.expand(inst);
    return true;
  }
  return false;
}

constexpr uint16_t kBufferDescriptorSize = 16, kImageDescriptorSize = 32, kSamplerSize = 16;

}  // namespace

bool ExpanderEarly::ExpandVectorOp2(SCInst* inst) {
  return ExpandBy({{op::v_div_clamp_f32, ExpandVectorFloatDivide},
                   {op::v_div_f32, ExpandVectorFloatDivide},
                   {op::v_div_ff_f32, ExpandVectorFloatDivide},
                   {op::v_div_ieee_f32, ExpandVectorIeeeDivide}},
                  inst);
}

bool ExpanderLate::ExpandVectorOp1(SCInst* inst) {
  return ExpandBy({{op::v_ffbh_i64, ExpandVectorI64FindFirstHigh},
                   {op::v_ffbh_u64, ExpandVectorU64FindFirstHigh},
                   {op::v_ffbl_b64, ExpandVectorB64FindFirstLow},
                   {op::v_log_clamp_f32, ExpandVectorFloatLog},
                   {op::v_rcp_clamp_f32, ExpandVectorFloatRcp},
                   {op::v_rcp_clamp_f64, ExpandVectorDoubleRcp},
                   {op::v_rcp_legacy_f32, ExpandVectorFloatRcpLegacy},
                   {op::v_rsq_clamp_f32, ExpandVectorFloatRsq},
                   {op::v_rsq_clamp_f64, ExpandVectorDoubleRsq},
                   {op::v_rsq_legacy_f32, ExpandVectorFloatRsqLegacy},
                   {op::v_trunc_f64, ExpandVectorDoubleRound},
                   {op::v_ceil_f64, ExpandVectorDoubleRound},
                   {op::v_floor_f64, ExpandVectorDoubleRound},
                   {op::v_rndne_f64, ExpandVectorDoubleRound},
                   {op::v_sqrt_ieee_f32, ExpandVectorFloatSqrt},
                   {op::v_sqrt_ieee_f64, ExpandVectorDoubleSqrt}},
                  inst);
}

bool ExpanderLate::ExpandVectorOp2(SCInst* inst) {
  return ExpandBy({{op::v_div_f16, ExpandVectorF16Divide},
                   {op::v_div_f64, ExpandVectorDoubleDivide},
                   {op::v_div_i32, ExpandVectorSignedDivide},
                   {op::v_div_u32, ExpandVectorUnsignedDivide},
                   {op::v_mod_i32, ExpandVectorSignedRemainder},
                   {op::v_mod_u32, ExpandVectorUnsignedRemainder},
                   {op::v_div_i64, ExpandVectorI64Divide},
                   {op::v_div_u64, ExpandVectorU64Divide},
                   {op::v_mod_i64, ExpandVectorI64Remainder},
                   {op::v_mod_u64, ExpandVectorU64Remainder},
                   {op::v_mul_u64, ExpandVectorU64Multiply}},
                  inst);
}

bool ExpanderLate::ExpandVectorOp3(SCInst* inst) {
  return ExpandBy({{op::v_mullit_f32, ExpandVectorFloatMullit}}, inst);
}

bool ExpanderLate::ExpandScalarOp2(SCInst* inst) {
  return ExpandBy({{op::s_div_i32, ExpandScalarSignedDivide},
                   {op::s_div_u32, ExpandScalarUnsignedDivide},
                   {op::s_mod_i32, ExpandScalarSignedRemainder},
                   {op::s_mod_u32, ExpandScalarUnsignedRemainder},
                   {op::s_div_i64, ExpandScalarI64Divide},
                   {op::s_div_u64, ExpandScalarU64Divide},
                   {op::s_mul_u64, ExpandScalarU64Multiply}},
                  inst);
}

bool ExpanderLate::ExpandMemBuf(SCInst* inst) {
  const bool resource = ExpandDescriptor(inst, inst->ResourceIndex(), kBufferDescriptorSize);
  const bool split = ExpandBy(
      {{op::buffer_load_dwordx3, ExpandBufferLoad}, {op::buffer_store_dwordx3, ExpandBufferStore}}, inst);
  return resource || split;
}

bool ExpanderLate::ExpandImage(SCInst* inst) {
  const bool resource = ExpandDescriptor(inst, inst->ResourceIndex(), kImageDescriptorSize);
  const bool sampler = ExpandDescriptor(inst, inst->SamplerIndex(), kSamplerSize);
  return resource || sampler;
}

bool ExpanderLate::ExpandReceiveLaneOp(SCInst* inst) {
  ExpandReceiveLane(inst);
  return true;
}

// A swizzle goes through the data share but leaves its memory alone: it needs no place among other accesses.
bool ExpanderLate::ExpandDataShare(SCInst* inst) {
  if (!inst->Is(op::ds_swizzle_b32) || inst->NumSrcs() != 2) return false;
  inst->RemoveSrcOperand(1);
  return true;
}

}  // namespace sc
