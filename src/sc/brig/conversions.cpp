// `cvt`, between all scalar types.
#include <algorithm>
#include <utility>

#include "sc/brig/arithmetic.h"
#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// One `cvt`.
struct Conversion {
  uint32_t type;
  uint32_t sourceType;
  // One of the float roundings where the result is a float and one of the integer roundings where
  // it is an integer. The integer codes also tell whether the result saturates.
  uint32_t round;
  // May be a request for a new register, such as VTemp(4), as well as an existing one.
  // GenIntoWider relies on that to redirect a conversion.
  AnyOperand dst;
  AnyOperand src;
};

// ---- integers from integers ----

SCInst* GenConvertInt(BrigTranslator& t, const AnyOperand& dst, uint32_t type, const AnyOperand& src,
                      uint32_t sourceType) {
  const uint32_t size = BrigTranslator::GetTypeSize(type);
  const uint32_t sourceSize = BrigTranslator::GetTypeSize(sourceType);
  const bool isSigned = BrigTranslator::IsSignedType(type);
  const bool fromSigned = BrigTranslator::IsSignedType(sourceType);
  // Between S64 and U64 the bits stay as they are, so the signs don't matter.
  if (size == 8 && sourceSize == 8) return t.GenOp(dst, op::v_mov_b64, src);
  if (size == 8) {
    const uint32_t wide = fromSigned ? BRIG_TYPE_S32 : BRIG_TYPE_U32;
    // Sources of 8 or 16 bits are first widened to 32 by this same method, under the sign of the
    // source. The high dword is then filled with copies of bit 31 or with zeros: S8 0xff becomes
    // 0xffffffff in both dwords, which is still -1.
    const AnyOperand low = sourceSize == 4 ? src : GenConvertInt(t, VTemp(4), wide, src, sourceType);
    return t.GenOp(dst, op::merge, low, fromSigned ? AnyOperand(t.GenOp(op::v_ashr_i32, low, 31)) : 0);
  }
  const AnyOperand low = src.lo32();
  if (size == 4 && sourceSize >= 4) return t.GenOp(dst, op::v_mov_b32, low);
  // Either 8 or 16 from here on, since the pairs with 32 bits or more on both sides have returned.
  // The shift by `bits` below therefore stays within a dword.
  const uint32_t bits = 8 * std::min(size, sourceSize);
  // Widening follows the sign of the source, everything else that of the result. U8 200 stays 200
  // as S16, but becomes -56 as S8.
  const bool extendsSign = sourceSize < size ? fromSigned : isSigned;
  if (!extendsSign) return t.GenOp(dst, op::v_and_b32, low, (1u << bits) - 1);
  if (size == 4 || isSigned) return t.GenOp(dst, op::v_bfe_i32, low, 0, bits);
  // Left over for U16 from S8: the sign has to reach bit 15 but not the upper half of the
  // register, so -1 becomes 0xffff.
  return t.GenOp(dst, op::v_and_b32, 0xffff, t.GenOp(op::v_bfe_i32, low, 0, bits));
}

// ---- floats from integers ----

SCInst* GenSmallIntToFloat(BrigTranslator& t, const Conversion& c) {
  const bool isSigned = BrigTranslator::IsSignedType(c.sourceType);
  const uint32_t wide = isSigned ? BRIG_TYPE_S32 : BRIG_TYPE_U32;
  // The chip's conversions read a whole dword, so narrower sources are extended to one first.
  const AnyOperand src = BrigTranslator::GetTypeSize(c.sourceType) == 4
                             ? c.src
                             : GenConvertInt(t, VTemp(4), wide, c.src, c.sourceType);
  if (c.type == BRIG_TYPE_F64) return t.GenOp(c.dst, isSigned ? op::v_cvt_f64_i32 : op::v_cvt_f64_u32, src);
  const SCOpcode opcode = isSigned ? op::v_cvt_f32_i32 : op::v_cvt_f32_u32;
  if (c.type == BRIG_TYPE_F32) return t.GenOp(c.dst, opcode, src);
  // Going by a single doesn't round twice: integers up to 2^24 are exact in it, and larger ones
  // are far above 65504, the largest finite half, before and after the first step.
  return GenF32ToF16(t, c.dst, t.GenOp(VTemp(4), opcode, src));
}

