// Sums, products, quotients and roots, each computed in 128 bits and rounded once; and the rules by which a
// minimum or maximum is chosen.
#include <utility>

#include "sc/core/eval/float_unit.h"

namespace sc::eval {

namespace {

// Where operands have their leading one while they are worked on. There is room for a carry above it, and
// below it for the product of two doubles.
constexpr int kLeadingBit = 125;

// Odd if it isn't exact.
Uint128 StickyRoot(Uint128 x) {
  Uint128 root = 0;
  for (Uint128 bit = Uint128{1} << 63; bit != 0; bit >>= 1)
    if ((root | bit) * (root | bit) <= x) root |= bit;
  return root | (root * root != x);
}

}  // namespace

// ---- the fused multiply-add ----

Unrounded FloatUnit::Sum(Unrounded a, Unrounded b) const {
  const Unrounded cancelled = {modes_.round == SCROUND_DOWN, 0, 0};
  if (a.significand == 0 && b.significand == 0) return a.negative == b.negative ? a : cancelled;
  if (a.significand == 0) return b;
  if (b.significand == 0) return a;

  a = Normalize(a, kLeadingBit);
  b = Normalize(b, kLeadingBit);
  if (std::pair(a.exponent, a.significand) < std::pair(b.exponent, b.significand)) std::swap(a, b);
  const Uint128 aligned = StickyShiftRight(b.significand, a.exponent - b.exponent);
  a.significand = a.negative == b.negative ? a.significand + aligned : a.significand - aligned;
  return a.significand != 0 ? a : cancelled;
}

FloatBits FloatUnit::Fma(FloatBits x, FloatBits y, FloatBits z, int scale) const {
  x = Prepare(x);
  y = Prepare(y);
  z = Prepare(z);
  if (IsNan(x)) return x;
  if (IsNan(y)) return y;
  const bool negative = IsNegative(x ^ y);
  if (IsInfinite(x) || IsInfinite(y)) {
    if (IsZero(x) || IsZero(y) || z == Infinity(!negative)) return CanonicalNan();
    return IsNan(z) ? z : Infinity(negative);
  }
  if (!IsFinite(z)) return z;

  const Unrounded a = Unpack(x), b = Unpack(y);
  Unrounded sum = Sum({negative, a.exponent + b.exponent, a.significand * b.significand}, Unpack(z));
  sum.exponent += scale;
  return Round(sum);
}

// Adds the zero that leaves both zeros as they are.
FloatBits FloatUnit::Multiply(FloatBits x, FloatBits y) const {
  return Fma(x, y, Zero(modes_.round != SCROUND_DOWN));
}

FloatBits FloatUnit::LegacyMultiply(FloatBits x, FloatBits y) const {
  return IsZero(Prepare(x)) || IsZero(Prepare(y)) ? Zero() : Multiply(x, y);
}

// Of a negative value close to an integer this may round up to 1. Only halves are kept below it.
FloatBits FloatUnit::Fract(FloatBits x) const {
  const FloatBits fraction = Add(x, Negate(RoundToIntegral(x, SCROUND_DOWN)));
  if (IsZero(fraction)) return Zero();
  return Bytes() == 2 && fraction == One() ? One() - 1 : fraction;
}

// The chip ignores the modifier for halves, and wherever it would have to be exact.
FloatBits FloatUnit::ModifyOutput(FloatBits x, OutputModifier omod) const {
  if (omod == SCOMOD_NONE || Bytes() == 2 || modes_.keepsResults || modes_.ieee) return x;
  return Field(x) == 0 ? Zero() : Multiply(x, PowerOfTwo(omod));
}

// ---- quotients and roots ----

FloatBits FloatUnit::Divide(FloatBits n, FloatBits d) const {
  n = Prepare(n);
  d = Prepare(d);
  if (IsNan(n)) return n;
  if (IsNan(d)) return d;
  if ((IsZero(n) && IsZero(d)) || (IsInfinite(n) && IsInfinite(d))) return CanonicalNan();
  const bool negative = IsNegative(n ^ d);
  if (IsZero(d) || IsInfinite(n)) return Infinity(negative);
  if (IsZero(n) || IsInfinite(d)) return Zero(negative);

  const Unrounded a = UnpackAt(n, kLeadingBit), b = Unpack(d);
  const bool isInexact = a.significand % b.significand != 0;
  return Round({negative, a.exponent - b.exponent, a.significand / b.significand | isInexact});
}

FloatBits FloatUnit::SquareRoot(FloatBits x) const {
  x = Prepare(x);
  if (IsNan(x) || IsZero(x) || x == Infinity()) return x;
  if (IsNegative(x)) return Abs(CanonicalNan());

  const Unrounded square = UnpackAt(x, kLeadingBit);
  const int odd = square.exponent & 1;
  return Round({false, (square.exponent - odd) / 2, StickyRoot(square.significand << odd)});
}

// ---- order ----

Relation FloatUnit::Compare(FloatBits x, FloatBits y) const {
  return IsNan(x) || IsNan(y) ? Relation::Unordered : Relate(Rank(Prepare(x)), Rank(Prepare(y)));
}

FloatBits FloatUnit::ChooseByNan(FloatBits x, FloatBits y) const {
  if (modes_.ieee && IsSNan(x)) return QuietNan(x);
  if (modes_.ieee && IsSNan(y)) return QuietNan(y);
  return IsNan(y) ? x : y;
}

FloatBits FloatUnit::Min(FloatBits x, FloatBits y) const {
  if (IsNan(x) || IsNan(y)) return ChooseByNan(x, y);
  if (IsNegative(x ^ y)) return IsNegative(x) ? x : y;
  return Compare(x, y) == Relation::Less ? x : y;
}

FloatBits FloatUnit::Max(FloatBits x, FloatBits y) const {
  if (IsNan(x) || IsNan(y)) return ChooseByNan(x, y);
  if (IsNegative(x ^ y)) return IsNegative(x) ? y : x;
  const Relation relation = Compare(x, y);
  return relation == Relation::Greater || (relation == Relation::Equal && !modes_.ieee) ? x : y;
}

FloatBits FloatUnit::Median(FloatBits x, FloatBits y, FloatBits z) const {
  if (IsNan(x) || IsNan(y) || IsNan(z)) return Min(Min(x, y), z);
  return Max(Min(x, y), Min(Max(x, y), z));
}

}  // namespace sc::eval
