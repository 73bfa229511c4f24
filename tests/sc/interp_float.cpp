/*
 * Fills the table rows for float arithmetic, comparisons, roundings and conversions, with the
 * host's own arithmetic standing in for the hardware's. A row reads its sources through IROp,
 * computes on plain host values and writes once, and the C++ type it hands to Set decides how wide
 * the result is. Half floats travel as bit patterns in a uint32_t and are widened to float for the
 * computation. AddFloatOps is the entry and calls the smaller helpers. No operation gets its row
 * twice, so their order doesn't matter.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "sc/core/compiler.h"
#include "sc/interp.h"
#include "sc/target/target_info.h"
#include "wave/half.h"

using namespace sc;

// What float operations and conversions compute.

namespace {

// The byte is a template parameter because a row is a bare function pointer and can't carry a
// value. With byte 2, 0x00ab0000 is shifted by 16 and gives 171.0.
template <uint32_t byte>
void ByteToFloat(IROp& o) {
  o.Set(static_cast<float>(o.U32(0) >> 8 * byte & 255));
}

// Replaces a byte of the third source.
void FloatToByte(IROp& o) {
  // In the host's default rounding mode ties go to the even number, so 2.5 becomes 2.
  const float value = std::nearbyint(o.F32(0));
  // Limits come before the cast, which is undefined for values out of range. A NaN fails both
  // comparisons and becomes 0.
  const uint32_t byte = value >= 255 ? 255 : value > 0 ? static_cast<uint32_t>(value) : 0;
  const uint32_t from = 8 * (o.U32(1) & 3);
  // With 127.5, position 1 and 0x11223344, byte 128 goes in at bit 8: 0x11228044.
  o.Set((o.U32(2) & ~(255u << from)) | byte << from);
}

void AddByteConversions(IROpTable& table) {
  table[op::v_cvt_f32_ubyte0] = ByteToFloat<0>;
  table[op::v_cvt_f32_ubyte1] = ByteToFloat<1>;
  table[op::v_cvt_f32_ubyte2] = ByteToFloat<2>;
  table[op::v_cvt_f32_ubyte3] = ByteToFloat<3>;
  table[op::v_cvt_pk_u8_f32] = FloatToByte;
}

// Cuts off the fraction, stops at the limits of the type, makes 0 of NaNs.
template <class Int, class Float>
Int ToInt(Float value) {
  // One past the largest Int, 2^31 or 2^32, is a power of two and so exact in a float, while
  // 2147483647 is not. The shift is undefined for an Int with 64 value bits.
  constexpr Float kEnd = static_cast<Float>(uint64_t{1} << std::numeric_limits<Int>::digits);
  if (std::isnan(value)) return 0;
  if (value >= kEnd) return std::numeric_limits<Int>::max();
  if (value <= static_cast<Float>(std::numeric_limits<Int>::min())) return std::numeric_limits<Int>::min();
  return static_cast<Int>(value);
}

// Only the newer chips' conversions look at the mode for half floats.
uint32_t FlushHalf(const IROp& o, uint32_t bits, DenormModeEnum flushing) {
  // The instruction has to be a vector ALU one, as the result of the cast is used unchecked.
  const DenormModeEnum mode = o.inst.AsSCInstVectorAlu()->denormMode;
  // The caller names the mode that flushes only its side, sources or results; flushing both always
  // counts.
  const bool flushes = o.inst.block->cfg->compiler->target->SupportsF16DenormModes() &&
                       (mode == flushing || mode == DENORM_FLUSH_FLUSH);
  // A zero exponent means a denormal or zero, of which only the sign stays: 0x8001 becomes 0x8000.
  return flushes && (bits & 0x7c00) == 0 ? bits & 0x8000 : bits;
}

float FromHalf(const IROp& o, uint32_t bits) {
  return static_cast<float>(wave::toDouble({static_cast<uint16_t>(FlushHalf(o, bits, DENORM_ANY_FLUSH))}));
}
// Returns bits, not a float, so that Set stores them as an integer and leaves out its float
// denormal handling.
uint32_t ToHalf(const IROp& o, float value) {
  wave::Rounding rounding = wave::Rounding::NearestEven;
  switch (o.inst.AsSCInstVectorAlu()->roundMode) {
    case SCROUND_UP:
      rounding = wave::Rounding::Up;
      break;
    case SCROUND_DOWN:
      rounding = wave::Rounding::Down;
      break;
    case SCROUND_ZERO:
      rounding = wave::Rounding::Zero;
      break;
    case SCROUND_ANY:
    case SCROUND_NEAREST:
      break;
  }
  return FlushHalf(o, wave::toHalf(value, rounding, true).bits, DENORM_FLUSH_ANY);
}

// A number wins against a NaN, and +0 against -0.
template <class T>
T Larger(T a, T b) {
  // Equal values include +0 and -0, so the sign bit has to decide.
  if (a == b) return std::signbit(a) ? b : a;
  // If a is the NaN, both tests fail and b is taken. Two NaNs give a.
  return a >= b || std::isnan(b) ? a : b;
}

// Sine and cosine take their source in turns: 0.25 gives a sine of 1. The product is a double,
// narrowed only at the end.
constexpr double kTurn = 6.283185307179586;

void AddRoundings(IROpTable& table) {
  table[op::v_trunc_f32] = [](IROp& o) { o.Set(std::trunc(o.F32(0))); };
  table[op::v_trunc_f64] = [](IROp& o) { o.Set(std::trunc(o.F64(0))); };
  table[op::v_ceil_f32] = [](IROp& o) { o.Set(std::ceil(o.F32(0))); };
  table[op::v_ceil_f64] = [](IROp& o) { o.Set(std::ceil(o.F64(0))); };
  table[op::v_floor_f32] = [](IROp& o) { o.Set(std::floor(o.F32(0))); };
  table[op::v_floor_f64] = [](IROp& o) { o.Set(std::floor(o.F64(0))); };
  table[op::v_rndne_f32] = [](IROp& o) { o.Set(std::nearbyint(o.F32(0))); };
  table[op::v_rndne_f64] = [](IROp& o) { o.Set(std::nearbyint(o.F64(0))); };
  // Counted from the floor, so -1.25 gives 0.75.
  table[op::v_fract_f32] = [](IROp& o) { o.Set(o.F32(0) - std::floor(o.F32(0))); };
  table[op::v_fract_f64] = [](IROp& o) { o.Set(o.F64(0) - std::floor(o.F64(0))); };
}

void AddFunctions(IROpTable& table) {
  table[op::v_div_ieee_f32] = table[op::v_div_f32] = [](IROp& o) { o.Set(o.F32(0) / o.F32(1)); };
  table[op::v_div_f64] = [](IROp& o) { o.Set(o.F64(0) / o.F64(1)); };
  table[op::v_sqrt_ieee_f32] = table[op::v_sqrt_f32] = [](IROp& o) { o.Set(std::sqrt(o.F32(0))); };
  table[op::v_sqrt_ieee_f64] = table[op::v_sqrt_f64] = [](IROp& o) { o.Set(std::sqrt(o.F64(0))); };
  table[op::v_exp_f32] = [](IROp& o) { o.Set(std::exp2(o.F32(0))); };
  table[op::v_sin_f32] = [](IROp& o) { o.Set(static_cast<float>(std::sin(kTurn * o.F32(0)))); };
  table[op::v_cos_f32] = [](IROp& o) { o.Set(static_cast<float>(std::cos(kTurn * o.F32(0)))); };
}

void AddConversions(IROpTable& table) {
  table[op::v_cvt_f32_u32] = [](IROp& o) { o.Set(static_cast<float>(o.U32(0))); };
  table[op::v_cvt_f32_i32] = [](IROp& o) { o.Set(static_cast<float>(o.S32(0))); };
  table[op::v_cvt_f64_u32] = [](IROp& o) { o.Set(static_cast<double>(o.U32(0))); };
  table[op::v_cvt_f64_i32] = [](IROp& o) { o.Set(static_cast<double>(o.S32(0))); };
  table[op::v_cvt_u32_f32] = [](IROp& o) { o.Set(ToInt<uint32_t>(o.F32(0))); };
  table[op::v_cvt_i32_f32] = [](IROp& o) { o.Set(ToInt<int32_t>(o.F32(0))); };
  // ToInt cuts towards zero, so the floor has to come first: -1.5 gives -2, not -1.
  table[op::v_cvt_flr_i32_f32] = [](IROp& o) { o.Set(ToInt<int32_t>(std::floor(o.F32(0)))); };
  table[op::v_cvt_u32_f64] = [](IROp& o) { o.Set(ToInt<uint32_t>(o.F64(0))); };
  table[op::v_cvt_i32_f64] = [](IROp& o) { o.Set(ToInt<int32_t>(o.F64(0))); };
  table[op::v_cvt_f64_f32] = [](IROp& o) { o.Set(static_cast<double>(o.F32(0))); };
  table[op::v_cvt_f32_f64] = [](IROp& o) { o.Set(static_cast<float>(o.F64(0))); };
  table[op::v_cvt_f32_f16] = [](IROp& o) { o.Set(FromHalf(o, o.U32(0))); };
  table[op::v_cvt_f16_f32] = [](IROp& o) { o.Set(ToHalf(o, o.F32(0))); };
}

// A source that is a half float, with its modifiers.
float HalfSource(const IROp& o, uint32_t i) {
  const SCInstVectorAlu& alu = *o.inst.AsSCInstVectorAlu();
  // The absolute value clears the sign bit before widening and the negation follows, so both
  // together give -|x|.
  const float value = FromHalf(o, o.U32(i) & (alu.GetSrcAbsVal(i) ? 0x7fff : 0xffff));
  return alu.GetSrcNegate(i) ? -value : value;
}

void AddHalfOps(IROpTable& table) {
  table[op::v_add_f16] = [](IROp& o) { o.Set(ToHalf(o, HalfSource(o, 0) + HalfSource(o, 1))); };
  // Two 11-bit significands multiply exactly in a float's 24 bits, so ToHalf does the only
  // rounding.
  table[op::v_mul_f16] = [](IROp& o) { o.Set(ToHalf(o, HalfSource(o, 0) * HalfSource(o, 1))); };
  table[op::v_fma_f16] = [](IROp& o) {
    o.Set(ToHalf(o, std::fma(HalfSource(o, 0), HalfSource(o, 1), HalfSource(o, 2))));
  };
  // These flush whatever their mode says.
  table[op::v_mad_f16] = table[op::v_madak_f16] = table[op::v_madmk_f16] = [](IROp& o) {
    // 2^-14 is the smallest normal half. Anything smaller becomes a zero of the same sign; NaNs
    // pass.
    const auto flushed = [](float value) {
      return std::fabs(value) < 0x1p-14f ? std::copysign(0.0f, value) : value;
    };
    // The product is rounded to a half before the addition, unlike in v_fma_f16. Rounding to
    // nearest, (1 + 2^-10) squared minus (1 + 2^-9) is 0 here, but 2^-20 when fused.
    const float product =
        flushed(FromHalf(o, ToHalf(o, flushed(HalfSource(o, 0)) * flushed(HalfSource(o, 1)))));
    o.Set(ToHalf(o, flushed(product + flushed(HalfSource(o, 2)))));
  };
  table[op::v_cmp_f16] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, HalfSource(o, 0), HalfSource(o, 1))); };
  table[op::v_cvt_pkrtz_f16_f32] = [](IROp& o) {
    // Rounds towards zero whatever the instruction's round mode is.
    const auto half = [&](uint32_t i) {
      return FlushHalf(o, wave::toHalf(o.F32(i), wave::Rounding::Zero, true).bits, DENORM_FLUSH_ANY);
    };
    // Source 0 goes into the low half: 1.0 and -2.0 give 0xc0003c00.
    o.Set(half(1) << 16 | half(0));
  };
}

// The legacy forms choose their second source when one is a NaN. They compare flushed numbers, but hand on
// what they are given.
void AddFurtherChoices(IROpTable& table) {
  // Comparisons with a NaN are false, which selects source 1. Equal sources select source 0 here,
  // but source 1 in the minimum below.
  table[op::v_max_legacy_f32] = [](IROp& o) { o.HandOn(o.F32(0) >= o.F32(1) ? 0 : 1); };
  table[op::v_min_legacy_f32] = [](IROp& o) { o.HandOn(o.F32(0) < o.F32(1) ? 0 : 1); };
  table[op::v_max3_f32] = [](IROp& o) { o.Set(Larger(Larger(o.F32(0), o.F32(1)), o.F32(2))); };
  table[op::v_min3_f32] = [](IROp& o) { o.Set(-Larger(Larger(-o.F32(0), -o.F32(1)), -o.F32(2))); };
}

}  // namespace

void AddFloatOps(IROpTable& table) {
  AddByteConversions(table);
  table[op::v_add_f32] = [](IROp& o) { o.Set(o.F32(0) + o.F32(1)); };
  table[op::v_add_f64] = [](IROp& o) { o.Set(o.F64(0) + o.F64(1)); };
  table[op::v_sub_f32] = [](IROp& o) { o.Set(o.F32(0) - o.F32(1)); };
  table[op::v_mul_f32] = [](IROp& o) { o.Set(o.F32(0) * o.F32(1)); };
  table[op::v_mul_f64] = [](IROp& o) { o.Set(o.F64(0) * o.F64(1)); };
  table[op::v_fma_f32] = [](IROp& o) { o.Set(std::fma(o.F32(0), o.F32(1), o.F32(2))); };
  table[op::v_fma_f64] = [](IROp& o) { o.Set(std::fma(o.F64(0), o.F64(1), o.F64(2))); };
  // With a NaN, SCCMP_NE and the negated conditions hold and the others don't. The result is this
  // work-item's bit in a 64-bit mask.
  table[op::v_cmp_f32] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.F32(0), o.F32(1))); };
  table[op::v_cmp_f64] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.F64(0), o.F64(1))); };
  table[op::v_max_f32] = [](IROp& o) { o.Set(Larger(o.F32(0), o.F32(1))); };
  table[op::v_max_f64] = [](IROp& o) { o.Set(Larger(o.F64(0), o.F64(1))); };
  // The minimum is the negated maximum of the negated sources, which keeps the rule for NaNs and
  // turns the one for zeros around: +0 and -0 give -0.
  table[op::v_min_f32] = [](IROp& o) { o.Set(-Larger(-o.F32(0), -o.F32(1))); };
  table[op::v_min_f64] = [](IROp& o) { o.Set(-Larger(-o.F64(0), -o.F64(1))); };
  AddFurtherChoices(table);
  AddHalfOps(table);
  AddRoundings(table);
  AddFunctions(table);
  AddConversions(table);
}