// Converts both dwords, which is exact in a double, and adds high * 2^32 + low, so the addition is
// the one step that can round. The sign sits in the high dword alone: -1 is -1 * 2^32 +
// 4294967295.
SCInst* GenLongToF64(BrigTranslator& t, const Conversion& c) {
  const bool isSigned = c.sourceType == BRIG_TYPE_S64;
  SCInst* low = t.GenOp(op::v_cvt_f64_u32, c.src.lo32());
  SCInst* high = t.GenOp(isSigned ? op::v_cvt_f64_i32 : op::v_cvt_f64_u32, c.src.hi32());
  return t.GenOp(c.dst, op::v_add_f64, t.GenOp(op::v_ldexp_f64, high, 32), low);
}

// What the bits that a single float can't keep add to its last digit. `rest` holds them in 40 bits, `sign` is
// all ones for negative values and none for unsigned ones.
AnyOperand GenRoundingStep(BrigTranslator& t, uint32_t round, const AnyOperand& truncated,
                           const AnyOperand& rest, const AnyOperand& sign) {
  // Half a unit of the last kept digit, the top one of the 40 bits in `rest`.
  constexpr uint64_t kHalf = uint64_t{1} << 39;
  const auto restIs = [&](SCCmpCond cond, uint64_t value) {
    return t.GenOp(op::v_cmp_u64, rest, value, cond);
  };
  const bool up = round == BRIG_ROUND_FLOAT_PLUS_INFINITY;
  switch (round) {
    case BRIG_ROUND_FLOAT_NEAR_EVEN: {
      // A tie goes to the even neighbour: at exactly half, the step is the last bit of
      // `truncated`, so odd values grow by 1 and even ones stay. Above half the step is 1, below
      // it 0.
      SCInst* isOdd = t.GenOp(op::v_and_b32, truncated, 1);
      SCInst* atHalf = t.GenCndMask(VTemp(4), restIs(SCCMP_EQ, kHalf), 0, isOdd);
      return t.GenCndMask(VTemp(4), restIs(SCCMP_GT, kHalf), atHalf, 1);
    }
    case BRIG_ROUND_FLOAT_ZERO:
      // The value is a magnitude without its sign, so cutting it off goes towards zero for
      // negative values too.
      return 0;
    case BRIG_ROUND_FLOAT_PLUS_INFINITY:
    case BRIG_ROUND_FLOAT_MINUS_INFINITY: {
      // An unsigned value that is cut off has already been rounded down.
      if (sign.IsNone() && !up) return 0;
      SCInst* grows = restIs(SCCMP_NE, 0);
      if (!sign.IsNone()) {
        // The magnitude may grow only if the rounding points away from zero: upwards for a sign of
        // 0, downwards for a sign of all ones.
        SCInst* pointsAway = t.GenOp(op::v_cmp_u32, sign.lo32(), 0, up ? SCCMP_EQ : SCCMP_NE);
        grows = t.GenOp(BTemp(), op::s_and_b64, grows, pointsAway);
      }
      return t.GenCndMask(VTemp(4), grows, 0, 1);
    }
    default:
      t.Fail(SCERR_BAD_PROGRAM, "A conversion to a float can't round like that");
  }
}

// Two conversions by halves would round twice, so the float is put together from its bits.
SCInst* GenLongToF32(BrigTranslator& t, const AnyOperand& dst, const Conversion& c) {
  AnyOperand magnitude = c.src;
  AnyOperand sign;
  if (c.sourceType == BRIG_TYPE_S64) {
    // The sign is 0 or all ones. Adding it and then flipping by it negates just the negative
    // values: -5 + -1 is -6, whose complement is 5. INT64_MIN becomes 2^63, which is right for a
    // magnitude read as unsigned.
    sign = t.GenOp(op::v_ashr_i64, c.src, 63);
    SCInst* sum = t.GenOpWithCarry(VTemp(8), op::v_add_i32, op::v_addc_u32, c.src, sign);
    magnitude = t.GenOpHalves(VTemp(8), op::v_xor_b32, sum, sign);
  }
  SCInst* zeros = t.GenFirstbit(VTemp(4), magnitude, 64, false);
  SCInst* isZero = t.GenOp(op::v_cmp_u64, magnitude, uint64_t{0}, SCCMP_EQ);
  // A first digit in bit 63 means 2^63, so the biased exponent is 127 + 63 = 190, less one for
  // each leading zero. The value 1 has 63 of them and gets 127. Zero has no first digit and needs
  // the exponent 0 chosen for it; its fraction and rest are 0 after any shift.
  SCInst* exponent = t.GenCndMask(VTemp(4), isZero, t.GenOp(op::v_sub_i32, 190, zeros), 0);

  const AnyOperand digits = t.GenOp(op::v_lshl_b64, magnitude, zeros);  // the first is in bit 63
  // Bit 63 is the implied digit of the float, bits 62 to 40 are its fraction, and the low 40 bits
  // are the rest: the whole low dword and 8 bits of the high one.
  SCInst* rest = t.GenOp(op::merge, digits.lo32(), t.GenOp(op::v_and_b32, digits.hi32(), 0xff));
  SCInst* fraction = t.GenOp(op::v_bfe_u32, digits.hi32(), 8, 23);
  SCInst* truncated = t.GenOp(op::v_or_b32, t.GenOp(op::v_lshl_b32, exponent, 23), fraction);
  // For 2^24 + 1 the fraction is 0 and the rest exactly half, so nearest even adds 0 and gives
  // 16777216. For 2^24 + 3 the fraction ends in 1 with the same rest, so 1 is added and gives
  // 16777220.
  const AnyOperand step = GenRoundingStep(t, c.round, truncated, rest, sign);
  // A carry out of the fraction gives the next exponent, as it should.
  if (sign.IsNone()) return t.GenOp(dst, op::v_add_i32, truncated, step);
  SCInst* rounded = t.GenOp(op::v_add_i32, truncated, step);
  // The sign joins last, because the step had to be added to the magnitude.
  return t.GenOp(dst, op::v_or_b32, rounded, t.GenOp(op::v_and_b32, sign.lo32(), 0x80000000));
}

