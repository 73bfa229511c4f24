#include "sc/lower/expander.h"

#include "sc/lower/expansions.h"
#include "sc/target/target_info.h"

namespace {

using Expansion = void (*)(SCInst* inst);

// What becomes of operations that the chip doesn't have.
Expansion GetEarlyExpansion(SCOpcode opcode) {
  switch (opcode) {
    case op::v_div_f32:
    case op::v_div_clamp_f32:
    case op::v_div_ff_f32:
      return ExpandVectorFloatDivide;
    case op::v_div_ieee_f32:
      return ExpandVectorIeeeDivide;
    default:
      return nullptr;
  }
}

Expansion GetLateExpansion(SCOpcode opcode) {
  switch (opcode) {
    case op::v_div_u32:
      return ExpandVectorUnsignedDivide;
    case op::v_mod_u32:
      return ExpandVectorUnsignedRemainder;
    case op::v_div_i32:
      return ExpandVectorSignedDivide;
    case op::v_mod_i32:
      return ExpandVectorSignedRemainder;
    case op::s_div_u32:
      return ExpandScalarUnsignedDivide;
    case op::s_mod_u32:
      return ExpandScalarUnsignedRemainder;
    case op::s_div_i32:
      return ExpandScalarSignedDivide;
    case op::s_mod_i32:
      return ExpandScalarSignedRemainder;

    case op::v_div_u64:
      return ExpandVectorU64Divide;
    case op::v_mod_u64:
      return ExpandVectorU64Remainder;
    case op::v_div_i64:
      return ExpandVectorI64Divide;
    case op::v_mod_i64:
      return ExpandVectorI64Remainder;
    case op::s_div_u64:
      return ExpandScalarU64Divide;
    case op::s_div_i64:
      return ExpandScalarI64Divide;

    case op::v_mul_u64:
      return ExpandVectorU64Multiply;
    case op::s_mul_u64:
      return ExpandScalarU64Multiply;
    case op::v_ffbh_u64:
      return ExpandVectorU64FindFirstHigh;
    case op::v_ffbh_i64:
      return ExpandVectorI64FindFirstHigh;
    case op::v_ffbl_b64:
      return ExpandVectorB64FindFirstLow;

    case op::v_div_f16:
      return ExpandVectorF16Divide;
    case op::v_div_f64:
      return ExpandVectorDoubleDivide;
    case op::v_sqrt_ieee_f32:
      return ExpandVectorFloatSqrt;
    case op::v_sqrt_ieee_f64:
      return ExpandVectorDoubleSqrt;
    case op::v_rcp_clamp_f32:
      return ExpandVectorFloatRcp;
    case op::v_rsq_clamp_f32:
      return ExpandVectorFloatRsq;
    case op::v_rcp_legacy_f32:
      return ExpandVectorFloatRcpLegacy;
    case op::v_rsq_legacy_f32:
      return ExpandVectorFloatRsqLegacy;
    case op::v_log_clamp_f32:
      return ExpandVectorFloatLog;
    case op::v_rsq_clamp_f64:
      return ExpandVectorDoubleRsq;
    case op::v_mullit_f32:
      return ExpandVectorFloatMullit;

    case op::v_receivelane_b32:
      return ExpandReceiveLane;
    case op::buffer_load_dwordx3:
      return ExpandBufferLoad;
    case op::buffer_store_dwordx3:
      return ExpandBufferStore;
    default:
      return nullptr;
  }
}

// Says whether it replaced the instruction.
bool Expand(SCInst* inst, Expansion (*getExpansion)(SCOpcode)) {
  const Expansion expand = getExpansion(inst->Opcode());
  if (!expand || inst->block->cfg->compiler->target->HasHwOpcode(inst->Opcode())) return false;
  expand(inst);
  return true;
}

// Expansions that split a block move what follows their instruction. So each block is walked from its end.
// What they add is not visited.
template <class Visit>
bool VisitAll(SCCFG* cfg, Visit&& visit) {
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts.Reversed()) changed |= visit(inst);
  return changed;
}

// A swizzle goes through the data share but leaves its memory alone: it needs no place among other accesses.
bool RemoveSwizzleToken(SCInst* inst) {
  if (!inst->Is(op::ds_swizzle_b32) || inst->NumSrcs() != 2) return false;
  inst->RemoveSrcOperand(1);
  return true;
}

}  // namespace

bool SCExpandEarly(SCCFG* cfg) {
  return VisitAll(cfg, [](SCInst* inst) { return Expand(inst, GetEarlyExpansion); });
}

bool SCExpandLate(SCCFG* cfg) {
  return VisitAll(cfg, [](SCInst* inst) {
    bool changed = RemoveSwizzleToken(inst);
    if (inst->ResourceBuffer() || inst->ResourceImage()) changed |= ExpandDescriptors(inst);
    return Expand(inst, GetLateExpansion) || changed;
  });
}
