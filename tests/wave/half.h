#pragma once
#include <cstdint>

#include "support/bytes.h"

namespace wave {

// Codes of the MODE register.
enum class Rounding : uint8_t { NearestEven, Up, Down, Zero };

// A half-precision number's bits.
struct Half {
  uint16_t bits;
};

inline double toDouble(Half half) {
  uint64_t sign = uint64_t{half.bits & 0x8000u} << 48;
  uint64_t exponent = half.bits >> 10 & 0x1F, fraction = half.bits & 0x3FF;
  if (exponent == 0) {
    double magnitude = static_cast<double>(fraction) * 0x1p-24;
    return sign ? -magnitude : magnitude;
  }
  exponent = exponent == 31 ? 0x7FF : exponent + (1023 - 15);
  uint64_t bits = sign | exponent << 52 | fraction << 42;
  return kcl::loadAs<double>(&bits);
}

// Rounds once, from a value that is exact or whose last bit stands for all that was lost.
inline Half toHalf(double value, Rounding rounding, bool keepDenormals) {
  constexpr int smallestExponent = -14, fractionBits = 10;
  constexpr uint32_t infinity = 0x7C00, quietNan = 0x7E00;
  auto bits = kcl::loadAs<uint64_t>(&value);
  bool negative = bits >> 63;
  uint32_t sign = negative ? 0x8000 : 0;
  int field = static_cast<int>(bits >> 52 & 0x7FF);
  uint64_t fraction = bits & ((uint64_t{1} << 52) - 1);
  auto result = [&](uint32_t magnitude) { return Half{static_cast<uint16_t>(sign | magnitude)}; };
  if (field == 0x7FF) return result(fraction ? quietNan | static_cast<uint32_t>(fraction >> 42) : infinity);
  if (field == 0) return result(0);  // far below the smallest half, but for the rounding of exact zeros

  fraction |= uint64_t{1} << 52;
  int exponent = field - 1023;
  int unit = exponent < smallestExponent ? smallestExponent : exponent;
  int shift = 52 - fractionBits + unit - exponent;
  if (shift > 62) shift = 62;
  uint64_t kept = fraction >> shift, lost = fraction & ((uint64_t{1} << shift) - 1);
  uint64_t half = uint64_t{1} << (shift - 1);
  bool up = false;
  switch (rounding) {
    case Rounding::NearestEven:
      up = lost > half || (lost == half && (kept & 1));
      break;
    case Rounding::Up:
      up = lost && !negative;
      break;
    case Rounding::Down:
      up = lost && negative;
      break;
    case Rounding::Zero:
      break;
  }
  // The hidden bit raises the exponent by one, and so does a carry.
  auto magnitude =
      static_cast<uint32_t>((static_cast<uint64_t>(unit - smallestExponent) << fractionBits) + kept + up);
  if (magnitude >= infinity) {
    bool toInfinity =
        rounding == Rounding::NearestEven || rounding == (negative ? Rounding::Down : Rounding::Up);
    return result(toInfinity ? infinity : infinity - 1);
  }
  return result(magnitude < 0x400 && !keepDenormals ? 0 : magnitude);
}

}  // namespace wave