SCInst* GenLongToFloat(BrigTranslator& t, const Conversion& c) {
  if (c.type == BRIG_TYPE_F64) return GenLongToF64(t, c);
  if (c.type == BRIG_TYPE_F32) return GenLongToF32(t, c.dst, c);
  // No double rounding here either: what a single can't hold exactly is beyond the range of a half
  // anyway.
  return GenF32ToF16(t, c.dst, GenLongToF32(t, VTemp(4), c));
}

// ---- integers from floats ----

// The working code of an integer rounding: without saturation, and `neari` where none is given.
uint32_t IntegerRoundOf(const Conversion& c) {
  if (c.round == BRIG_ROUND_NONE) return BRIG_ROUND_INTEGER_NEAR_EVEN;
  if (c.round < BRIG_ROUND_INTEGER_NEAR_EVEN_SAT) return c.round;
  // Relies on the saturating codes listing their directions in the same order as the plain ones,
  // so that the distance from the first code of each group is the same.
  return c.round - BRIG_ROUND_INTEGER_NEAR_EVEN_SAT + BRIG_ROUND_INTEGER_NEAR_EVEN;
}

// Expects a code that IntegerRoundOf has already mapped. A float rounding passes through there
// unchanged and ends in the Fail below.
SCOpcode roundingOpcode(BrigTranslator& t, uint32_t round, bool isDouble) {
  switch (round) {
    case BRIG_ROUND_INTEGER_NEAR_EVEN:
      return isDouble ? op::v_rndne_f64 : op::v_rndne_f32;
    case BRIG_ROUND_INTEGER_ZERO:
      return isDouble ? op::v_trunc_f64 : op::v_trunc_f32;
    case BRIG_ROUND_INTEGER_PLUS_INFINITY:
      return isDouble ? op::v_ceil_f64 : op::v_ceil_f32;
    case BRIG_ROUND_INTEGER_MINUS_INFINITY:
      return isDouble ? op::v_floor_f64 : op::v_floor_f32;
    default:
      t.Fail(SCERR_BAD_PROGRAM, "A conversion to an integer can't round like that");
  }
}

// The chip's conversions cut off the fraction, stop at the limits of 32 bits and make 0 of NaNs.
SCOpcode ConversionOpcode(bool isDouble, bool isSigned) {
  if (isDouble) return isSigned ? op::v_cvt_i32_f64 : op::v_cvt_u32_f64;
  return isSigned ? op::v_cvt_i32_f32 : op::v_cvt_u32_f32;
}

