/*
 * Fills the interpreter's table with one small function for each integer, move and logic opcode.
 * Such a function reads its numbered sources through IROp in the type it needs, computes in plain
 * C++ and hands the result back with Set, SetBit or SetBytes. AddIntegerOps is the way in and
 * calls one function for each family. The helpers above the families cover the inputs for which
 * C++ leaves the result undefined, such as shifts by the full width or division by zero. Nothing
 * here keeps state between two operations.
 */
#include <algorithm>

#include "sc/interp.h"

// What integer operations, moves and operations on lane masks compute.

namespace {

// A count of 64 or more takes the other branch, since C++ doesn't define a shift by the full
// width. Ones(5) is 31 and Ones(0) is 0.
uint64_t Ones(uint32_t count) { return count < 64 ? (uint64_t{1} << count) - 1 : ~uint64_t{0}; }

// The value of a field; a width that leaves the register cuts the field there.
uint32_t ExtractU(uint32_t value, uint32_t offset, uint32_t width) {
  // Just the low five bits of offset and width count, so a width of 32 acts as 0 and gives 0.
  // Offset 8 and width 8 take 0x12 out of 0xabcd1234.
  return static_cast<uint32_t>((value >> (offset & 31)) & Ones(width & 31));
}
uint32_t ExtractS(uint32_t value, uint32_t offset, uint32_t width) {
  offset &= 31;
  // The cut comes before the sign is looked for: offset 28 with width 8 becomes width 4, and bit
  // 31 is then the sign.
  width = std::min(width & 31, 32 - offset);
  // An empty field would shift by 32 below, which C++ doesn't define.
  if (width == 0) return 0;
  // The field goes to the top of the register, so that the arithmetic shift back down copies its
  // sign. For 0xf0 with offset 4 and width 4, top is 0xf0000000 and the result is -1.
  const uint32_t top = value << (32 - offset - width);
  return static_cast<uint32_t>(static_cast<int32_t>(top) >> (32 - width));
}

uint32_t Reverse(uint32_t value) {
  uint32_t reversed = 0;
  for (int i = 0; i < 32; ++i) reversed |= (value >> i & 1) << (31 - i);
  return reversed;
}

// The builtins are undefined for 0, hence the -1. The first two count from the highest bit, so 1
// gives 31 and 63; LastBit counts from the lowest, so 8 gives 3. LastBit also serves dwords,
// because zeros above them don't move the lowest set bit.
int32_t FirstBit(uint32_t value) { return value ? __builtin_clz(value) : -1; }
int32_t FirstBit64(uint64_t value) { return value ? __builtin_clzll(value) : -1; }
int32_t LastBit(uint64_t value) { return value ? __builtin_ctzll(value) : -1; }

// Bit 23 is moved into the sign and back, so 0x800000 becomes -8388608 and whatever stood in the
// top byte is lost.
int32_t S24(uint32_t value) { return static_cast<int32_t>(value << 8) >> 8; }
uint32_t U24(uint32_t value) { return value & 0xffffff; }

template <class T>
T Median(T a, T b, T c) {
  // For 7, 2 and 5 the inner values are 2 and min(7, 5) = 5, and the larger of them is the median.
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// Divisions by zero give all ones, or the dividend as what is left.
template <class T>
T Divide(T a, T b) {
  if (b == 0) return static_cast<T>(-1);
  // The lowest signed number has no positive counterpart, so dividing it by -1 overflows and can
  // trap. Negating without a sign wraps instead and gives the same number back.
  if constexpr (std::is_signed_v<T>)
    if (b == -1) return static_cast<T>(0 - static_cast<std::make_unsigned_t<T>>(a));
  return a / b;
}
template <class T>
T Remainder(T a, T b) {
  if (b == 0) return a;
  // The remainder by -1 is 0 for every dividend, and taking it here avoids the same overflow.
  if constexpr (std::is_signed_v<T>)
    if (b == -1) return 0;
  return a % b;
}

// Puts the sources behind one another, the first in the lowest bytes, until Has finds no more. Two
// dwords and a qword make 16 bytes; the sum of the sizes must fit into an IRValue.
void Merge(IROp& o) {
  IRValue whole;
  size_t size = 0;
  for (uint32_t i = 0; o.Has(i); ++i) {
    const IRValue piece = o.Bytes(i);
    std::copy_n(piece.bytes.begin(), o.inst.GetSrcSize(i),
                whole.bytes.begin() + static_cast<ptrdiff_t>(size));
    size += o.inst.GetSrcSize(i);
  }
  o.SetBytes(whole, size);
}

// Sum or difference with a carry or borrow out, where the instruction has a place for it.
void SetWithCarry(IROp& o, uint64_t result) {
  // The result has to be computed in 64 bits. A carry leaves 1 in the upper half and a borrow
  // fills it with ones, so one test serves both: 3 - 5 is 0xfffffffffffffffe, which sets the bit
  // and leaves 0xfffffffe.
  if (o.inst.GetDstOperand(1)) o.SetBit(result >> 32 != 0, 1);
  o.Set(static_cast<uint32_t>(result));
}

void AddMoves(IROpTable& table) {
  table[op::merge] = Merge;
  table[op::v_mov_b32] = [](IROp& o) { o.HandOn(0); };
  // Two calls of Set, not one with a choice inside: the common type of both values would be
  // double, and the integer bits would be converted to a number.
  table[op::v_mov_b64] = [](IROp& o) { o.HandsOnBits() ? o.Set(o.U64(0)) : o.Set(o.F64(0)); };
  table[op::s_mov_b32] = [](IROp& o) { o.Set(o.U32(0)); };
  table[op::s_mov_b64] = [](IROp& o) { o.Set(o.U64(0)); };
  table[op::v_mov_b16] = [](IROp& o) { o.Set(o.U32(0) & 0xffff); };
  // The condition comes first here, and a set bit picks the last source.
  table[op::v_cndmask_b32] = [](IROp& o) { o.HandOn(o.Bit(0) ? 2 : 1); };
  table[op::v_readfirstlane_b32] = [](IROp& o) { o.Set(o.U32(0)); };  // of values that all lanes share
  // Work item 70 is lane 6 of its wave.
  table[op::lane_id] = [](IROp& o) { o.Set(o.workitem % 64); };
  table[op::undefined] = [](IROp& o) {
    // Other kinds of input share this opcode, but just kind 0 may be run.
    if (o.inst.As<SCInstInternalOp0>()->inputKind != 0) o.Fault("has no code");
    o.SetBytes({}, o.inst.Dst()->size);
  };
}

// Sources are widened before the first addition or subtraction, or else the carry would be gone
// before SetWithCarry sees it. The rev forms subtract source 0 from source 1.
void AddSums(IROpTable& table) {
  table[op::v_add_i32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(0)} + o.U32(1)); };
  table[op::v_sub_i32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(0)} - o.U32(1)); };
  table[op::v_subrev_i32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(1)} - o.U32(0)); };
  // The carry in can cause the carry out by itself: 0xffffffff + 0 + 1 gives 0 with the bit set.
  table[op::v_addc_u32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(0)} + o.U32(1) + o.Bit(2)); };
  table[op::v_subb_u32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(0)} - o.U32(1) - o.Bit(2)); };
  table[op::v_subbrev_u32] = [](IROp& o) { SetWithCarry(o, uint64_t{o.U32(1)} - o.U32(0) - o.Bit(2)); };
  // Signed and unsigned forms share one function, since wrapped sums have the same bits, and
  // unsigned arithmetic may overflow in C++.
  table[op::s_add_i32] = table[op::s_add_u32] = [](IROp& o) { o.Set(o.U32(0) + o.U32(1)); };
  table[op::s_sub_i32] = table[op::s_sub_u32] = [](IROp& o) { o.Set(o.U32(0) - o.U32(1)); };
  table[op::s_add_u64] = [](IROp& o) { o.Set(o.U64(0) + o.U64(1)); };
  table[op::v_add_u16] = [](IROp& o) { o.Set((o.U32(0) + o.U32(1)) & 0xffff); };
  table[op::v_sub_u16] = [](IROp& o) { o.Set((o.U32(0) - o.U32(1)) & 0xffff); };
}

