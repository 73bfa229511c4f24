// The vector unit's operations on integers and bits.
#include <cstdlib>
#include <limits>

#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

// Keeps the low 32 bits, so signed results can be passed as they are: -1 arrives as 64 ones and
// leaves as 0xffffffff.
AluOut Word(uint64_t result) { return Value(static_cast<uint32_t>(result)); }
AluOut HalfWord(uint64_t result) { return Value(static_cast<uint16_t>(result)); }

// The bits of a T: its nearest value if `saturates`, else what is left of the number when it wraps.
template <class T>
uint64_t Fit(int64_t exact, bool saturates) {
  using Limits = std::numeric_limits<T>;
  // The clamp must see the exact number, before the cast cuts it: for uint16_t, -1 becomes 0 if it
  // saturates and 65535 if it wraps. The cast goes to the unsigned twin of T, so that a negative
  // int16_t doesn't spread its sign over the upper bits of the result.
  return static_cast<std::make_unsigned_t<T>>(
      saturates ? std::clamp<int64_t>(exact, Limits::min(), Limits::max()) : exact);
}

// ---- arithmetic ----

AluOut WithCarry(const AluIn& in, int64_t exact) {
  // The carry is taken from the exact sum, so clamping doesn't change it: 0 - 1 carries whether
  // the result is 0xffffffff or is clamped to 0.
  return {Fit<uint32_t>(exact, in.clamp), exact < 0 || exact > UINT32_MAX};
}

Outcome EvalSums(const AluIn& in) {
  switch (in.opcode) {
    case op::v_add_i32:
    case op::v_addc_u32:
      // Widening the first operand makes the whole sum 64 bits wide, so that WithCarry can see the
      // overflow. The carry is added for both opcodes, so v_add_i32 is a plain sum only while
      // carryIn is zero.
      return WithCarry(in, int64_t{in.U32(0)} + in.U32(1) + in.carryIn);
    case op::v_sub_i32:
    case op::v_subb_u32:
      return WithCarry(in, int64_t{in.U32(0)} - in.U32(1) - in.carryIn);
    case op::v_add_u16:
      return Value(Fit<uint16_t>(in.U16(0) + in.U16(1), in.clamp));
    case op::v_sub_u16:
      return Value(Fit<uint16_t>(in.U16(0) - in.U16(1), in.clamp));
    case op::v_mad_u16:
      // The factors would be promoted to int, which 65535 * 65535 overflows, hence the 64-bit
      // product. The signed case below needs no widening: its largest product is 2^30.
      return Value(Fit<uint16_t>(int64_t{in.U16(0)} * in.U16(1) + in.U16(2), in.clamp));
    case op::v_mad_i16:
      return Value(Fit<int16_t>(in.I16(0) * in.I16(1) + in.I16(2), in.clamp));
    default:
      return {};
  }
}

Outcome EvalProducts(const AluIn& in) {
  // Both products are exact, having at most 48 bits, so the low and high opcodes can share them.
  // The top byte of a source is ignored: 0xffffff counts as -1 in the first and as 16777215 in the
  // second.
  const int64_t signed24 = SignExtend(in.src[0], 24) * SignExtend(in.src[1], 24);
  const uint64_t unsigned24 = (in.src[0] & LowBits(24)) * (in.src[1] & LowBits(24));
  switch (in.opcode) {
    case op::v_mul_lo_u16:
      // The low half of a product depends only on the low halves of its factors, so the upper bits
      // of the sources do no harm.
      return HalfWord(in.U32(0) * in.U32(1));
    case op::v_mul_lo_i32:
    case op::v_mul_lo_u32:
      return Word(in.U32(0) * in.U32(1));
    case op::v_mul_hi_i32:
      // The product is made in 64 bits before the shift. Signedness matters in the high half:
      // 0xffffffff times 1 gives 0xffffffff here but 0 for v_mul_hi_u32.
      return Word(int64_t{in.I32(0)} * in.I32(1) >> 32);
    case op::v_mul_hi_u32:
      return Word(uint64_t{in.U32(0)} * in.U32(1) >> 32);
    case op::v_mul_i32_i24:
      return Word(signed24);
    case op::v_mul_u32_u24:
      return Word(unsigned24);
    case op::v_mul_hi_i32_i24:
      return Word(signed24 >> 32);
    case op::v_mul_hi_u32_u24:
      return Word(unsigned24 >> 32);
    case op::v_mad_i32_i24:
      return Word(signed24 + in.I32(2));
    case op::v_mad_u32_u24:
      return Word(unsigned24 + in.U32(2));
    case op::v_div_i32:
      return Word(Divide(in.I32(0), in.I32(1)));
    case op::v_div_u32:
      return Word(Divide(in.U32(0), in.U32(1)));
    case op::v_mod_i32:
      return Word(Remainder(in.I32(0), in.I32(1)));
    case op::v_mod_u32:
      return Word(Remainder(in.U32(0), in.U32(1)));
    default:
      return {};
  }
}