// Rounds within the float format first and leaves the cut to an integer, the limits and NaNs to
// the chip's conversion. The narrower results and some of the 64-bit ones are built on it too.
SCInst* GenCvtB32F(BrigTranslator& t, const AnyOperand& dst, bool isSigned, const AnyOperand& src,
                   uint32_t sourceType, uint32_t round) {
  const bool isDouble = sourceType == BRIG_TYPE_F64;
  AnyOperand value = src;
  // Exact, so the rounding below sees the same value that the half had.
  if (sourceType == BRIG_TYPE_F16) value = GenF16ToF32(t, VTemp(4), src);
  const SCOpcode rounding = roundingOpcode(t, round, isDouble);
  // The chip's conversion already cuts towards zero. Rounding down is the same for unsigned
  // results: positive values agree, and negative ones end at 0 both ways, as -0.5 does whether it
  // becomes -1 or 0 first.
  const bool cutsOff =
      round == BRIG_ROUND_INTEGER_ZERO || (round == BRIG_ROUND_INTEGER_MINUS_INFINITY && !isSigned);
  if (!cutsOff) value = isDouble ? GenRoundF64(t, VTemp(8), rounding, value) : t.GenOp(rounding, value);
  return t.GenOp(dst, ConversionOpcode(isDouble, isSigned), value);
}

// From 32 bits to 8 or 16.
SCInst* GenClamping(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& value, uint32_t type,
                    bool saturate) {
  const bool isSigned = BrigTranslator::IsSignedType(type);
  // Without saturation just the low bits stay, extended by the sign of the type: 300 as U8 gives
  // 44, where saturation gives 255.
  if (!saturate)
    return t.GenOp(dst, isSigned ? op::v_bfe_i32 : op::v_bfe_u32, value, 0,
                   BrigTranslator::GetTypeBits(type));
  const AnyOperand max = GetTypeMaxValue(type);
  // Unsigned values need no lower limit, since the conversion to U32 has already stopped negative
  // ones at 0.
  return isSigned ? t.GenOp(dst, op::v_med3_i32, value, GetTypeMinValue(type), max)
                  : t.GenOp(dst, op::v_min_u32, max, value);
}

// Both dwords of a 64-bit integer, each replaced where a condition holds.
struct LongParts {
  // Both parts have to be set before the first Replace, which reads them.
  AnyOperand low;
  AnyOperand high;

  // Each call chooses between the parts as the call before left them, so where two conditions
  // hold, the later one wins.
  void Replace(BrigTranslator& t, const AnyOperand& cond, uint64_t value) {
    const AnyOperand other(value);
    low = t.GenCndMask(VTemp(4), cond, low, other.lo32());
    high = t.GenCndMask(VTemp(4), cond, high, other.hi32());
  }
};

// All finite half floats fit into 32 bits, so only infinities stop at the limits.
SCInst* GenF16ToLong(BrigTranslator& t, const Conversion& c) {
  const bool isSigned = c.type == BRIG_TYPE_S64;
  LongParts parts;
  parts.low = GenCvtB32F(t, VTemp(4), isSigned, c.src, c.sourceType, IntegerRoundOf(c));
  // For S64 this is the sign. It fits U64 as well: finite halves stay below 2^31 and get 0, while
  // infinity has stopped at 0xffffffff and gets a high dword of all ones, the largest U64.
  parts.high = t.GenOp(op::v_ashr_i32, parts.low, 31);
  if (isSigned) {
    // The largest finite half is 65504, so these two values can come only from infinities. They
    // are exchanged for the limits of 64 bits.
    SCInst* isMin = t.GenOp(op::v_cmp_i32, parts.low, INT32_MIN, SCCMP_EQ);
    SCInst* isMax = t.GenOp(op::v_cmp_i32, parts.low, INT32_MAX, SCCMP_EQ);
    parts.Replace(t, isMin, uint64_t{1} << 63);
    parts.Replace(t, isMax, INT64_MAX);
  }
  return t.GenOp(c.dst, op::merge, parts.low, parts.high);
}

constexpr uint32_t kClassNan = 3;
// The class test has one bit per kind of number: the two lowest are the NaNs, and the next four
// are negative infinity, normals, denormals and zero.
constexpr uint32_t kClassNanOrNegative = 63;