void AddProducts(IROpTable& table) {
  table[op::v_mul_lo_i32] = table[op::v_mul_lo_u32] =
      table[op::s_mul_i32] = [](IROp& o) { o.Set(o.U32(0) * o.U32(1)); };
  // The upper dword of the full product, so one factor must be 64 bits wide before multiplying:
  // 0x80000000 * 4 gives 2.
  table[op::v_mul_hi_u32] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(uint64_t{o.U32(0)} * o.U32(1) >> 32));
  };
  table[op::v_mul_hi_i32] = [](IROp& o) { o.Set(static_cast<uint32_t>(int64_t{o.S32(0)} * o.S32(1) >> 32)); };
  table[op::v_mul_u64] = table[op::s_mul_u64] = [](IROp& o) { o.Set(o.U64(0) * o.U64(1)); };
  table[op::v_mul_u32_u24] = [](IROp& o) { o.Set(U24(o.U32(0)) * U24(o.U32(1))); };
  // Two signed 24-bit factors can make a product of 47 bits, too much for int32_t, so it is formed
  // in 64 bits and then cut.
  table[op::v_mul_i32_i24] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(int64_t{S24(o.U32(0))} * S24(o.U32(1))));
  };
  table[op::v_mul_hi_u32_u24] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(uint64_t{U24(o.U32(0))} * U24(o.U32(1)) >> 32));
  };
  table[op::v_mul_hi_i32_i24] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(int64_t{S24(o.U32(0))} * S24(o.U32(1)) >> 32));
  };
  table[op::v_mad_u32_u24] = [](IROp& o) { o.Set(U24(o.U32(0)) * U24(o.U32(1)) + o.U32(2)); };
  table[op::v_mad_i32_i24] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(int64_t{S24(o.U32(0))} * S24(o.U32(1))) + o.U32(2));
  };
  // The accessor picks the template's type, and with it whether the division is signed: S32 and
  // S64 also bring in the case of -1.
  table[op::v_div_u32] = table[op::s_div_u32] = [](IROp& o) { o.Set(Divide(o.U32(0), o.U32(1))); };
  table[op::v_div_i32] = table[op::s_div_i32] = [](IROp& o) { o.Set(Divide(o.S32(0), o.S32(1))); };
  table[op::v_div_u64] = table[op::s_div_u64] = [](IROp& o) { o.Set(Divide(o.U64(0), o.U64(1))); };
  table[op::v_div_i64] = table[op::s_div_i64] = [](IROp& o) { o.Set(Divide(o.S64(0), o.S64(1))); };
  table[op::v_mod_u32] = table[op::s_mod_u32] = [](IROp& o) { o.Set(Remainder(o.U32(0), o.U32(1))); };
  table[op::v_mod_i32] = table[op::s_mod_i32] = [](IROp& o) { o.Set(Remainder(o.S32(0), o.S32(1))); };
  table[op::v_mod_u64] = [](IROp& o) { o.Set(Remainder(o.U64(0), o.U64(1))); };
  table[op::v_mod_i64] = [](IROp& o) { o.Set(Remainder(o.S64(0), o.S64(1))); };
}

