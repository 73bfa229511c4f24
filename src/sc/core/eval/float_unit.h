#pragma once
#include "sc/core/eval/float_format.h"
#include "sc/core/eval/float_modes.h"

// The chip's arithmetic on one format, under the modes of one instruction. Operations take sources as they
// stand in registers, and flush and quiet them by themselves.
namespace sc::eval {

struct FloatModes {
  RoundMode round = SCROUND_NEAREST;
  bool keepsInputs = false;  // that are denormal; else they count as zeros
  bool keepsResults = false;
  bool ieee = false;  // signalling NaNs become quiet ones, and output modifiers do nothing
};

enum class Relation : uint8_t { Less, Equal, Greater, Unordered };

template <class T>
constexpr Relation Relate(T a, T b) {
  return a < b ? Relation::Less : a == b ? Relation::Equal : Relation::Greater;
}

class FloatUnit : public FloatFormat {
 public:
  FloatUnit(FloatFormat format, FloatModes modes) : FloatFormat(format), modes_(modes) {}

  // The same unit for operations that overrule a mode.
  FloatUnit Rounding(RoundMode round) const;
  FloatUnit KeepingInputs() const;
  FloatUnit WithoutDenormals() const;

  // ---- in and out: float_rounding.cpp ----

  FloatBits QuietNan(FloatBits x) const { return modes_.ieee && IsNan(x) ? x | QuietBit() : x; }
  // A source as operations see it.
  FloatBits Prepare(FloatBits x) const { return QuietNan(modes_.keepsInputs ? x : Flush(x)); }
  FloatBits FlushResult(FloatBits x) const { return modes_.keepsResults ? x : Flush(x); }

  // Every inexact operation ends here.
  FloatBits Round(const Unrounded& x) const;
  // What numbers become that are far too large, or far too small.
  FloatBits Overflow(bool negative) const;
  FloatBits Underflow(bool negative) const;

  FloatBits Convert(const FloatUnit& from, FloatBits x) const;
  FloatBits FromInteger(int64_t value, int exponent = 0) const;
  // Stops at the bounds, and makes 0 of a NaN.
  int64_t ToInteger(FloatBits x, RoundMode round, int64_t lowest, int64_t highest) const;
  FloatBits RoundToIntegral(FloatBits x, RoundMode round) const;

  struct Split {
    FloatBits mantissa;  // from 0.5 up to 1
    int exponent;
  };
  Split Frexp(FloatBits x) const;
  FloatBits Ldexp(FloatBits x, int32_t exponent) const;

  // ---- arithmetic: float_arithmetic.cpp ----

  // (x * y + z) * 2^scale, rounded once. The chip has no other way to add and to multiply.
  FloatBits Fma(FloatBits x, FloatBits y, FloatBits z, int scale = 0) const;
  FloatBits Add(FloatBits x, FloatBits y) const { return Fma(x, One(), y); }
  FloatBits Multiply(FloatBits x, FloatBits y) const;
  // Zero times anything is +0.
  FloatBits LegacyMultiply(FloatBits x, FloatBits y) const;
  FloatBits Fract(FloatBits x) const;
  // Rounded once, as their expansions do it.
  FloatBits Divide(FloatBits n, FloatBits d) const;
  FloatBits SquareRoot(FloatBits x) const;

  Relation Compare(FloatBits x, FloatBits y) const;
  // These choose a source and leave it unflushed. A number wins against a NaN, and -0 is below +0.
  FloatBits Min(FloatBits x, FloatBits y) const;
  FloatBits Max(FloatBits x, FloatBits y) const;
  FloatBits Median(FloatBits x, FloatBits y, FloatBits z) const;

  FloatBits ModifyOutput(FloatBits x, OutputModifier omod) const;
  // To the range from 0 to 1. A NaN becomes 0.
  FloatBits Clamp(FloatBits x) const { return IsNan(x) || IsNegative(x) ? Zero() : std::min(x, One()); }

 private:
  FloatBits Flush(FloatBits x) const { return Field(x) == 0 ? x & SignBit() : x; }
  bool IsTiny(const Unrounded& x, FloatBits rounded) const;
  Unrounded Sum(Unrounded a, Unrounded b) const;
  FloatBits ChooseByNan(FloatBits x, FloatBits y) const;

  FloatModes modes_;
};

}  // namespace sc::eval
