// Reads an instruction's sources, modifiers and modes, has its operation computed, and finishes the result.
#include "sc/opt/alu_eval.h"

#include "sc/ir/inst_classes.h"
#include "sc/ir/shader_info.h"
#include "sc/opt/eval/alu_in.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace eval;

namespace {

// ---- sources ----

uint64_t ModifiedSource(const SCInstVectorAlu& inst, uint32_t i, uint64_t value) {
  const uint32_t width = inst.GetInputWidth(i);
  if (inst.GetSrcExtend(i) == SCEXTEND_SIGN)
    value = static_cast<uint32_t>(SignExtend(value, 8 * inst.GetSrcSize(i)));
  if (width == 2) value = static_cast<uint16_t>(value);
  const FloatFormat format = FormatOfWidth(width);
  if (inst.GetSrcAbsVal(i)) value = format.Abs(value);
  return inst.GetSrcNegate(i) ? format.Negate(value) : value;
}

// Operations that are another one with the first two sources exchanged.
constexpr struct {
  SCOpcode reversed, plain;
} kReversedForms[] = {
    {op::v_ashrrev_i16, op::v_ashr_i16}, {op::v_ashrrev_i32, op::v_ashr_i32},
    {op::v_lshlrev_b16, op::v_lshl_b16}, {op::v_lshlrev_b32, op::v_lshl_b32},
    {op::v_lshrrev_b16, op::v_lshr_b16}, {op::v_lshrrev_b32, op::v_lshr_b32},
    {op::v_subrev_i32, op::v_sub_i32},   {op::v_subrev_u16, op::v_sub_u16},
    {op::v_subbrev_u32, op::v_subb_u32},
};

void Unreverse(AluIn& in) {
  for (const auto& [reversed, plain] : kReversedForms) {
    if (in.opcode != reversed) continue;
    in.opcode = plain;
    std::swap(in.src[0], in.src[1]);
  }
}

// False unless all lanes are known to get the same carry. It follows the operation's values.
bool LoadCarry(const SCInst& inst, AluIn& in) {
  const bool isScalar = inst.Is(op::s_addc_u32, op::s_subb_u32);
  const bool isScale = inst.Class() == SCInstClass::VectorOp3ReadsVcc;
  if (!isScalar && !isScale && inst.Class() != SCInstClass::VectorOp2CarryIn) return true;
  const uint32_t source = isScale ? 3 : 2;
  const uint64_t carry = in.src[source];
  in.carryIn = carry != 0;
  return source < inst.NumSrcs() && (isScalar || carry == 0 || carry == ~uint64_t{0});
}

// ---- modes ----

// Where the instruction doesn't care, results are rounded to nearest, denormals are flushed, and the IEEE
// mode is the one in which the shader runs.
FloatModes ModesOf(const SCInstVectorAlu& inst, const SCShaderInfo& shader) {
  const int32_t denorms = DenormModifierTraits::dont_care_to_flush[inst.denormMode];
  FloatModes modes;
  modes.round = inst.roundMode == SCROUND_ANY ? SCROUND_NEAREST : inst.roundMode;
  modes.keepsInputs = denorms == DENORM_FLUSH_KEEP || denorms == DENORM_KEEP_KEEP;
  modes.keepsResults = denorms == DENORM_KEEP_FLUSH || denorms == DENORM_KEEP_KEEP;
  modes.ieee = inst.ieeeMode == SCIEEE_ANY ? shader.ieeeMode : inst.ieeeMode == SCIEEE_ON;
  return modes;
}

// ---- results ----

// A pair of halves is no float, but what a move copies is taken for one.
bool HasFloatResult(const SCInst& inst) {
  return inst.Info().outputType == SCTYPE_FLOAT ? !inst.Is(op::v_cvt_pkrtz_f16_f32) : inst.Is(op::v_mov_b32);
}

FloatBits FinishFloat(const SCInstVectorAlu& inst, const FloatUnit& unit, FloatBits result,
                      bool clampNanToZero) {
  result = unit.ModifyOutput(result, inst.outputModifier);
  return inst.clamp && (clampNanToZero || !unit.IsNan(result)) ? unit.Clamp(result) : result;
}

Outcome EvalVectorOp(const SCInstVectorAlu& inst, AluIn in, const CompilerBase& compiler) {
  if (inst.dstWidth < 4) return {};  // the rest of the register keeps what it had
  for (uint32_t i = 0; i < inst.NumSrcs(); ++i) in.src[i] = ModifiedSource(inst, i, in.src[i]);
  Unreverse(in);
  in.clamp = inst.clamp;
  in.modes = ModesOf(inst, *compiler.shaderInfo);
  in.hasHalfModes = compiler.target->SupportsF16DenormModes();
  if (inst.IsCmp()) return EvalCompare(in);

  Outcome out = FirstOf(in, EvalIntegerOp, EvalFloatOp, EvalConversion, EvalFunction);
  if (out && HasFloatResult(inst))
    out->result = FinishFloat(inst, in.OutputUnit(), out->result, compiler.shaderInfo->dx10Clamp);
  return out;
}

}  // namespace

bool AluEvaluator::EvalInst(const SCInst* inst, const Sources& sources) {
  if (!inst->IsAlu() || inst->NumSrcs() > kMaxSources) return false;
  AluIn in = {inst->Opcode(), inst->GetCmpCond(), {}};
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) in.src[i] = BytesOfImmed(sources[i], 0, inst->GetSrcSize(i));
  if (!LoadCarry(*inst, in)) return false;

  const SCInstVectorAlu* vector = inst->AsSCInstVectorAlu();
  const Outcome out = vector ? EvalVectorOp(*vector, in, *compiler_) : FirstOf(in, EvalScalarOp, EvalCompare);
  if (out) aluOut = *out;
  return out.has_value();
}

bool AluEvaluator::EvalInst(const SCInst* inst) {
  if (inst->NumSrcs() > kMaxSources) return false;
  Sources sources = {};
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    if (!inst->SrcIsImmed(i)) return false;
    sources[i] = BytesOfImmed(inst->GetSrcImmed(i), inst->GetSrcSubLoc(i), inst->GetSrcSize(i));
  }
  return EvalInst(inst, sources);
}

}  // namespace sc
