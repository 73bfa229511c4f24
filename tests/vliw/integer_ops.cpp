// Arithmetic on integers and bits.
#include <algorithm>

#include "vliw/lanes.h"

namespace vliw {

// Defines the integer and bit operations as functions of one lane and enters them in the tables
// for two and three operands. `addIntegerOperations` is the way in, and its helpers each fill a
// group of entries. Operands are u32 wherever the sign makes no difference, so that sums and
// products wrap around, and i32 where order, shifts or high halves depend on it. `byteDifferences`
// stands outside the unnamed namespace, so other files can use it too; 0x0105 and 0x0203 give 2 +
// 1 = 3.
uint32_t byteDifferences(uint32_t a, uint32_t b) {
  uint32_t sum = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const int difference = static_cast<int>(a >> shift & 255) - static_cast<int>(b >> shift & 255);
    sum += static_cast<uint32_t>(std::abs(difference));
  }
  return sum;
}

namespace {

using i32 = int32_t;
using u32 = uint32_t;
using i64 = int64_t;
using u64 = uint64_t;

// The shift to the left drops the top byte and brings bit 23 to the sign; the one back copies it
// down. 0x800000 gives -8388608.
constexpr i32 signExtend24(u32 x) { return static_cast<i32>(x << 8) >> 8; }
constexpr u32 low24(u32 x) { return x & 0xffffff; }
constexpr u32 high(u64 x) { return static_cast<u32>(x >> 32); }
constexpr u32 all(bool condition) { return condition ? ~0u : 0; }

u32 reverse(u32 x) {
  u32 result = 0;
  for (int i = 0; i < 32; ++i) result |= (x >> i & 1) << (31 - i);
  return result;
}

// A field that is sign-extended when T is signed.
template <class T>
u32 bitField(T value, u32 offset, u32 width) {
  // Only five bits of each count, so a width of 32 is the same as 0 and gives 0.
  offset &= 31;
  width &= 31;
  // Without this the last line would shift by 32, which is undefined.
  if (width == 0) return 0;
  // The field reaches the top bit or would pass it, so one shift is enough: offset 28 and width 8
  // give the top four bits.
  if (offset + width > 31) return static_cast<u32>(value >> offset);
  // Moves the field to the top, then down again, so that the second shift brings in zeros or the
  // sign. 0xf0 with offset 4 and width 4 becomes 0xf0000000, then 0xf if unsigned and 0xffffffff
  // if signed.
  return static_cast<u32>(static_cast<T>(static_cast<u32>(value) << (32 - offset - width)) >> (32 - width));
}

// Bits from the top down to the first that differs from the sign.
u32 firstFromTop(u32 x) { return x == 0 ? ~0u : static_cast<u32>(__builtin_clz(x)); }

void addProducts(Table2& t, Table3& t3) {
  // The low halves of signed and unsigned products are the same, so one function serves both.
  t[Op2::MULLO_INT] = t[Op2::MULLO_UINT] = lanes([](u32 a, u32 b) { return a * b; });
  t[Op2::MULHI_INT] = lanes([](i32 a, i32 b) { return high(static_cast<u64>(i64{a} * b)); });
  t[Op2::MULHI_UINT] = lanes([](u32 a, u32 b) { return high(u64{a} * b); });
  // 2^32 divided by a, rounded down: 3 gives 1431655765. For 1 the quotient needs 33 bits and is
  // limited to the largest word, which 0 gives as well.
  t[Op2::RCP_UINT] = t[Op2::RCP_UINT_TW] =
      lanes([](u32 a) { return a == 0 ? ~0u : static_cast<u32>(std::min((u64{1} << 32) / a, u64{~0u})); });
  t[Op2::MUL_UINT24] = lanes([](u32 a, u32 b) { return low24(a) * low24(b); });
  // The product has at most 48 bits, so this leaves its top 16.
  t[Op2::MULHI_UINT24] = lanes([](u32 a, u32 b) { return high(u64{low24(a)} * low24(b)); });
  t[Op2::MUL_INT24_GM] =
      lanes([](u32 a, u32 b) { return static_cast<u32>(i64{signExtend24(a)} * signExtend24(b)); });
  t[Op2::MULHI_INT24_GM] =
      lanes([](u32 a, u32 b) { return high(static_cast<u64>(i64{signExtend24(a)} * signExtend24(b))); });
  t3[Op3::MULADD_UINT24] = lanes([](u32 a, u32 b, u32 c) { return low24(a) * low24(b) + c; });
  // The addend has 24 bits here too, whereas MULADD_UINT24 adds all 32 of it.
  t3[Op3::MULADD_INT24_GM] = lanes([](u32 a, u32 b, u32 c) {
    return static_cast<u32>(i64{signExtend24(a)} * signExtend24(b) + signExtend24(c));
  });
}

void addSums(Table2& t) {
  t[Op2::ADD_INT] = lanes([](u32 a, u32 b) { return a + b; });
  t[Op2::SUB_INT] = lanes([](u32 a, u32 b) { return a - b; });
  // The carry as 1 or 0, not as a mask. ~b is the most that can be added to b without overflow, so
  // 0xffffffff and 1 give 1.
  t[Op2::ADDC_UINT] = lanes([](u32 a, u32 b) -> u32 { return a > ~b; });
  t[Op2::SUBB_UINT] = lanes([](u32 a, u32 b) -> u32 { return b > a; });
  t[Op2::MAX_INT] = lanes([](i32 a, i32 b) { return std::max(a, b); });
  t[Op2::MIN_INT] = lanes([](i32 a, i32 b) { return std::min(a, b); });
  t[Op2::MAX_UINT] = lanes([](u32 a, u32 b) { return std::max(a, b); });
  t[Op2::MIN_UINT] = lanes([](u32 a, u32 b) { return std::min(a, b); });
}

void addBits(Table2& t, Table3& t3) {
  t[Op2::MOV] = lanes([](u32 a) { return a; });
  t[Op2::AND_INT] = lanes([](u32 a, u32 b) { return a & b; });
  t[Op2::OR_INT] = lanes([](u32 a, u32 b) { return a | b; });
  t[Op2::XOR_INT] = lanes([](u32 a, u32 b) { return a ^ b; });
  t[Op2::BCNT_INT] = lanes([](u32 a) { return static_cast<u32>(__builtin_popcount(a)); });
  t[Op2::NOT_INT] = lanes([](u32 a) { return ~a; });
  // The count is taken modulo 32, here and in the next two: a shift by 33 is one by 1.
  t[Op2::ASHR] = lanes([](i32 a, u32 b) { return a >> (b & 31); });
  t[Op2::LSHR] = lanes([](u32 a, u32 b) { return a >> (b & 31); });
  t[Op2::LSHL] = lanes([](u32 a, u32 b) { return a << (b & 31); });
  t[Op2::BFREV_INT] = lanes([](u32 a) { return reverse(a); });
  t[Op2::BCNT_INT] = lanes([](u32 a) { return static_cast<u32>(__builtin_popcount(a)); });
  t[Op2::FFBH_UINT] = lanes([](u32 a) { return firstFromTop(a); });
  // Inverting a negative number turns its leading ones into zeros: -8 becomes 7 and gives 29. Both
  // 0 and -1 have no bit that differs from the sign, and give ~0.
  t[Op2::FFBH_INT] = lanes([](i32 a) { return firstFromTop(static_cast<u32>(a < 0 ? ~a : a)); });
  t[Op2::FFBL_INT] = lanes([](u32 a) { return a == 0 ? ~0u : static_cast<u32>(__builtin_ctz(a)); });
  // a is the width and b the offset: 4 and 8 give 0xf00. A width of 32 counts as 0 and gives an
  // empty mask.
  t[Op2::BFM_INT] = lanes([](u32 a, u32 b) { return ((1u << (a & 31)) - 1) << (b & 31); });
  t3[Op3::BFE_UINT] = lanes([](u32 a, u32 b, u32 c) { return bitField(a, b, c); });
  t3[Op3::BFE_INT] = lanes([](i32 a, u32 b, u32 c) { return bitField(a, b, c); });
  // a is the mask: b supplies the bits where it is set and c the others.
  t3[Op3::BFI_INT] = lanes([](u32 a, u32 b, u32 c) { return (a & b) | (~a & c); });
  // Takes 32 bits out of the pair with a on top: 1 and 0 shifted by 4 give 0x10000000, and a shift
  // of 0 gives b.
  t3[Op3::BIT_ALIGN_INT] =
      lanes([](u32 a, u32 b, u32 c) { return static_cast<u32>((u64{a} << 32 | b) >> (c & 31)); });
  t3[Op3::BYTE_ALIGN_INT] =
      lanes([](u32 a, u32 b, u32 c) { return static_cast<u32>((u64{a} << 32 | b) >> 8 * (c & 3)); });
  t3[Op3::SAD_ACCUM_UINT] = lanes([](u32 a, u32 b, u32 c) { return byteDifferences(a, b) + c; });
  // The sum is at most 4 * 255 = 1020, so nothing is lost when it moves to the upper half.
  t3[Op3::SAD_ACCUM_HI_UINT] = lanes([](u32 a, u32 b, u32 c) { return (byteDifferences(a, b) << 16) + c; });
  t3[Op3::LERP_UINT] = lanes([](u32 a, u32 b, u32 c) {
    u32 result = 0;
    for (int shift = 0; shift < 32; shift += 8)
      result |= ((a >> shift & 255) + (b >> shift & 255) + (c >> shift & 1)) >> 1 << shift;
    return result;
  });
}

void addChoices(Table2& t, Table3& t3) {
  t[Op2::SETE_INT] = lanes([](u32 a, u32 b) { return all(a == b); });
  t[Op2::SETNE_INT] = lanes([](u32 a, u32 b) { return all(a != b); });
  // The parameter types make the difference from SETGT_UINT: 0xffffffff is -1 here and the largest
  // number there.
  t[Op2::SETGT_INT] = lanes([](i32 a, i32 b) { return all(a > b); });
  t[Op2::SETGE_INT] = lanes([](i32 a, i32 b) { return all(a >= b); });
  t[Op2::SETGT_UINT] = lanes([](u32 a, u32 b) { return all(a > b); });
  t[Op2::SETGE_UINT] = lanes([](u32 a, u32 b) { return all(a >= b); });
  t3[Op3::CNDE_INT] = lanes([](u32 a, u32 b, u32 c) { return a == 0 ? b : c; });
  t3[Op3::CNDGT_INT] = lanes([](i32 a, u32 b, u32 c) { return a > 0 ? b : c; });
  t3[Op3::CNDGE_INT] = lanes([](i32 a, u32 b, u32 c) { return a >= 0 ? b : c; });
}

}  // namespace

void addIntegerOperations(Table2& two, Table3& three) {
  addProducts(two, three);
  addSums(two);
  addBits(two, three);
  addChoices(two, three);
}

}  // namespace vliw