void AddChoices(IROpTable& table) {
  table[op::v_max_u32] = table[op::s_max_u32] = [](IROp& o) { o.Set(std::max(o.U32(0), o.U32(1))); };
  table[op::v_min_u32] = table[op::s_min_u32] = [](IROp& o) { o.Set(std::min(o.U32(0), o.U32(1))); };
  table[op::v_max_i32] = table[op::s_max_i32] = [](IROp& o) { o.Set(std::max(o.S32(0), o.S32(1))); };
  table[op::v_min_i32] = table[op::s_min_i32] = [](IROp& o) { o.Set(std::min(o.S32(0), o.S32(1))); };
  table[op::v_med3_u32] = [](IROp& o) { o.Set(Median(o.U32(0), o.U32(1), o.U32(2))); };
  table[op::v_med3_i32] = [](IROp& o) { o.Set(Median(o.S32(0), o.S32(1), o.S32(2))); };
  table[op::v_max3_u32] = [](IROp& o) { o.Set(std::max({o.U32(0), o.U32(1), o.U32(2)})); };
  table[op::v_max3_i32] = [](IROp& o) { o.Set(std::max({o.S32(0), o.S32(1), o.S32(2)})); };
  table[op::v_min3_u32] = [](IROp& o) { o.Set(std::min({o.U32(0), o.U32(1), o.U32(2)})); };
  table[op::v_min3_i32] = [](IROp& o) { o.Set(std::min({o.S32(0), o.S32(1), o.S32(2)})); };
  table[op::v_cmp_u32] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.U32(0), o.U32(1))); };
  // Both destinations get the same result, which is worked out once before either is set.
  table[op::v_cmpx_u32] = [](IROp& o) {
    const bool stays = Compare(o.inst.cond, o.U32(0), o.U32(1));
    o.SetBit(stays, 0);
    o.SetBit(stays, 1);
  };
  table[op::v_cmp_i32] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.S32(0), o.S32(1))); };
  table[op::v_cmp_u64] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.U64(0), o.U64(1))); };
  table[op::v_cmp_i64] = [](IROp& o) { o.SetBit(Compare(o.inst.cond, o.S64(0), o.S64(1))); };
  // The explicit type cuts both sources to their low halves before they are compared. As int16_t,
  // 0x1ffff counts as -1.
  table[op::v_cmp_u16] = [](IROp& o) { o.SetBit(Compare<uint16_t>(o.inst.cond, o.U32(0), o.U32(1))); };
  table[op::v_cmp_i16] = [](IROp& o) { o.SetBit(Compare<int16_t>(o.inst.cond, o.U32(0), o.U32(1))); };
  // Sources 0 and 1 are only compared; what is handed back is source 2 or 3, with its bits
  // unchanged.
  table[op::s_cmpsel_u32] = [](IROp& o) { o.Set(o.U32(Compare(o.inst.cond, o.U32(0), o.U32(1)) ? 2 : 3)); };
  table[op::s_cmpsel_i32] = [](IROp& o) { o.Set(o.U32(Compare(o.inst.cond, o.S32(0), o.S32(1)) ? 2 : 3)); };
}

