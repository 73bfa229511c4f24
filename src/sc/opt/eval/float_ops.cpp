// The vector unit's arithmetic on floats, with the steps of which exact divisions are made. An operation's
// three widths are one case: the unit knows the format.
#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

// ---- arithmetic ----

// A product for lighting: the lowest number unless both the second factor and the exponent are usable.
FloatBits Mullit(const FloatUnit& unit, FloatBits x, FloatBits factor, FloatBits exponent) {
  const FloatBits lowest = unit.Largest(true);
  const bool isUsable = unit.Compare(factor, lowest) == Relation::Greater &&
                        unit.Compare(exponent, unit.Zero()) == Relation::Greater;
  return isUsable ? unit.LegacyMultiply(x, factor) : lowest;
}

Outcome EvalArithmetic(const AluIn& in) {
  const FloatUnit unit = in.InputUnit(), flushing = unit.WithoutDenormals();
  const FloatBits x = in.src[0], y = in.src[1], z = in.src[2];
  switch (in.opcode) {
    case op::v_add_f16:
    case op::v_add_f32:
    case op::v_add_f64:
      return Value(unit.Add(x, y));
    case op::v_sub_f16:
    case op::v_sub_f32:
      return Value(unit.Add(x, unit.Negate(y)));
    case op::v_subrev_f16:
    case op::v_subrev_f32:
      return Value(unit.Add(unit.Negate(x), y));
    case op::v_mul_f16:
    case op::v_mul_f32:
    case op::v_mul_f64:
      return Value(unit.Multiply(x, y));
    case op::v_mul_legacy_f32:
      return Value(unit.LegacyMultiply(x, y));
    case op::v_mullit_f32:
      return Value(Mullit(unit, x, y, z));
    case op::v_fma_f16:
    case op::v_fma_f32:
    case op::v_fma_f64:
      return Value(unit.Fma(x, y, z));
    case op::v_mad_f16:
    case op::v_mad_f32:
    case op::v_mac_f32:
      return Value(flushing.Add(flushing.Multiply(x, y), z));
    case op::v_mad_legacy_f32:
    case op::v_mac_legacy_f32:
      return Value(flushing.Add(flushing.LegacyMultiply(x, y), z));
    default:
      return {};
  }
}

Outcome EvalExtremes(const AluIn& in) {
  const FloatUnit unit = in.InputUnit();
  const FloatBits x = in.src[0], y = in.src[1], z = in.src[2];
  switch (in.opcode) {
    case op::v_min_f16:
    case op::v_min_f32:
    case op::v_min_f64:
      return Value(unit.Min(x, y));
    case op::v_max_f16:
    case op::v_max_f32:
    case op::v_max_f64:
      return Value(unit.Max(x, y));
    case op::v_min3_f32:
      return Value(unit.Min(unit.Min(x, y), z));
    case op::v_max3_f32:
      return Value(unit.Max(unit.Max(x, y), z));
    case op::v_med3_f32:
      return Value(unit.Median(x, y, z));
    case op::v_min_legacy_f32:
      return Value(unit.Compare(x, y) == Relation::Less ? x : y);
    case op::v_max_legacy_f32: {
      const Relation relation = unit.Compare(x, y);
      return Value(relation == Relation::Greater || relation == Relation::Equal ? x : y);
    }
    default:
      return {};
  }
}

// ---- parts of a number ----

Outcome EvalParts(const AluIn& in) {
  const FloatUnit unit = in.InputUnit();
  const FloatBits x = in.src[0];
  switch (in.opcode) {
    case op::v_floor_f16:
    case op::v_floor_f32:
      return Value(unit.RoundToIntegral(x, SCROUND_DOWN));
    case op::v_ceil_f16:
    case op::v_ceil_f32:
      return Value(unit.RoundToIntegral(x, SCROUND_UP));
    case op::v_trunc_f16:
    case op::v_trunc_f32:
      return Value(unit.RoundToIntegral(x, SCROUND_ZERO));
    case op::v_rndne_f16:
    case op::v_rndne_f32:
      return Value(unit.RoundToIntegral(x, SCROUND_NEAREST));
    case op::v_fract_f16:
    case op::v_fract_f32:
    case op::v_fract_f64:
      return Value(unit.Fract(x));
    case op::v_frexp_mant_f16:
    case op::v_frexp_mant_f32:
    case op::v_frexp_mant_f64:
      return Value(unit.Frexp(x).mantissa);
    case op::v_frexp_exp_i16_f16:
      return Value(static_cast<uint16_t>(unit.Frexp(x).exponent));
    case op::v_frexp_exp_i32_f32:
    case op::v_frexp_exp_i32_f64:
      return Value(static_cast<uint32_t>(unit.Frexp(x).exponent));
    case op::v_ldexp_f16:
      return Value(unit.Ldexp(x, in.I16(1)));
    case op::v_ldexp_f32:
    case op::v_ldexp_f64:
      return Value(unit.Ldexp(x, in.I32(1)));
    default:
      return {};
  }
}

