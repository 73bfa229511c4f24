// The vector unit's approximate functions, and the divisions that are made with them.
#include "sc/core/eval/functions.h"
#include "sc/core/eval/lookup_functions.h"
#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

// Whatever the modes say, the functions round to nearest, and only doubles may be denormal.
FloatUnit FunctionUnit(const AluIn& in) {
  const FloatUnit unit = in.InputUnit().Rounding(SCROUND_NEAREST);
  // v_sin_f32 keeps the input unit's denormal setting too, while v_cos_f32 and the other 16-bit
  // and 32-bit functions lose theirs here.
  return unit.Bytes() == 8 || in.opcode == op::v_sin_f32 ? unit : unit.WithoutDenormals();
}

Outcome EvalOneFunction(const AluIn& in) {
  const FloatUnit unit = FunctionUnit(in);
  // The cases below share this prepared operand, so the zero test of v_log_clamp_f32 and Logarithm
  // itself see the same number.
  const FloatBits x = unit.Prepare(in.src[0]);
  switch (in.opcode) {
    case op::v_rcp_f16:
    case op::v_rcp_f32:
    case op::v_rcp_f64:
      return Value(Reciprocal(unit, x));
    case op::v_rcp_clamp_f32:
    case op::v_rcp_clamp_f64:
      return Value(Clamped(unit, Reciprocal(unit, x)));
    case op::v_rcp_legacy_f32:
      return Value(Legacy(unit, Reciprocal(unit, x)));
    case op::v_rsq_f16:
    case op::v_rsq_f32:
    case op::v_rsq_f64:
      return Value(ReciprocalRoot(unit, x));
    case op::v_rsq_clamp_f32:
    case op::v_rsq_clamp_f64:
      return Value(Clamped(unit, ReciprocalRoot(unit, x)));
    case op::v_rsq_legacy_f32:
      return Value(Legacy(unit, ReciprocalRoot(unit, x)));
    case op::v_sqrt_f16:
    case op::v_sqrt_f32:
    case op::v_sqrt_f64:
      return Value(Root(unit, x));
    case op::v_exp_f16:
    case op::v_exp_f32:
      return Value(Power(unit, x));
    case op::v_log_f16:
    case op::v_log_f32:
      return Value(Logarithm(unit, x));
    case op::v_log_clamp_f32:
      // The logarithm of zero would be minus infinity, so the lowest number stands in for it;
      // other operands take the plain logarithm.
      return Value(unit.IsZero(x) ? unit.Largest(true) : Logarithm(unit, x));
    case op::v_sin_f16:
    case op::v_sin_f32:
      return Value(Sine(unit, x));
    case op::v_cos_f16:
    case op::v_cos_f32:
      return Value(Cosine(unit, x));
    case op::v_trig_preop_f64:
      // The second source is an integer that wraps to 0..31, so 33 looks up the same entry as 1.
      // Rounding toward zero overrides the nearest mode that FunctionUnit has set.
      return Value(unit.Rounding(SCROUND_ZERO).Round(TrigLookup(x, in.U32(1) % 32)));
    default:
      return {};
  }
}

// A product with the divisor's reciprocal, without denormals, as the expansion will have it.
Outcome EvalFastDivision(const AluIn& in) {
  const FloatUnit unit = FunctionUnit(in);
  // A lambda, so that the reciprocal is made only once an opcode has matched. It prepares the
  // divisor; the dividend goes into the product as it came.
  const auto reciprocal = [&] { return Reciprocal(unit, unit.Prepare(in.src[1])); };
  switch (in.opcode) {
    case op::v_div_f32:
      return Value(unit.Multiply(in.src[0], reciprocal()));
    case op::v_div_ff_f32:
      return Value(unit.Multiply(in.src[0], Legacy(unit, reciprocal())));
    case op::v_div_clamp_f32:
      return Value(unit.LegacyMultiply(in.src[0], Clamped(unit, reciprocal())));
    default:
      return {};
  }
}

}  // namespace

// Both evaluators return an empty outcome for an opcode they don't list, and they share none, so
// their order doesn't matter.
Outcome EvalFunction(const AluIn& in) { return FirstOf(in, EvalOneFunction, EvalFastDivision); }

}  // namespace sc::eval