// Without doubles, whose rounding not all chips know.
SCInst* GenF32ToU64(BrigTranslator& t, const Conversion& c) {
  const uint32_t round = IntegerRoundOf(c);
  // Splits the value at 2^32: this is the high dword as a float, and the source minus high * 2^32
  // is the low one. For 2^32 + 512 they are 1 and 512.
  SCInst* high = t.GenOp(op::v_trunc_f32, t.GenOp(op::v_mul_f32, 0x1p-32f, c.src));
  LongParts parts;
  parts.high = t.GenOp(op::v_cvt_u32_f32, high);
  // Only the fused operation keeps denormals, which `upi` turns into 1.
  const bool keepsDenormals = round == BRIG_ROUND_INTEGER_PLUS_INFINITY && t.floatMode != FloatMode::Flush;
  SCInst* low = t.GenOp(keepsDenormals ? op::v_fma_f32 : op::v_mad_f32, -0x1p32f, high, c.src);
  // Rounding the low part can't carry into the high dword. A single has a fraction only below
  // 2^23, where the high part is 0 and the low one far from 2^32.
  parts.low = GenCvtB32F(t, VTemp(4), false, low, BRIG_TYPE_F32, round);
  parts.Replace(t, t.GenOp(op::v_cmp_class_f32, c.src, kClassNanOrNegative), 0);
  // From 2^64 on the high dword stops at its limit by itself, but the low part is 0, or NaN for
  // infinity, and would give 0. Both dwords have to be replaced.
  parts.Replace(t, t.GenOp(op::v_cmp_f32, c.src, 0x1p64f, SCCMP_GE), ~uint64_t{0});
  return t.GenOp(c.dst, op::merge, parts.low, parts.high);
}

// `src` is apart from `c.src` because GenFloatToInt passes singles in after widening them to
// doubles.
SCInst* GenCvtB64F64(BrigTranslator& t, const Conversion& c, const AnyOperand& src) {
  const bool isSigned = c.type == BRIG_TYPE_S64;
  // Rounding comes before the split, so that a carry out of the low dword is already part of the
  // whole number.
  SCInst* whole = GenRoundF64(t, VTemp(8), roundingOpcode(t, IntegerRoundOf(c), true), src);
  SCInst* scaled = t.GenOp(op::v_mul_f64, whole, 0x1p-32);
  // Rounding down keeps the rest between 0 and 1 for negative values too, so the low dword is
  // unsigned for both types. For -1 the high part is -1 and the rest 1 - 2^-32, which makes
  // 0xffffffff of both dwords.
  SCInst* high = t.GenOp(op::v_floor_f64, scaled);
  SCInst* rest = t.GenOp(op::v_add_f64, scaled, -AnyOperand(high));
  LongParts parts;
  parts.high = t.GenOp(ConversionOpcode(true, isSigned), high);
  parts.low = t.GenOp(op::v_cvt_u32_f64, t.GenOp(op::v_mul_f64, rest, 0x1p32));

  // Values out of range have to stop at a limit with both dwords.
  parts.Replace(t, t.GenOp(op::v_cmp_class_f64, src, isSigned ? kClassNan : kClassNanOrNegative), 0);
  // -2^63 itself is in range and comes out right from the split, so only values below it are
  // replaced.
  if (isSigned) parts.Replace(t, t.GenOp(op::v_cmp_f64, whole, -0x1p63, SCCMP_LT), uint64_t{1} << 63);
  const uint64_t max = isSigned ? INT64_MAX : UINT64_MAX;
  // INT64_MAX and UINT64_MAX aren't doubles; the next doubles above them are 2^63 and 2^64, so the
  // comparison has to include equality.
  parts.Replace(t, t.GenOp(op::v_cmp_f64, whole, isSigned ? 0x1p63 : 0x1p64, SCCMP_GE), max);
  return t.GenOp(c.dst, op::merge, parts.low, parts.high);
}

SCInst* GenFloatToInt(BrigTranslator& t, const Conversion& c) {
  const uint32_t bits = BrigTranslator::GetTypeBits(c.type);
  const bool isSigned = BrigTranslator::IsSignedType(c.type);
  if (bits < 32) {
    SCInst* value = GenCvtB32F(t, VTemp(4), isSigned, c.src, c.sourceType, IntegerRoundOf(c));
    // The original code decides about saturation, because IntegerRoundOf drops that difference.
    return GenClamping(t, c.dst, value, c.type, c.round >= BRIG_ROUND_INTEGER_NEAR_EVEN_SAT);
  }
  if (bits == 32) return GenCvtB32F(t, c.dst, isSigned, c.src, c.sourceType, IntegerRoundOf(c));
  if (c.sourceType == BRIG_TYPE_F16) return GenF16ToLong(t, c);
  if (c.sourceType == BRIG_TYPE_F64) return GenCvtB64F64(t, c, c.src);
  // Every single is exact as a double, so S64 can share the path for doubles. RoundsDoubles names
  // the pairs that go there and has to change together with this choice.
  return isSigned ? GenCvtB64F64(t, c, t.GenOp(VTemp(8), op::v_cvt_f64_f32, c.src)) : GenF32ToU64(t, c);
}

// ---- floats from floats ----

