#pragma once
#include <algorithm>
#include <cstdint>

// What the scalar unit, the vector unit and the model of floats all do with integers. Where a width is given,
// it is in bits, and the value lies in the low end with zeros above it.
namespace sc::eval {

using Uint128 = unsigned __int128;

constexpr uint64_t LowBits(uint32_t width) { return width < 64 ? (uint64_t{1} << width) - 1 : ~uint64_t{0}; }

constexpr int64_t SignExtend(uint64_t x, uint32_t width) {
  return static_cast<int64_t>(x << (64 - width)) >> (64 - width);
}

// The number of the highest set bit; x is not zero.
constexpr int TopBit(Uint128 x) {
  const auto high = static_cast<uint64_t>(x >> 64);
  return high ? 127 - __builtin_clzll(high) : 63 - __builtin_clzll(static_cast<uint64_t>(x));
}

// Ones that are shifted out leave a one in bit 0, so that a later rounding knows of them.
constexpr Uint128 StickyShiftRight(Uint128 x, int count) {
  if (count >= 128) return x != 0;
  return x >> count | ((x >> count << count) != x);
}

constexpr uint32_t Pack(uint64_t low, uint64_t high) {
  return static_cast<uint32_t>((low & 0xffff) | (high & 0xffff) << 16);
}

// ---- searches ----

constexpr uint32_t kNoBit = 0xffffffff;

constexpr uint32_t CountOnes(uint64_t x) { return __builtin_popcountll(x); }
constexpr uint32_t FirstOneFromBottom(uint64_t x) { return x ? __builtin_ctzll(x) : kNoBit; }
constexpr uint32_t FirstOneFromTop(uint64_t x, uint32_t width) { return x ? width - 1 - TopBit(x) : kNoBit; }
constexpr uint32_t FirstUnlikeSign(uint64_t x, uint32_t width) {
  return FirstOneFromTop(SignExtend(x, width) < 0 ? x ^ LowBits(width) : x, width);
}

// ---- fields ----

constexpr uint64_t ReverseBits(uint64_t x, uint32_t width) {
  uint64_t reversed = 0;
  for (uint32_t i = 0; i < width; ++i) reversed = reversed << 1 | (x >> i & 1);
  return reversed;
}

constexpr uint64_t FieldMask(uint64_t size, uint64_t offset, uint32_t width) {
  return LowBits(static_cast<uint32_t>(size % width)) << offset % width;
}

// A field that would reach beyond the value ends with it.
constexpr uint64_t ExtractField(uint64_t x, uint32_t offset, uint32_t size, uint32_t width, bool isSigned) {
  size = std::min(size, width - offset);
  if (size == 0) return 0;
  return isSigned ? SignExtend(x >> offset, size) : x >> offset & LowBits(size);
}

// ---- division ----

// Nothing traps: what has no answer gets the end of the range on the dividend's side.
constexpr int32_t Divide(int32_t n, int32_t d) {
  if (d == 0) return n < 0 ? INT32_MIN : INT32_MAX;
  return n == INT32_MIN && d == -1 ? INT32_MAX : n / d;
}
constexpr int32_t Remainder(int32_t n, int32_t d) {
  if (d == 0) return Divide(n, d);
  return d == -1 ? 0 : n % d;
}
constexpr uint32_t Divide(uint32_t n, uint32_t d) { return d ? n / d : UINT32_MAX; }
constexpr uint32_t Remainder(uint32_t n, uint32_t d) { return d ? n % d : UINT32_MAX; }

}  // namespace sc::eval
