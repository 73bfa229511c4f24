// Rounds exact values to a format or to integers, and converts with that.
#include <cstdlib>

#include "sc/core/eval/float_unit.h"

namespace sc::eval {

namespace {

bool RoundsAwayFromZero(RoundMode round, bool negative) {
  return round == (negative ? SCROUND_DOWN : SCROUND_UP);
}

// How many times 2^unit the magnitude of x is, as a whole number.
Uint128 RoundToUnit(const Unrounded& x, int unit, RoundMode round) {
  const int dropped = unit - x.exponent;
  if (dropped <= 0) return x.significand << -dropped;

  constexpr uint32_t kGuard = 2, kSticky = 1;
  const Uint128 extended = dropped == 1 ? x.significand << 1 : StickyShiftRight(x.significand, dropped - 2);
  const Uint128 kept = extended >> 2;
  const auto rest = static_cast<uint32_t>(extended) & (kGuard | kSticky);
  if (round == SCROUND_NEAREST) return kept + (rest > kGuard || (rest == kGuard && (kept & 1)));
  return kept + (rest != 0 && RoundsAwayFromZero(round, x.negative));
}

// The exponent of the leading one.
int Magnitude(const Unrounded& x) { return x.exponent + TopBit(x.significand); }

// Scaling by more makes no difference in any format.
constexpr int kLargestScale = 4096;

}  // namespace

// ---- modes ----

FloatUnit FloatUnit::Rounding(RoundMode round) const {
  return {*this, {round, modes_.keepsInputs, modes_.keepsResults, modes_.ieee}};
}

FloatUnit FloatUnit::KeepingInputs() const {
  return {*this, {modes_.round, true, modes_.keepsResults, modes_.ieee}};
}

FloatUnit FloatUnit::WithoutDenormals() const { return {*this, {modes_.round, false, false, modes_.ieee}}; }

// ---- to a format ----

FloatBits FloatUnit::Round(const Unrounded& x) const {
  if (x.significand == 0) return Zero(x.negative);
  const int field = std::max(Magnitude(x) + Bias(), 1);
  if (field >= SpecialField()) return Overflow(x.negative);

  // The hidden bit raises the exponent by one, and so does a carry: into the normal values, or to infinity.
  const auto significand =
      static_cast<FloatBits>(RoundToUnit(x, field - Bias() - fractionBits, modes_.round));
  const FloatBits rounded = (field - 1) * HiddenBit() + significand;
  if (!modes_.keepsResults && IsTiny(x, rounded)) return Zero(x.negative);
  return Zero(x.negative) | rounded;
}

// A value may have reached the smallest normal one only because denormals have fewer digits. Singles and
// doubles are flushed then; halves are not.
bool FloatUnit::IsTiny(const Unrounded& x, FloatBits rounded) const {
  if (rounded != HiddenBit() || Bytes() == 2) return rounded < HiddenBit();
  return RoundToUnit(x, -Bias() - fractionBits, modes_.round) < 2 * HiddenBit();
}

FloatBits FloatUnit::Overflow(bool negative) const {
  const bool isInfinite = modes_.round == SCROUND_NEAREST || RoundsAwayFromZero(modes_.round, negative);
  return isInfinite ? Infinity(negative) : Largest(negative);
}

FloatBits FloatUnit::Underflow(bool negative) const { return Round({negative, -kLargestScale, 1}); }

FloatBits FloatUnit::Convert(const FloatUnit& from, FloatBits x) const {
  x = from.Prepare(x);
  if (from.IsFinite(x)) return Round(from.Unpack(x));

  const FloatBits infinity = Infinity(from.IsNegative(x));
  const int longer = fractionBits - from.fractionBits;
  if (longer >= 0) return infinity | from.Fraction(x) << longer;
  // Without the quiet bit nothing might be left of a NaN's payload.
  return from.IsNan(x) ? infinity | QuietBit() | from.Fraction(x) >> -longer : infinity;
}

FloatBits FloatUnit::FromInteger(int64_t value, int exponent) const {
  return Round({value < 0, exponent, static_cast<Uint128>(std::abs(value))});
}

// ---- to integers ----

int64_t FloatUnit::ToInteger(FloatBits x, RoundMode round, int64_t lowest, int64_t highest) const {
  constexpr int kWidestInteger = 32;
  x = Prepare(x);
  if (IsNan(x)) return 0;
  if (IsInfinite(x) || Field(x) - Bias() >= kWidestInteger) return IsNegative(x) ? lowest : highest;
  const auto magnitude = static_cast<int64_t>(RoundToUnit(Unpack(x), 0, round));
  return std::clamp(IsNegative(x) ? -magnitude : magnitude, lowest, highest);
}

FloatBits FloatUnit::RoundToIntegral(FloatBits x, RoundMode round) const {
  x = Prepare(x);
  if (Abs(x) >= PowerOfTwo(fractionBits)) return x;
  return Round({IsNegative(x), 0, RoundToUnit(Unpack(x), 0, round)});
}

// ---- exponents ----

FloatUnit::Split FloatUnit::Frexp(FloatBits x) const {
  x = Prepare(x);
  if (IsZero(x) || (!IsFinite(x) && Bytes() == 2)) return {x, 0};
  if (!IsFinite(x)) return {IsNan(x) ? x : CanonicalNan(), -1};

  Unrounded mantissa = Unpack(x);
  const int exponent = Magnitude(mantissa) + 1;
  mantissa.exponent -= exponent;
  return {Round(mantissa), exponent};
}

FloatBits FloatUnit::Ldexp(FloatBits x, int32_t exponent) const {
  x = Prepare(x);
  if (!IsFinite(x)) return x;
  Unrounded scaled = Unpack(x);
  scaled.exponent += std::clamp(exponent, -kLargestScale, kLargestScale);
  return Round(scaled);
}

}  // namespace sc::eval