void AddLogic(IROpTable& table) {
  table[op::v_and_b32] = table[op::s_and_b32] = [](IROp& o) { o.Set(o.U32(0) & o.U32(1)); };
  table[op::v_or_b32] = table[op::s_or_b32] = [](IROp& o) { o.Set(o.U32(0) | o.U32(1)); };
  table[op::v_xor_b32] = table[op::s_xor_b32] = [](IROp& o) { o.Set(o.U32(0) ^ o.U32(1)); };
  table[op::v_not_b32] = table[op::s_not_b32] = [](IROp& o) { o.Set(~o.U32(0)); };
  // In the n2 forms only the second source is inverted, while nand, nor and xnor invert the
  // result.
  table[op::s_andn2_b32] = [](IROp& o) { o.Set(o.U32(0) & ~o.U32(1)); };
  table[op::s_orn2_b32] = [](IROp& o) { o.Set(o.U32(0) | ~o.U32(1)); };
  table[op::s_nand_b32] = [](IROp& o) { o.Set(~(o.U32(0) & o.U32(1))); };
  table[op::s_nor_b32] = [](IROp& o) { o.Set(~(o.U32(0) | o.U32(1))); };
  table[op::s_xnor_b32] = [](IROp& o) { o.Set(~(o.U32(0) ^ o.U32(1))); };
  table[op::s_and_b64] = [](IROp& o) { o.Set(o.U64(0) & o.U64(1)); };
  table[op::s_or_b64] = [](IROp& o) { o.Set(o.U64(0) | o.U64(1)); };
  table[op::s_xor_b64] = [](IROp& o) { o.Set(o.U64(0) ^ o.U64(1)); };
  table[op::s_not_b64] = [](IROp& o) { o.Set(~o.U64(0)); };
  table[op::s_andn2_b64] = [](IROp& o) { o.Set(o.U64(0) & ~o.U64(1)); };
  table[op::s_orn2_b64] = [](IROp& o) { o.Set(o.U64(0) | ~o.U64(1)); };
  table[op::s_nand_b64] = [](IROp& o) { o.Set(~(o.U64(0) & o.U64(1))); };
  table[op::s_nor_b64] = [](IROp& o) { o.Set(~(o.U64(0) | o.U64(1))); };
  table[op::s_xnor_b64] = [](IROp& o) { o.Set(~(o.U64(0) ^ o.U64(1))); };
}