// The older chips' conversions keep denormal half floats in any mode.
bool MustFlushHalves(const BrigTranslator& t) {
  return t.floatMode == FloatMode::Flush && !t.compiler->target->SupportsF16DenormModes();
}

}  // namespace

SCInst* GenF16ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  if (t.floatMode != FloatMode::Flush) return t.GenOp(dst, op::v_mov_b32, src);
  constexpr uint32_t kExponent = 0x7c00, kSign = 0x8000;
  // With no exponent bits set, the value is a zero or a denormal. Both are reduced to their sign,
  // so 0x8001 becomes 0x8000, a negative zero.
  SCInst* isTiny = t.GenOp(op::v_cmp_u32, t.GenOp(op::v_and_b32, src, kExponent), 0, SCCMP_EQ);
  return t.GenCndMask(dst, isTiny, src, t.GenOp(op::v_and_b32, src, kSign));
}

SCInst* GenF16ToF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  // The flush has to come first: a denormal half is an ordinary number as a single and couldn't be
  // told apart afterwards.
  return t.GenOp(dst, op::v_cvt_f32_f16, MustFlushHalves(t) ? GenF16ToF16(t, VTemp(4), src) : src);
}

SCInst* GenF32ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  if (!MustFlushHalves(t)) return t.GenOp(dst, op::v_cvt_f16_f32, src);
  // Here the flush comes last, since the rounded result shows whether it is a denormal half.
  return GenF16ToF16(t, dst, t.GenOp(VTemp(4), op::v_cvt_f16_f32, src));
}

SCInst* GenF64ToF16(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  // What doesn't fit into a single float leaves a trace in its last digit.
  constexpr uint32_t kLost = (1u << 29) - 1;
  // Adding 2^29 - 1 to the 29 lost bits carries into bit 29 exactly if one of them is set: 0 stays
  // below it, and 1 already gives 2^29.
  SCInst* trace = t.GenOp(op::v_add_i32, t.GenOp(op::v_and_b32, src.lo32(), kLost), kLost);
  // The carry is or-ed into bit 29, the last digit a single keeps, and the lost bits are cleared.
  // Within the normal range of a single the next conversion is then exact, and only the one to a
  // half rounds. Otherwise a value just above a tie could first be rounded onto the tie and then
  // down.
  SCInst* low = t.GenOp(op::v_and_b32, t.GenOp(op::v_or_b32, trace, src.lo32()), ~kLost);
  SCInst* exact = t.GenOp(op::merge, low, src.hi32());
  SCInst* single;
  {
    // Denormal singles lie below 2^-126, far under the smallest half, 2^-24. They matter only to
    // roundings away from zero, for which GenToNarrower has set an override that must stay.
    const bool isFree = t.denormOverride == DENORM_UNSET;
    const BrigDenormScope any(t, isFree ? DENORM_ANY_ANY : t.denormOverride);
    single = t.GenOp(VTemp(4), op::v_cvt_f32_f64, exact);
  }
  return GenF32ToF16(t, dst, single);
}