Outcome EvalExtremes(const AluIn& in) {
  const uint32_t width = in.Info().outputWidth == 2 ? 16 : 32;
  const uint64_t mask = LowBits(width);
  // Brings each source to its true value in 64 bits, so one signed comparison serves all types:
  // 0xffff is -1 for v_min_i16 and 65535 for v_min_u16. The mask on the results removes the
  // extended sign again.
  const auto source = [&](uint32_t i) -> int64_t {
    return in.Info().inputType == SCTYPE_INT ? SignExtend(in.src[i], width) : in.src[i] & mask;
  };
  const int64_t least = std::min(source(0), source(1)), most = std::max(source(0), source(1));
  switch (in.opcode) {
    case op::v_min_i16:
    case op::v_min_u16:
    case op::v_min_i32:
    case op::v_min_u32:
      return Value(least & mask);
    case op::v_max_i16:
    case op::v_max_u16:
    case op::v_max_i32:
    case op::v_max_u32:
      return Value(most & mask);
    case op::v_min3_i32:
    case op::v_min3_u32:
      return Word(std::min(least, source(2)));
    case op::v_max3_i32:
    case op::v_max3_u32:
      return Word(std::max(most, source(2)));
    case op::v_med3_i32:
    case op::v_med3_u32:
      // Clamping the third source between the other two yields the median: with 1 and 9, a third
      // of 5 stays 5, 12 becomes 9 and 0 becomes 1. The bounds are already in order, as std::clamp
      // requires.
      return Word(std::clamp(source(2), least, most));
    default:
      return {};
  }
}

// ---- bits ----

uint64_t FirstAboveSecond(const AluIn& in) { return uint64_t{in.U32(0)} << 32 | in.U32(1); }

Outcome EvalShifts(const AluIn& in) {
  // Each shift takes this count modulo its width, since C++ leaves longer shifts undefined:
  // v_lshl_b32 by 33 shifts by 1.
  const uint32_t count = in.U32(1);
  switch (in.opcode) {
    case op::v_lshl_b16:
      return HalfWord(in.U32(0) << count % 16);
    case op::v_lshr_b16:
      // A right shift has to drop the upper half first, or its bits would move down into the
      // result. The left shift above can leave that to HalfWord.
      return HalfWord(in.U16(0) >> count % 16);
    case op::v_ashr_i16:
      return HalfWord(in.I16(0) >> count % 16);
    case op::v_lshl_b32:
      return Word(in.U32(0) << count % 32);
    case op::v_lshr_b32:
      return Word(in.U32(0) >> count % 32);
    case op::v_ashr_i32:
      return Word(in.I32(0) >> count % 32);
    case op::v_lshl_b64:
      return Value(in.src[0] << count % 64);
    case op::v_lshr_b64:
      return Value(in.src[0] >> count % 64);
    case op::v_ashr_i64:
      return Value(SignExtend(in.src[0], 64) >> count % 64);
    case op::v_alignbit_b32:
      // The first source supplies the bits that enter from above: 0x11223344 and 0xaabbccdd
      // shifted by 8 give 0x44aabbcc.
      return Word(FirstAboveSecond(in) >> in.U32(2) % 32);
    case op::v_alignbyte_b32:
      return Word(FirstAboveSecond(in) >> 8 * (in.U32(2) % 4));
    default:
      return {};
  }
}

