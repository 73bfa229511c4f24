// Vector instructions on integers and bits.
#include <algorithm>

#include "lanes.h"

namespace wave {

namespace {

using i16 = int16_t;
using i32 = int32_t;
using i64 = int64_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;

// Moves bit 23 to the sign's place and back, dropping the upper byte: 0x800000 becomes -0x800000.
constexpr i32 signExtend24(u32 x) { return static_cast<i32>(x << 8) >> 8; }
constexpr u32 low24(u32 x) { return x & 0xFFFFFF; }
constexpr u32 distance(u32 a, u32 b) { return a > b ? a - b : b - a; }

// Swaps neighbouring bits, then pairs, then halves of bytes, and at last the bytes. 1 goes through
// 2, 8 and 0x80 to 0x80000000.
u32 reverse(u32 x) {
  x = (x >> 1 & 0x55555555) | (x & 0x55555555) << 1;
  x = (x >> 2 & 0x33333333) | (x & 0x33333333) << 2;
  x = (x >> 4 & 0x0F0F0F0F) | (x & 0x0F0F0F0F) << 4;
  return __builtin_bswap32(x);
}

// A field that is sign-extended when T is signed.
template <class T>
u32 bitField(T value, u32 offset, u32 width) {
  offset &= 31;
  width &= 31;
  if (width == 0) return 0;
  // A field that reaches the top needs no cutting, and the shift below would be by a negative
  // count if it reached beyond. Offset 28 and width 8 give the upper four bits.
  if (offset + width > 31) return static_cast<u32>(value >> offset);
  // The field goes to the top so that the shift back fills in its sign. From 0xF0, offset 4 and
  // width 4 give 0xF0000000 and then -1 for a signed T, 15 for an unsigned one.
  T atTop = static_cast<T>(static_cast<u32>(value) << (32 - offset - width));
  return static_cast<u32>(atTop >> (32 - width));
}

// Limits c to the range between a and b: for 5, 1 and 3 the range is 1 to 5, and 3 stays.
template <class T>
T median(T a, T b, T c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// Sum of the bytes' absolute differences. A masked one leaves out the reference's zero bytes.
u32 byteDifferences(u32 a, u32 reference, bool masked) {
  // At most 4 * 255 = 1020, so callers have room to add to it.
  u32 sum = 0;
  for (unsigned shift = 0; shift < 32; shift += 8) {
    u32 r = reference >> shift & 0xFF;
    if (r || !masked) sum += distance(a >> shift & 0xFF, r);
  }
  return sum;
}

// The sum must come in 64 bits, as the bits above 32 are what shows an overflow. Without clamp
// they are dropped.
u32 saturated(u64 sum, bool clamp) { return clamp && sum >> 32 ? ~0u : static_cast<u32>(sum); }
u16 saturated16(i64 value, i64 low, i64 high, bool clamp) {
  return static_cast<u16>(clamp ? std::clamp(value, low, high) : value);
}

// Four sums of a window that moves by a byte, each added to 16 bits of the accumulator.
u64 quadDifferences(u64 window, u32 reference, u64 accumulator, bool masked, bool clamp) {
  u64 result = 0;
  for (unsigned k = 0; k < 4; ++k) {
    // Sum k compares bytes k to k + 3 of the window, so its last byte is never used.
    u32 sum = byteDifferences(static_cast<u32>(window >> 8 * k), reference, masked);
    sum += accumulator >> 16 * k & 0xFFFF;
    // Each sum must fit its 16 bits, or it would spill into the next one. 1020 + 65000 becomes
    // 65535 with clamp and 484 without.
    result |= u64{clamp ? std::min(sum, 0xFFFFu) : sum & 0xFFFF} << 16 * k;
  }
  return result;
}

// Each byte of the selector makes one byte of the result. 0 to 7 pick a byte, low's first; 8 to 11
// spread bit 15, 31, 47 or 63 over the whole byte; 12 gives 0 and anything higher 0xFF.
u32 permuteBytes(u32 high, u32 low, u32 selector) {
  u64 bytes = u64{high} << 32 | low;
  u32 result = 0;
  for (unsigned k = 0; k < 4; ++k) {
    u32 choice = selector >> 8 * k & 0xFF;
    u32 byte = 0xFF;
    if (choice < 8) byte = bytes >> 8 * choice & 0xFF;
    if (choice >= 8 && choice < 12) byte = bytes >> (16 * (choice - 8) + 15) & 1 ? 0xFF : 0;
    if (choice == 12) byte = 0;
    result |= byte << 8 * k;
  }
  return result;
}

// The carry is reported whether or not the sum is clamped. 0xFFFFFFFF + 0 with a carry gives 0, or
// 0xFFFFFFFF with clamp, and a carry out both times.
Marked<u32> sum(u32 a, u32 b, bool carry, const Modes& m) {
  u64 exact = u64{a} + b + carry;
  return {saturated(exact, m.clamp), exact >> 32 != 0};
}
Marked<u32> difference(u32 a, u32 b, bool borrow, const Modes& m) {
  // Compared in 64 bits, since b + borrow would wrap to 0 for the largest b and hide the borrow.
  bool below = u64{a} < u64{b} + borrow;
  return {m.clamp && below ? 0 : a - b - borrow, below};
}

void addSums(Table& t) {
  auto add = lanes([](u32 a, u32 b, const Modes& m) { return sum(a, b, false, m); });
  auto sub = lanes([](u32 a, u32 b, const Modes& m) { return difference(a, b, false, m); });
  auto subrev = lanes([](u32 a, u32 b, const Modes& m) { return difference(b, a, false, m); });
  for (const char* type : {"i32", "u32"}) {  // one operation under its older and its newer name
    t[std::string("v_add_") + type] = add;
    t[std::string("v_sub_") + type] = sub;
    t[std::string("v_subrev_") + type] = subrev;
  }
  t["v_addc_u32"] = lanes([](u32 a, u32 b, Bit c, const Modes& m) { return sum(a, b, c.set, m); });
  t["v_subb_u32"] = lanes([](u32 a, u32 b, Bit c, const Modes& m) { return difference(a, b, c.set, m); });
  t["v_subbrev_u32"] = lanes([](u32 a, u32 b, Bit c, const Modes& m) { return difference(b, a, c.set, m); });

  // 16-bit operands are widened to int, so sums and differences reach saturated16 exact: 0xFFFF +
  // 1 is 65536, which clamps to 0xFFFF or wraps to 0. Below, 1 - 2 is -1, which clamps to 0.
  t["v_add_u16"] = lanes([](u16 a, u16 b, const Modes& m) { return saturated16(a + b, 0, 0xFFFF, m.clamp); });
  t["v_sub_u16"] = lanes([](u16 a, u16 b, const Modes& m) { return saturated16(a - b, 0, 0xFFFF, m.clamp); });
  t["v_subrev_u16"] =
      lanes([](u16 a, u16 b, const Modes& m) { return saturated16(b - a, 0, 0xFFFF, m.clamp); });
}

void addProducts(Table& t) {
  // The low half of a product is the same for signed and unsigned factors, so one operation serves
  // both names.
  auto low = lanes([](u32 a, u32 b) { return a * b; });
  t["v_mul_lo_u32"] = t["v_mul_lo_i32"] = low;
  t["v_mul_hi_u32"] = lanes([](u32 a, u32 b) { return static_cast<u32>(u64{a} * b >> 32); });
  t["v_mul_hi_i32"] = lanes([](i32 a, i32 b) { return static_cast<i32>(i64{a} * b >> 32); });
  // Widened to unsigned on purpose: as int, 0xFFFF * 0xFFFF would overflow, which C++ leaves
  // undefined.
  t["v_mul_lo_u16"] = lanes([](u16 a, u16 b) { return static_cast<u16>(u32{a} * b); });

  t["v_mul_i32_i24"] =
      lanes([](u32 a, u32 b) { return static_cast<u32>(i64{signExtend24(a)} * signExtend24(b)); });
  // The product has at most 48 bits, so the upper half is mostly sign: -1 times 1 gives
  // 0xFFFFFFFF.
  t["v_mul_hi_i32_i24"] =
      lanes([](u32 a, u32 b) { return static_cast<u32>(i64{signExtend24(a)} * signExtend24(b) >> 32); });
  t["v_mul_u32_u24"] = lanes([](u32 a, u32 b) { return low24(a) * low24(b); });
  t["v_mul_hi_u32_u24"] =
      lanes([](u32 a, u32 b) { return static_cast<u32>(u64{low24(a)} * low24(b) >> 32); });
  t["v_mad_i32_i24"] =
      lanes([](u32 a, u32 b, u32 c) { return static_cast<u32>(i64{signExtend24(a)} * signExtend24(b)) + c; });
  t["v_mad_u32_u24"] = lanes([](u32 a, u32 b, u32 c) { return low24(a) * low24(b) + c; });

  // Calculated in 64 bits, because 65535 * 65535 + 65535 is more than an int holds.
  t["v_mad_u16"] = lanes(
      [](u16 a, u16 b, u16 c, const Modes& m) { return saturated16(i64{a} * b + c, 0, 0xFFFF, m.clamp); });
  t["v_mad_i16"] = lanes([](i16 a, i16 b, i16 c, const Modes& m) {
    return saturated16(i64{a} * b + c, -0x8000, 0x7FFF, m.clamp);
  });
  t["v_mad_u64_u32"] = lanes([](u32 a, u32 b, u64 c) {
    u64 product = u64{a} * b;
    // The product alone always fits, so only adding c can wrap, and then the sum is below the
    // product.
    return Marked<u64>{product + c, product + c < product};
  });
  t["v_mad_i64_i32"] = lanes([](i32 a, i32 b, i64 c) {
    i64 result = 0;
    // The builtin gives the wrapped sum along with the flag, where a plain signed addition that
    // overflows would be undefined.
    bool overflows = __builtin_add_overflow(i64{a} * b, c, &result);
    return Marked<i64>{result, overflows};
  });
}

// Counts are cut to the operand's width, as C++ doesn't define longer shifts: 33 shifts 32 bits by
// 1. The names with rev take the count first.
void addShifts(Table& t) {
  t["v_lshl_b32"] = lanes([](u32 a, u32 b) { return a << (b & 31); });
  t["v_lshr_b32"] = lanes([](u32 a, u32 b) { return a >> (b & 31); });
  t["v_ashr_i32"] = lanes([](i32 a, u32 b) { return a >> (b & 31); });
  t["v_lshlrev_b32"] = lanes([](u32 a, u32 b) { return b << (a & 31); });
  t["v_lshrrev_b32"] = lanes([](u32 a, u32 b) { return b >> (a & 31); });
  t["v_ashrrev_i32"] = lanes([](u32 a, i32 b) { return b >> (a & 31); });

  t["v_lshl_b64"] = lanes([](u64 a, u32 b) { return a << (b & 63); });
  t["v_lshr_b64"] = lanes([](u64 a, u32 b) { return a >> (b & 63); });
  t["v_ashr_i64"] = lanes([](i64 a, u32 b) { return a >> (b & 63); });
  t["v_lshlrev_b64"] = lanes([](u32 a, u64 b) { return b << (a & 63); });
  t["v_lshrrev_b64"] = lanes([](u32 a, u64 b) { return b >> (a & 63); });
  t["v_ashrrev_i64"] = lanes([](u32 a, i64 b) { return b >> (a & 63); });

  // The shift happens in int, and the cast drops what left the 16 bits.
  t["v_lshlrev_b16"] = lanes([](u16 a, u16 b) { return static_cast<u16>(b << (a & 15)); });
  t["v_lshrrev_b16"] = lanes([](u16 a, u16 b) { return static_cast<u16>(b >> (a & 15)); });
  t["v_ashrrev_i16"] = lanes([](u16 a, i16 b) { return static_cast<i16>(b >> (a & 15)); });

  // Takes 32 bits out of a and b joined, with a on top. For 0x11223344 and 0xAABBCCDD, a shift by
  // 8 gives 0x44AABBCC, and so does a count of 1 in v_alignbyte_b32.
  t["v_alignbit_b32"] =
      lanes([](u32 a, u32 b, u32 c) { return static_cast<u32>((u64{a} << 32 | b) >> (c & 31)); });
  t["v_alignbyte_b32"] =
      lanes([](u32 a, u32 b, u32 c) { return static_cast<u32>((u64{a} << 32 | b) >> 8 * (c & 3)); });
}

void addBits(Table& t) {
  t["v_and_b32"] = lanes([](u32 a, u32 b) { return a & b; });
  t["v_or_b32"] = lanes([](u32 a, u32 b) { return a | b; });
  t["v_xor_b32"] = lanes([](u32 a, u32 b) { return a ^ b; });
  t["v_not_b32"] = lanes([](u32 a) { return ~a; });
  // Each set bit of a takes b's bit, each clear one c's.
  t["v_bfi_b32"] = lanes([](u32 a, u32 b, u32 c) { return (a & b) | (~a & c); });
  // Width 4 and offset 8 give 0xF00. A width of 32 is cut to 0 and gives no bits at all.
  t["v_bfm_b32"] = lanes([](u32 a, u32 b) { return ((1u << (a & 31)) - 1) << (b & 31); });
  t["v_bfe_u32"] = lanes([](u32 a, u32 b, u32 c) { return bitField(a, b, c); });
  t["v_bfe_i32"] = lanes([](i32 a, u32 b, u32 c) { return bitField(a, b, c); });
  t["v_bfrev_b32"] = lanes([](u32 a) { return reverse(a); });
  t["v_perm_b32"] = lanes([](u32 a, u32 b, u32 c) { return permuteBytes(a, b, c); });

  t["v_bcnt_u32_b32"] = lanes([](u32 a, u32 b) { return static_cast<u32>(__builtin_popcount(a)) + b; });
  // Counts the bits of a that belong to lanes before this one; lane 5 looks at 0x1F. Lanes from 32
  // on count the whole low word, which also avoids a shift by 32 or more. With this result as b,
  // v_mbcnt_hi_u32_b32 adds the high word's share.
  t["v_mbcnt_lo_u32_b32"] = lanes([](u32 a, u32 b, Lane lane) {
    u32 below = lane.number < 32 ? (1u << lane.number) - 1 : ~0u;
    return static_cast<u32>(__builtin_popcount(a & below)) + b;
  });
  t["v_mbcnt_hi_u32_b32"] = lanes([](u32 a, u32 b, Lane lane) {
    u32 below = lane.number < 32 ? 0 : (1u << (lane.number - 32)) - 1;
    return static_cast<u32>(__builtin_popcount(a & below)) + b;
  });

  // The builtins have no result for zero, so it is answered with -1 here and in the two below.
  t["v_ffbl_b32"] = lanes([](u32 a) { return a ? __builtin_ctz(a) : -1; });
  // Counts from the top bit down, so 1 gives 31.
  t["v_ffbh_u32"] = lanes([](u32 a) { return a ? __builtin_clz(a) : -1; });
  t["v_ffbh_i32"] = lanes([](i32 a) {
    // Looks for the first bit that differs from the sign. A negative value is inverted for that:
    // -2 becomes 1 and gives 31, while 0 and -1 have no such bit.
    u32 changes = static_cast<u32>(a < 0 ? ~a : a);
    return changes ? __builtin_clz(changes) : -1;
  });
}

// T decides whether the comparison is signed, so it must agree with the type in the name.
template <class T>
void addOrder(Table& t, const std::string& type) {
  t["v_min_" + type] = lanes([](T a, T b) { return std::min(a, b); });
  t["v_max_" + type] = lanes([](T a, T b) { return std::max(a, b); });
  // The 16-bit types get only min and max.
  if (sizeof(T) < 4) return;
  t["v_min3_" + type] = lanes([](T a, T b, T c) { return std::min(a, std::min(b, c)); });
  t["v_max3_" + type] = lanes([](T a, T b, T c) { return std::max(a, std::max(b, c)); });
  t["v_med3_" + type] = lanes([](T a, T b, T c) { return median(a, b, c); });
}

void addDifferences(Table& t) {
  t["v_sad_u8"] = lanes([](u32 a, u32 b, u32 c, const Modes& m) {
    return saturated(u64{byteDifferences(a, b, false)} + c, m.clamp);
  });
  t["v_sad_hi_u8"] = lanes([](u32 a, u32 b, u32 c, const Modes& m) {
    // Widened before the shift, so that adding c can pass 32 bits and saturated still sees it.
    return saturated((u64{byteDifferences(a, b, false)} << 16) + c, m.clamp);
  });
  t["v_msad_u8"] = lanes([](u32 a, u32 b, u32 c, const Modes& m) {
    return saturated(u64{byteDifferences(a, b, true)} + c, m.clamp);
  });
  t["v_sad_u16"] = lanes([](u32 a, u32 b, u32 c, const Modes& m) {
    return saturated(u64{distance(a & 0xFFFF, b & 0xFFFF)} + distance(a >> 16, b >> 16) + c, m.clamp);
  });
  t["v_sad_u32"] =
      lanes([](u32 a, u32 b, u32 c, const Modes& m) { return saturated(u64{distance(a, b)} + c, m.clamp); });

  t["v_qsad_u8"] = t["v_qsad_pk_u16_u8"] =
      lanes([](u64 a, u32 b, u64 c, const Modes& m) { return quadDifferences(a, b, c, false, m.clamp); });
  t["v_mqsad_u8"] = t["v_mqsad_pk_u16_u8"] =
      lanes([](u64 a, u32 b, u64 c, const Modes& m) { return quadDifferences(a, b, c, true, m.clamp); });
  // Unlike the packed forms above, this one has four full accumulators of 32 bits, each saturated
  // by itself.
  t["v_mqsad_u32_u8"] = lanes([](u64 a, u32 b, Quad c, const Modes& m) {
    for (unsigned k = 0; k < 4; ++k)
      c.words[k] =
          saturated(u64{byteDifferences(static_cast<u32>(a >> 8 * k), b, true)} + c.words[k], m.clamp);
    return c;
  });
  // Averages byte by byte, with the lowest bit of c's byte deciding the rounding: 3 and 4 give 4
  // with it and 3 without. 255 + 255 + 1 halves to 255, so no byte spills into the next.
  t["v_lerp_u8"] = lanes([](u32 a, u32 b, u32 c) {
    u32 result = 0;
    for (unsigned shift = 0; shift < 32; shift += 8)
      result |= ((a >> shift & 0xFF) + (b >> shift & 0xFF) + (c >> shift & 1)) >> 1 << shift;
    return result;
  });
}

}  // namespace

// The groups fill different names, so their order doesn't matter.
void addIntegerOperations(Table& t) {
  addSums(t);
  addProducts(t);
  addShifts(t);
  addBits(t);
  addOrder<i32>(t, "i32");
  addOrder<u32>(t, "u32");
  addOrder<i16>(t, "i16");
  addOrder<u16>(t, "u16");
  addDifferences(t);
}

}  // namespace wave
