#pragma once
#include "sc/core/eval/integers.h"

// Half, single and double floats as patterns of bits. The host's floats are never used: its modes and its
// NaNs are not the chip's.
namespace sc::eval {

using FloatBits = uint64_t;

// A finite number on its way to a format: significand * 2^exponent. If it isn't exact, the significand is
// longer than the format's by two bits at least, and odd.
struct Unrounded {
  bool negative;
  int exponent;
  Uint128 significand;
};

// Classes of values, in the order of their bits in the mask of v_cmp_class.
enum class NumberState : uint8_t {
  SignallingNan,
  QuietNan,
  NegativeInfinity,
  NegativeNormal,
  NegativeDenormal,
  NegativeZero,
  Zero,
  Denormal,
  Normal,
  Infinity,
};

struct FloatFormat {
  int exponentBits;
  int fractionBits;

  constexpr uint32_t Bytes() const { return (1 + exponentBits + fractionBits) / 8; }
  constexpr int Bias() const { return (1 << (exponentBits - 1)) - 1; }
  constexpr int SpecialField() const { return (1 << exponentBits) - 1; }  // of infinities and NaNs

  // ---- constants ----

  constexpr FloatBits SignBit() const { return FloatBits{1} << (exponentBits + fractionBits); }
  constexpr FloatBits HiddenBit() const { return FloatBits{1} << fractionBits; }
  constexpr FloatBits QuietBit() const { return HiddenBit() >> 1; }
  constexpr FloatBits Zero(bool negative = false) const { return negative ? SignBit() : 0; }
  constexpr FloatBits PowerOfTwo(int exponent) const { return (Bias() + exponent) * HiddenBit(); }
  constexpr FloatBits One() const { return PowerOfTwo(0); }
  constexpr FloatBits Infinity(bool negative = false) const {
    return Zero(negative) | SpecialField() * HiddenBit();
  }
  constexpr FloatBits Largest(bool negative = false) const { return Infinity(negative) - 1; }
  // What an invalid operation gives when it has no NaN to pass on.
  constexpr FloatBits CanonicalNan() const { return Infinity(true) | QuietBit(); }

  // ---- parts ----

  constexpr bool IsNegative(FloatBits x) const { return x & SignBit(); }
  constexpr int Field(FloatBits x) const { return static_cast<int>(x >> fractionBits) & SpecialField(); }
  constexpr FloatBits Fraction(FloatBits x) const { return x & (HiddenBit() - 1); }
  constexpr FloatBits Abs(FloatBits x) const { return x & (SignBit() - 1); }
  constexpr FloatBits Negate(FloatBits x) const { return x ^ SignBit(); }

  // Of a finite value.
  constexpr Unrounded Unpack(FloatBits x) const {
    return {IsNegative(x), std::max(Field(x), 1) - Bias() - fractionBits,
            Fraction(x) | (Field(x) ? HiddenBit() : 0)};
  }
  // Of a finite value other than zero, with its leading one moved up to a bit.
  constexpr Unrounded UnpackAt(FloatBits x, int bit) const { return Normalize(Unpack(x), bit); }
  static constexpr Unrounded Normalize(const Unrounded& x, int bit) {
    const int shift = bit - TopBit(x.significand);
    return {x.negative, x.exponent - shift, x.significand << shift};
  }

  // ---- classes ----

  constexpr bool IsZero(FloatBits x) const { return Abs(x) == 0; }
  constexpr bool IsFinite(FloatBits x) const { return Abs(x) < Infinity(); }
  constexpr bool IsInfinite(FloatBits x) const { return Abs(x) == Infinity(); }
  constexpr bool IsNan(FloatBits x) const { return Abs(x) > Infinity(); }
  constexpr bool IsSNan(FloatBits x) const { return IsNan(x) && !(x & QuietBit()); }

  constexpr NumberState GetNumberState(FloatBits x) const {
    using State = NumberState;
    if (IsNan(x)) return IsSNan(x) ? State::SignallingNan : State::QuietNan;
    if (IsInfinite(x)) return IsNegative(x) ? State::NegativeInfinity : State::Infinity;
    if (IsZero(x)) return IsNegative(x) ? State::NegativeZero : State::Zero;
    if (Field(x) == 0) return IsNegative(x) ? State::NegativeDenormal : State::Denormal;
    return IsNegative(x) ? State::NegativeNormal : State::Normal;
  }

  // An integer that is ordered as the values are. Both zeros have the same, and a NaN's means nothing.
  constexpr int64_t Rank(FloatBits x) const {
    const auto magnitude = static_cast<int64_t>(Abs(x));
    return IsNegative(x) ? -magnitude : magnitude;
  }
};

inline constexpr FloatFormat kHalf = {5, 10};
inline constexpr FloatFormat kSingle = {8, 23};
inline constexpr FloatFormat kDouble = {11, 52};

constexpr FloatFormat FormatOfWidth(uint32_t bytes) {
  return bytes == 2 ? kHalf : bytes == 8 ? kDouble : kSingle;
}

}  // namespace sc::eval