Outcome EvalLogic(const AluIn& in) {
  const uint32_t x = in.U32(0), y = in.U32(1), z = in.U32(2);
  switch (in.opcode) {
    case op::v_and_b32:
      return Word(x & y);
    case op::v_or_b32:
      return Word(x | y);
    case op::v_xor_b32:
      return Word(x ^ y);
    case op::v_not_b32:
      return Word(~x);
    case op::v_bfi_b32:
      // The first source chooses bit by bit, the second where it has ones and the third elsewhere:
      // 0xff00, 0x1234 and 0xabcd give 0x12cd.
      return Word((x & y) | (~x & z));
    case op::v_bfm_b32:
      return Word(FieldMask(x, y, 32));
    case op::v_bfe_u32:
      // Offset and size both wrap at 32, so a size of 32 counts as 0 and the widest field has 31
      // bits.
      return Word(ExtractField(x, y % 32, z % 32, 32, false));
    case op::v_bfe_i32:
      return Word(ExtractField(x, y % 32, z % 32, 32, true));
    case op::v_bfrev_b32:
      return Word(ReverseBits(x, 32));
    default:
      return {};
  }
}

Outcome EvalSearches(const AluIn& in) {
  // The searches from the top need the width of the source, which Info gives in bytes. The mask
  // keeps anything above a 32-bit source out of the count.
  const uint32_t width = 8 * in.Info().inputWidths[0];
  const uint64_t x = in.src[0] & LowBits(width);
  switch (in.opcode) {
    case op::v_bcnt_u32_b32:
      return Word(CountOnes(x) + in.U32(1));
    case op::v_ffbl_b32:
    case op::v_ffbl_b64:
      return Word(FirstOneFromBottom(x));
    case op::v_ffbh_u32:
    case op::v_ffbh_u64:
      return Word(FirstOneFromTop(x, width));
    case op::v_ffbh_i32:
    case op::v_ffbh_i64:
      return Word(FirstUnlikeSign(x, width));
    default:
      return {};
  }
}

// ---- pieces of words ----

uint32_t Byte(uint64_t bytes, uint32_t i) { return bytes >> 8 * i & 0xff; }

// A selector names one of eight bytes, the sign of one of four half-words, or a constant.
uint32_t SelectByte(uint64_t bytes, uint32_t selector) {
  constexpr uint32_t kFirstSign = 8, kZero = 12;
  if (selector < kFirstSign) return Byte(bytes, selector);
  // Selector 9, for example, shifts by 16 and looks at the sign of the second half-word:
  // 0x80000000 gives 0xff.
  if (selector < kZero) return SignExtend(bytes >> 16 * (selector - kFirstSign), 16) < 0 ? 0xff : 0;
  return selector == kZero ? 0 : 0xff;
}

// Calls `make` for bytes 0 to 3, lowest first. Each byte must be at most 0xff, or it would spill
// into the next one.
template <class MakeByte>
AluOut FromBytes(MakeByte make) {
  return Word(make(0) | make(1) << 8 | make(2) << 16 | make(3) << 24);
}