namespace {

SCInst* GenF16ToF64(BrigTranslator& t, const Conversion& c) {
  SCInst* single = GenF16ToF32(t, VTemp(4), c.src);
  // The smallest half other than zero, 2^-24, is a normal single, so this step meets no denormals
  // and any mode will do.
  const BrigDenormScope any(t, DENORM_ANY_ANY);
  return t.GenOp(c.dst, op::v_cvt_f64_f32, single);
}

// Even the smallest double counts when it may be rounded away from zero.
SCInst* GenToNarrower(BrigTranslator& t, const Conversion& c) {
  const bool isDirected =
      c.round == BRIG_ROUND_FLOAT_PLUS_INFINITY || c.round == BRIG_ROUND_FLOAT_MINUS_INFINITY;
  // Rounding up, a positive double of any size must give at least the smallest number of the
  // narrow type. DenormModeFor leaves the inputs of these conversions free, which could lose it,
  // so the mode is forced here.
  const bool keeps = isDirected && t.floatMode == FloatMode::Keep;
  const BrigDenormScope denorms(t, keeps ? DENORM_KEEP_KEEP : DENORM_UNSET);
  if (c.type == BRIG_TYPE_F32) return t.GenOp(c.dst, op::v_cvt_f32_f64, c.src);
  return c.sourceType == BRIG_TYPE_F64 ? GenF64ToF16(t, c.dst, c.src) : GenF32ToF16(t, c.dst, c.src);
}

SCInst* GenFloatToFloat(BrigTranslator& t, const Conversion& c) {
  const bool fromHalf = c.sourceType == BRIG_TYPE_F16;
  if (c.type == BRIG_TYPE_F16) return fromHalf ? GenF16ToF16(t, c.dst, c.src) : GenToNarrower(t, c);
  if (fromHalf) return c.type == BRIG_TYPE_F64 ? GenF16ToF64(t, c) : GenF16ToF32(t, c.dst, c.src);
  // Between equal types, the multiplication flushes denormals where that is asked for.
  if (c.type == BRIG_TYPE_F64)
    return c.sourceType == BRIG_TYPE_F64 ? t.GenOp(c.dst, op::v_mul_f64, c.src, 1.0)
                                         : t.GenOp(c.dst, op::v_cvt_f64_f32, c.src);
  return c.sourceType == BRIG_TYPE_F32 ? t.GenOp(c.dst, op::v_mul_f32, c.src, 1.0f) : GenToNarrower(t, c);
}

// ---- truth values ----

SCInst* GenFloatToB1(BrigTranslator& t, const Conversion& c) {
  const bool flushes = t.floatMode == FloatMode::Flush;
  // The masks differ in bits 4 and 7, the negative and the positive denormals. Both contain the
  // NaNs, which therefore count as true.
  const uint32_t nonZero =
      flushes ? 0x30f : 0x39f;  // all classes but zeros, and denormals when they count as 0
  if (c.sourceType == BRIG_TYPE_F64) return t.GenOp(c.dst, op::v_cmp_class_f64, c.src, nonZero);
  if (c.sourceType == BRIG_TYPE_F32) return t.GenOp(c.dst, op::v_cmp_class_f32, c.src, nonZero);
  if (t.compiler->target->OpcodeIsSupported(op::v_cmp_class_f16))
    return t.GenOp(c.dst, op::v_cmp_class_f16, c.src, nonZero);
  constexpr uint32_t kFirstNormal = 0x400;
  // Without its sign a half can be compared as an integer: denormals are 1 to 0x3ff, and normals,
  // infinities and NaNs follow from 0x400 on.
  SCInst* magnitude = t.GenOp(op::v_and_b32, c.src, 0x7fff);
  return t.GenOp(c.dst, op::v_cmp_u32, magnitude, flushes ? kFirstNormal : 1, SCCMP_GE);
}

SCInst* GenToB1(BrigTranslator& t, const Conversion& c) {
  if (c.sourceType == BRIG_TYPE_B1) return t.GenOp(c.dst, op::s_mov_b64, c.src);
  if (isFloatType(c.sourceType)) return GenFloatToB1(t, c);
  const uint32_t bits = BrigTranslator::GetTypeBits(c.sourceType);
  if (bits == 64) return t.GenOp(c.dst, op::v_cmp_u64, c.src, uint64_t{0}, SCCMP_NE);
  if (bits == 32) return t.GenOp(c.dst, op::v_cmp_u32, c.src, 0, SCCMP_NE);
  // Bits above the type don't count, so a U8 register that holds 0x100 gives false.
  return t.GenOp(c.dst, op::v_cmp_u32, t.GenOp(op::v_and_b32, c.src, (1u << bits) - 1), 0, SCCMP_NE);
}

SCInst* GenFromB1(BrigTranslator& t, const Conversion& c) {
  switch (c.type) {
    case BRIG_TYPE_F16:
      // 0x3c00 is 1.0 as a half.
      return t.GenCndMask(c.dst, c.src, 0, 0x3c00);
    case BRIG_TYPE_F32:
      return t.GenCndMask(c.dst, c.src, 0.0f, 1.0f);
    case BRIG_TYPE_F64:
      return t.GenCndMask(c.dst, c.src, 0.0, 1.0);
    default:
      // GenCndMask goes by the size of the two constants, so 64-bit results need 64-bit ones to
      // get a high dword.
      if (BrigTranslator::GetTypeSize(c.type) == 8)
        return t.GenCndMask(c.dst, c.src, uint64_t{0}, uint64_t{1});
      return t.GenCndMask(c.dst, c.src, 0, 1);
  }
}

// ---- any from any ----

bool IsNumber(uint32_t type) { return type >= BRIG_TYPE_U8 && type <= BRIG_TYPE_B1; }

// Returns null if there is no path for the types, which Cvt reports as an unsupported type. B1 is
// kept out of both integer flags, as its values are lane masks and not numbers in a register.
SCInst* GenConversion(BrigTranslator& t, const Conversion& c) {
  const bool isInt = isIntType(c.type) && c.type != BRIG_TYPE_B1;
  const bool fromInt = isIntType(c.sourceType) && c.sourceType != BRIG_TYPE_B1;
  if (isInt && fromInt) return GenConvertInt(t, c.dst, c.type, c.src, c.sourceType);
  // Stands after the integer pairs, so that integer types outside this range can still be
  // converted into each other.
  if (!IsNumber(c.type) || !IsNumber(c.sourceType)) return nullptr;
  if (c.type == BRIG_TYPE_B1) return GenToB1(t, c);
  if (c.sourceType == BRIG_TYPE_B1) return GenFromB1(t, c);
  if (isInt) return GenFloatToInt(t, c);
  if (!fromInt) return GenFloatToFloat(t, c);
  return BrigTranslator::GetTypeSize(c.sourceType) == 8 ? GenLongToFloat(t, c) : GenSmallIntToFloat(t, c);
}

// True for conversions by GenCvtB64F64, which not all chips can do.
bool RoundsDoubles(const Conversion& c) {
  const bool isLong = c.type == BRIG_TYPE_U64 || c.type == BRIG_TYPE_S64;
  return isLong &&
         (c.sourceType == BRIG_TYPE_F64 || (c.sourceType == BRIG_TYPE_F32 && c.type == BRIG_TYPE_S64));
}

// ---- registers that are wider than their type ----

bool IsLaneMask(const AnyOperand& value) { return value.IsImmed() || value.operand()->kind == SCREG_BOOL; }

// Only the bits of the type count.
AnyOperand GenNarrowSource(BrigTranslator& t, const AnyOperand& src, uint32_t type) {
  if (type != BRIG_TYPE_B1) return t.GenCastOperand(src, type);
  // A truth value in an ordinary register is its bit 0. The comparison turns it into the lane mask
  // that GenFromB1 and GenToB1 work on.
  return IsLaneMask(src) ? src : t.GenOp(op::v_cmp_u32, t.GenOp(op::v_and_b32, src.lo32(), 1), 0, SCCMP_NE);
}

bool IsWider(const AnyOperand& dst, uint32_t type) {
  // Registers have at least 4 bytes, so a U8 in 4 bytes isn't wider but a U8 in 8 is. For B1,
  // every destination other than a lane mask needs the detour.
  return type == BRIG_TYPE_B1 ? !IsLaneMask(dst)
                              : dst.size() > std::max(4u, BrigTranslator::GetTypeSize(type));
}

// The result is extended by its type.
SCInst* GenIntoWider(BrigTranslator& t, Conversion c) {
  // The conversion writes to a temporary of its usual size, and the real destination gets the
  // extended value. `c` is taken by value because its `dst` is swapped here.
  const AnyOperand dst = std::exchange(c.dst, c.type == BRIG_TYPE_B1 ? BTemp() : VTemp(4));
  SCInst* result = GenConversion(t, c);
  if (!result) return nullptr;
  if (c.type == BRIG_TYPE_B1) return t.GenMovTruncate(dst, t.GenCndMask(VTemp(4), result, 0, 1));
  return t.GenExtend32to64(dst, result, BrigTranslator::IsSignedType(c.type));
}

// ---- the handler ----

void Cvt(BrigTranslator& t, InstCvt inst) {
  const Conversion conversion{inst.type(), inst.sourceType(), inst.modifier().round(),
                              t.GenBrigOperand(inst, 0),
                              GenNarrowSource(t, t.GenBrigOperand(inst, 1), inst.sourceType())};
  if (RoundsDoubles(conversion) && !t.compiler->target->OpcodeIsSupported(op::v_rndne_f64))
    return t.Unsupported(inst, MissingPart::DoubleRounding);
  // Conversions such as GenLongToF64 don't pass the rounding to their instructions, so this scope
  // has to last until the last of them is made.
  const BrigRoundScope rounding(t, conversion.round);
  // GenConvertInt has no path for 16 bytes, so 128-bit types are turned away before it can see
  // them.
  const bool isTooWide = inst.type() == BRIG_TYPE_B128 || inst.sourceType() == BRIG_TYPE_B128;
  const bool isWider = IsWider(conversion.dst, conversion.type);
  if (isTooWide || !(isWider ? GenIntoWider(t, conversion) : GenConversion(t, conversion)))
    t.UnsupportedType(inst);
}

constexpr BrigHandler kRows[] = {BrigHandler::Of<Cvt>(BRIG_OPCODE_CVT)};

}  // namespace

const BrigHandlers kConversionHandlers = kRows;

}  // namespace sc
