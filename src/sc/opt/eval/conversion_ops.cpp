// The vector unit's conversions from and to floats.
#include <limits>

#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

template <class T>
uint64_t ToInteger(const FloatUnit& unit, FloatBits x, RoundMode round) {
  using Limits = std::numeric_limits<T>;
  // The cast to the unsigned type of the same width keeps the sign out of the upper bits: -1 as a
  // 16-bit result is 0xFFFF.
  return static_cast<std::make_unsigned_t<T>>(unit.ToInteger(x, round, Limits::min(), Limits::max()));
}

// Doubles have digits enough to scale a single float and to add a half.
FloatUnit Wide() { return {kDouble, {SCROUND_DOWN}}; }

// To the nearest integer, and upwards from the middle.
uint64_t RoundHalfUp(FloatBits wide) {
  // Adds a half and rounds down, so 2.5 becomes 3 and -2.5 becomes -2.
  return ToInteger<int32_t>(Wide(), Wide().Add(wide, kDouble.PowerOfTwo(-1)), SCROUND_DOWN);
}

// As a fraction of T's largest value, rounded away from zero from the middle.
template <class T>
uint64_t ToNormalized(const FloatUnit& unit, FloatBits x) {
  // Signed values are scaled by magnitude, so that the upward rounding of the middle works away
  // from zero on both sides. Unsigned ones keep their sign, and the clamp takes negative ones to
  // zero.
  const FloatBits magnitude = Wide().Convert(unit, unit.Clamp(std::is_signed_v<T> ? unit.Abs(x) : x));
  const uint64_t steps =
      RoundHalfUp(Wide().Multiply(magnitude, Wide().FromInteger(std::numeric_limits<T>::max())));
  // Gives the sign back in two's complement: -0.5 as int16_t is 16383.5 steps, rounded to 16384,
  // and so -16384.
  return unit.IsNegative(x) ? 0 - steps : steps;
}

Outcome EvalBetweenFloats(const AluIn& in) {
  const FloatUnit from = in.InputUnit();
  switch (in.opcode) {
    case op::v_cvt_f16_f32:
    case op::v_cvt_f32_f16:
    case op::v_cvt_f32_f64:
    case op::v_cvt_f64_f32:
      return Value(in.OutputUnit().Convert(from, in.src[0]));
    case op::v_cvt_pkrtz_f16_f32: {
      // The half format is named here because the result is a pair of halves, and rounding toward
      // zero replaces the mode of the instruction.
      const FloatUnit half = in.Unit(kHalf.Bytes()).Rounding(SCROUND_ZERO);
      return Value(Pack(half.Convert(from, in.src[0]), half.Convert(from, in.src[1])));
    }
    default:
      return {};
  }
}

// The accessor chooses how the bits are read: I16 and I32 take them as signed, U16 and U32 as
// unsigned.
Outcome EvalFromIntegers(const AluIn& in) {
  const FloatUnit to = in.OutputUnit();
  switch (in.opcode) {
    case op::v_cvt_f16_i16:
      return Value(to.FromInteger(in.I16(0)));
    case op::v_cvt_f16_u16:
      return Value(to.FromInteger(in.U16(0)));
    case op::v_cvt_f32_i32:
    case op::v_cvt_f64_i32:
      return Value(to.FromInteger(in.I32(0)));
    case op::v_cvt_f32_u32:
    case op::v_cvt_f64_u32:
      return Value(to.FromInteger(in.U32(0)));
    case op::v_cvt_f32_ubyte0:
    case op::v_cvt_f32_ubyte1:
    case op::v_cvt_f32_ubyte2:
    case op::v_cvt_f32_ubyte3:
      // The distance from the first opcode is the byte's index, so the four must stay consecutive.
      // From 0xAABBCCDD, ubyte2 takes 0xBB, which gives 187.0.
      return Value(to.FromInteger(BytesOfImmed(in.src[0], in.opcode - op::v_cvt_f32_ubyte0, 1)));
    case op::v_cvt_off_f32_i4:
      // Only the low four bits count, with the highest as sign: 7 gives 0.4375, 8 gives -0.5 and
      // 15 gives -0.0625.
      return Value(to.FromInteger(SignExtend(in.src[0], 4), -4));  // in sixteenths
    default:
      return {};
  }
}

// The rounding belongs to the opcode here, and the instruction's own round mode isn't used.
Outcome EvalToIntegers(const AluIn& in) {
  const FloatUnit from = in.InputUnit();
  const FloatBits x = in.src[0], y = in.src[1];
  switch (in.opcode) {
    case op::v_cvt_i16_f16:
      return Value(ToInteger<int16_t>(from, x, SCROUND_ZERO));
    case op::v_cvt_u16_f16:
      return Value(ToInteger<uint16_t>(from, x, SCROUND_ZERO));
    case op::v_cvt_i32_f32:
    case op::v_cvt_i32_f64:
      return Value(ToInteger<int32_t>(from, x, SCROUND_ZERO));
    case op::v_cvt_u32_f32:
    case op::v_cvt_u32_f64:
      return Value(ToInteger<uint32_t>(from, x, SCROUND_ZERO));
    case op::v_cvt_flr_i32_f32:
      // Differs from the truncating conversions below zero: -1.5 gives -2 here, but -1 there.
      return Value(ToInteger<int32_t>(from, x, SCROUND_DOWN));
    case op::v_cvt_rpi_i32_f32:
      // Widened first, so that adding the half is done in double precision.
      return Value(RoundHalfUp(Wide().Convert(from, x)));
    case op::v_cvt_pknorm_i16_f32:
      return Value(Pack(ToNormalized<int16_t>(from, x), ToNormalized<int16_t>(from, y)));
    case op::v_cvt_pknorm_u16_f32:
      return Value(Pack(ToNormalized<uint16_t>(from, x), ToNormalized<uint16_t>(from, y)));
    default:
      return {};
  }
}

}  // namespace

Outcome EvalConversion(const AluIn& in) {
  // No opcode is handled by more than one of the three, so their order doesn't affect the result.
  return FirstOf(in, EvalBetweenFloats, EvalFromIntegers, EvalToIntegers);
}

}  // namespace sc::eval