// Counts are masked to the width of the shifted value, so shifting a dword by 33 shifts it by 1.
// This also keeps C++ from undefined shifts. Reading source 0 as S32 or S64 is what makes the ashr
// forms copy the sign.
void AddShifts(IROpTable& table) {
  table[op::v_lshl_b32] = table[op::s_lshl_b32] = [](IROp& o) { o.Set(o.U32(0) << (o.U32(1) & 31)); };
  table[op::v_lshr_b32] = table[op::s_lshr_b32] = [](IROp& o) { o.Set(o.U32(0) >> (o.U32(1) & 31)); };
  table[op::v_ashr_i32] = table[op::s_ashr_i32] = [](IROp& o) { o.Set(o.S32(0) >> (o.U32(1) & 31)); };
  table[op::v_lshl_b64] = table[op::s_lshl_b64] = [](IROp& o) { o.Set(o.U64(0) << (o.U32(1) & 63)); };
  table[op::v_lshr_b64] = table[op::s_lshr_b64] = [](IROp& o) { o.Set(o.U64(0) >> (o.U32(1) & 63)); };
  table[op::v_ashr_i64] = table[op::s_ashr_i64] = [](IROp& o) { o.Set(o.S64(0) >> (o.U32(1) & 63)); };
  // Source 0 is the upper half. With 0x11223344, 0x55667788 and a shift of 8 the result is
  // 0x44556677.
  table[op::v_alignbit_b32] = [](IROp& o) {
    const uint64_t both = uint64_t{o.U32(0)} << 32 | o.U32(1);
    o.Set(static_cast<uint32_t>(both >> (o.U32(2) & 31)));
  };
  table[op::v_alignbyte_b32] = [](IROp& o) {
    const uint64_t both = uint64_t{o.U32(0)} << 32 | o.U32(1);
    o.Set(static_cast<uint32_t>(both >> 8 * (o.U32(2) & 3)));
  };
}

// Each byte of the third source picks a byte of the other two, the sign of one of their shorts, 0 or all
// ones.
void Permute(IROp& o) {
  // Choices 0 to 3 are the bytes of source 1, and 4 to 7 those of source 0.
  const uint64_t both = uint64_t{o.U32(0)} << 32 | o.U32(1);
  uint32_t result = 0;
  for (uint32_t from = 0; from < 32; from += 8) {
    const uint32_t choice = o.U32(2) >> from & 255;
    // Choices 8 to 11 repeat the top bit of a short: 9 looks at bit 31, the sign of source 1.
    // Choice 12 gives 0 and larger ones give 255, so 0x0c0c0c04 extends the lowest byte of source
    // 0 with zeros.
    const bool ones = choice > 12 || (choice >= 8 && choice < 12 && (both >> (16 * (choice - 8) + 15) & 1));
    result |= (choice < 8 ? static_cast<uint32_t>(both >> 8 * choice) & 255 : ones ? 255 : 0) << from;
  }
  o.Set(result);
}