// ---- division ----

// When a division's operands are scaled, so that nothing overflows or becomes denormal while their quotient
// is refined. All are exponent fields, or differences of such.
struct DivisionLimits {
  int farApart;
  int largeDenominator;
  int smallNumerator;
  int scale;
};

DivisionLimits LimitsOf(const FloatUnit& unit) {
  return unit.Bytes() == 8 ? DivisionLimits{768, 2044, 53, 128} : DivisionLimits{96, 252, 24, 64};
}

// The first source is the denominator or the numerator, whichever is to be scaled. The condition bit says
// that only one of them is, so that v_div_fmas has to scale the quotient back.
AluOut DivScale(const FloatUnit& unit, FloatBits x, FloatBits d, FloatBits n) {
  const DivisionLimits limits = LimitsOf(unit);
  const int distance = unit.Field(n) - unit.Field(d);
  const bool isHuge = distance >= limits.farApart;
  const bool isTiny = distance <= -limits.farApart;
  const bool isDenominator = x == d;

  int scale = 0;
  if (isHuge)
    scale = isDenominator ? limits.scale : 0;
  else if (unit.Field(d) > limits.largeDenominator)
    scale = isDenominator || !isTiny ? -limits.scale : 0;
  else if (isTiny)
    scale = isDenominator ? 0 : limits.scale;
  else if (unit.Field(d) == 0 || unit.Field(n) <= limits.smallNumerator)
    scale = limits.scale;

  const bool hasZero = unit.IsZero(unit.Prepare(d)) || unit.IsZero(unit.Prepare(n));
  return {hasZero ? unit.CanonicalNan() : unit.Ldexp(x, scale), isHuge || isTiny};
}

// The addend is the quotient so far, whose size tells which way it was scaled.
FloatBits DivFmas(const FloatUnit& unit, FloatBits x, FloatBits y, FloatBits quotient, bool isScaled) {
  const int scale = isScaled ? LimitsOf(unit).scale : 0;
  return unit.KeepingInputs().Fma(x, y, quotient, unit.Field(quotient) > unit.Bias() ? scale : -scale);
}

// Replaces the refined quotient where the operands were no ordinary numbers, or too far apart.
FloatBits DivFixup(const FloatUnit& unit, FloatBits quotient, FloatBits d, FloatBits n) {
  const auto isOrdinary = [&](FloatBits x) { return unit.IsFinite(x) && !unit.IsZero(unit.Prepare(x)); };
  if (!isOrdinary(d) || !isOrdinary(n)) return unit.Divide(n, d);

  const bool negative = unit.IsNegative(n ^ d);
  const bool underflows = unit.Field(d) - unit.Field(n) > unit.Bias() + unit.fractionBits;
  if (underflows && unit.Bytes() > 2) return unit.Underflow(negative);
  if (!unit.IsFinite(quotient)) return unit.Overflow(negative);
  quotient = unit.Zero(negative) | unit.Abs(quotient);
  return unit.Bytes() == 8 ? unit.FlushResult(quotient) : quotient;
}

Outcome EvalDivision(const AluIn& in) {
  const FloatUnit unit = in.InputUnit();
  const FloatBits x = in.src[0], y = in.src[1], z = in.src[2];
  switch (in.opcode) {
    case op::v_div_scale_f32:
    case op::v_div_scale_f64:
      return DivScale(unit, x, y, z);
    case op::v_div_fmas_f32:
    case op::v_div_fmas_f64:
      return Value(DivFmas(unit, x, y, z, in.carryIn));
    case op::v_div_fixup_f16:
    case op::v_div_fixup_f32:
    case op::v_div_fixup_f64:
      return Value(DivFixup(unit, x, y, z));
    case op::v_div_f64:
      return Value(unit.Divide(x, y));
    case op::v_sqrt_ieee_f32:
    case op::v_sqrt_ieee_f64:
      return Value(unit.SquareRoot(x));
    default:
      return {};
  }
}

}  // namespace

Outcome EvalFloatOp(const AluIn& in) {
  return FirstOf(in, EvalArithmetic, EvalExtremes, EvalParts, EvalDivision);
}

}  // namespace sc::eval