Outcome EvalMoves(const AluIn& in) {
  const auto& s = in.src;
  switch (in.opcode) {
    case op::v_mov_b32:
    case op::v_readfirstlane_b32:
      return Word(s[0]);
    case op::v_cndmask_b32:
      // The condition is a mask with a bit for each lane. Only if all lanes agree is there one
      // result for them all, so a mixed mask is not evaluated. Ones choose the third source, zeros
      // the second.
      if (s[0] != 0 && s[0] != ~uint64_t{0}) return {};
      return Word(s[0] ? s[2] : s[1]);
    case op::v_cvt_pk_i16_i32:
      return Word(Pack(Fit<int16_t>(in.I32(0), true), Fit<int16_t>(in.I32(1), true)));
    case op::v_cvt_pk_u16_u32:
      return Word(Pack(Fit<uint16_t>(in.U32(0), true), Fit<uint16_t>(in.U32(1), true)));
    case op::v_perm_b32:
      // Byte i of the third source selects byte i of the result. Selectors 0 to 3 reach the second
      // source and 4 to 7 the first, as that one is the upper half.
      return FromBytes([&](uint32_t i) { return SelectByte(FirstAboveSecond(in), Byte(s[2], i)); });
    case op::v_lerp_u8:
      // The lowest bit of the third source's byte decides how a half is rounded: 3 and 4 give 3
      // without it and 4 with it.
      return FromBytes([&](uint32_t i) { return (Byte(s[0], i) + Byte(s[1], i) + (Byte(s[2], i) & 1)) / 2; });
    default:
      return {};
  }
}

// ---- sums of absolute differences ----

enum class Zeros : bool { Counted, Skipped };  // among the reference's pieces

// Compares only the low 32 bits of the value, piece by piece; QuadDifferences shifts higher bytes
// down to reach them. With 0x0a05 against 0x0003 in bytes, the sum is 12 if zeros are counted and
// 2 if they are skipped.
int64_t Differences(uint64_t value, uint32_t reference, uint32_t pieceBits, Zeros zeros = Zeros::Counted) {
  int64_t sum = 0;
  for (uint32_t at = 0; at < 32; at += pieceBits) {
    const int64_t a = value >> at & LowBits(pieceBits), b = reference >> at & LowBits(pieceBits);
    if (b != 0 || zeros == Zeros::Counted) sum += std::abs(a - b);
  }
  return sum;
}

// A window moves over the first source by bytes; each of its four places has 16 bits of the accumulator.
AluOut QuadDifferences(const AluIn& in, Zeros zeros) {
  uint64_t result = 0;
  for (uint32_t i = 0; i < 4; ++i) {
    const int64_t sum = Differences(in.src[0] >> 8 * i, in.U32(1), 8, zeros);
    // Each place is fitted to 16 bits by itself, so no carry reaches its neighbour: 0xffff plus 2
    // becomes 1, or stays 0xffff if clamped.
    result |= Fit<uint16_t>(sum + static_cast<uint16_t>(in.src[2] >> 16 * i), in.clamp) << 16 * i;
  }
  return Value(result);
}

Outcome EvalDifferences(const AluIn& in) {
  const auto accumulate = [&](int64_t sum) { return Value(Fit<uint32_t>(sum + in.U32(2), in.clamp)); };
  const uint32_t value = in.U32(0), reference = in.U32(1);
  switch (in.opcode) {
    case op::v_sad_u8:
      return accumulate(Differences(value, reference, 8));
    case op::v_sad_hi_u8:
      // The shift comes before the accumulator is added, so the accumulator's low half passes
      // through unless the sum saturates. Four bytes differ by 1020 at most, which still fits when
      // shifted.
      return accumulate(Differences(value, reference, 8) << 16);
    case op::v_msad_u8:
      return accumulate(Differences(value, reference, 8, Zeros::Skipped));
    case op::v_sad_u16:
      return accumulate(Differences(value, reference, 16));
    case op::v_sad_u32:
      return accumulate(Differences(value, reference, 32));
    case op::v_qsad_pk_u16_u8:
      return QuadDifferences(in, Zeros::Counted);
    case op::v_mqsad_pk_u16_u8:
      return QuadDifferences(in, Zeros::Skipped);
    default:
      return {};
  }
}

}  // namespace

Outcome EvalIntegerOp(const AluIn& in) {
  // No opcode is listed twice, so the order is free. Several evaluators read sources or Info
  // before their switch, so those reads must be harmless for opcodes they then turn down.
  return FirstOf(in, EvalSums, EvalShifts, EvalLogic, EvalMoves, EvalProducts, EvalExtremes, EvalSearches,
                 EvalDifferences);
}

}  // namespace sc::eval