void AddBits(IROpTable& table) {
  table[op::v_bfe_u32] = [](IROp& o) { o.Set(ExtractU(o.U32(0), o.U32(1), o.U32(2))); };
  table[op::v_bfe_i32] = [](IROp& o) { o.Set(ExtractS(o.U32(0), o.U32(1), o.U32(2))); };
  // The scalar forms take offset and width from one source, the width with more bits.
  table[op::s_bfe_u32] = [](IROp& o) {
    // The width lies in bits 16 to 22. Here 32 is a real width that takes the whole register,
    // unlike in ExtractU.
    o.Set(static_cast<uint32_t>(o.U32(0) >> (o.U32(1) & 31) & Ones(o.U32(1) >> 16 & 127)));
  };
  table[op::s_bfe_i32] = [](IROp& o) { o.Set(ExtractS(o.U32(0), o.U32(1), o.U32(1) >> 16)); };
  table[op::s_bfe_u64] = [](IROp& o) { o.Set(o.U64(0) >> (o.U32(1) & 63) & Ones(o.U32(1) >> 16 & 127)); };
  table[op::s_bfe_i64] = [](IROp& o) {
    // The sign is the top bit of the field's mask. Flipping it and then subtracting it extends the
    // field: for width 4 it is 8, so 15 becomes 7 - 8 = -1 and 3 becomes 11 - 8 = 3. Width 0 makes
    // both masks 0 and gives 0.
    const uint64_t field = Ones(o.U32(1) >> 16 & 127), sign = field ^ field >> 1;
    o.Set(((static_cast<uint64_t>(o.S64(0) >> (o.U32(1) & 63)) & field) ^ sign) - sign);
  };
  table[op::v_perm_b32] = Permute;
  // Source 0 is a mask: its ones take bits from source 1, its zeros from source 2.
  table[op::v_bfi_b32] = [](IROp& o) { o.Set((o.U32(0) & o.U32(1)) | (~o.U32(0) & o.U32(2))); };
  // Source 0 is the width and source 1 the position, so 4 and 8 give 0xf00.
  table[op::v_bfm_b32] = table[op::s_bfm_b32] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(Ones(o.U32(0) & 31) << (o.U32(1) & 31)));
  };
  table[op::v_bfrev_b32] = [](IROp& o) { o.Set(Reverse(o.U32(0))); };
  table[op::v_bcnt_u32_b32] = [](IROp& o) {
    o.Set(static_cast<uint32_t>(__builtin_popcount(o.U32(0))) + o.U32(1));
  };
  table[op::v_ffbh_u32] = [](IROp& o) { o.Set(FirstBit(o.U32(0))); };
  // The first bit that differs from the sign.
  table[op::v_ffbh_i32] = [](IROp& o) { o.Set(FirstBit(o.S32(0) < 0 ? ~o.U32(0) : o.U32(0))); };
  table[op::v_ffbl_b32] = table[op::s_ff1_i32_b32] = [](IROp& o) { o.Set(LastBit(o.U32(0))); };
  table[op::v_ffbl_b64] = table[op::s_ff1_i32_b64] = [](IROp& o) { o.Set(LastBit(o.U64(0))); };
  table[op::v_ffbh_u64] = table[op::s_flbit_i32_b64] = [](IROp& o) { o.Set(FirstBit64(o.U64(0))); };
  // Inverting a negative value turns its leading ones into zeros that can be counted: -2 becomes 1
  // and gives 63. Both 0 and -1 have no such bit and give -1.
  table[op::v_ffbh_i64] =
      table[op::s_flbit_i32_i64] = [](IROp& o) { o.Set(FirstBit64(o.S64(0) < 0 ? ~o.U64(0) : o.U64(0))); };
}

// The sum of how far apart the fields of two values are, of which the first `fields` count.
uint32_t SumOfDifferences(uint32_t a, uint32_t b, uint32_t bits, uint32_t fields) {
  // Dword fields can be further apart than an int32_t holds, hence the 64 bits. The fields
  // together must not exceed 32 bits, or the shift leaves the register.
  int64_t sum = 0;
  for (uint32_t from = 0; from < bits * fields; from += bits) {
    const uint64_t mask = Ones(bits);
    sum += std::abs(static_cast<int64_t>(a >> from & mask) - static_cast<int64_t>(b >> from & mask));
  }
  return static_cast<uint32_t>(sum);
}

void AddSumsOfDifferences(IROpTable& table) {
  table[op::v_sad_u32] = [](IROp& o) { o.Set(SumOfDifferences(o.U32(0), o.U32(1), 32, 1) + o.U32(2)); };
  table[op::v_sad_u16] = [](IROp& o) { o.Set(SumOfDifferences(o.U32(0), o.U32(1), 16, 2) + o.U32(2)); };
  table[op::v_sad_u8] = [](IROp& o) { o.Set(SumOfDifferences(o.U32(0), o.U32(1), 8, 4) + o.U32(2)); };
  // The sum moves to the upper half before the third source is added, so that one can keep another
  // sum in the lower half.
  table[op::v_sad_hi_u8] = [](IROp& o) {
    o.Set((SumOfDifferences(o.U32(0), o.U32(1), 8, 4) << 16) + o.U32(2));
  };
  // The mean of each byte, rounded up where the third source's byte is odd.
  table[op::v_lerp_u8] = [](IROp& o) {
    uint32_t result = 0;
    for (uint32_t from = 0; from < 32; from += 8) {
      // Bytes 3 and 4 give 4 with an odd third byte and 3 with an even one. The sum is at most
      // 511, so its half never spills into the next byte.
      const uint32_t sum = (o.U32(0) >> from & 255) + (o.U32(1) >> from & 255) + (o.U32(2) >> from & 1);
      result |= sum / 2 << from;
    }
    o.Set(result);
  };
}

}  // namespace

// No opcode is named in two of these functions, so their order is free.
void AddIntegerOps(IROpTable& table) {
  AddMoves(table);
  AddSums(table);
  AddProducts(table);
  AddChoices(table);
  AddLogic(table);
  AddShifts(table);
  AddBits(table);
  AddSumsOfDifferences(table);
}
