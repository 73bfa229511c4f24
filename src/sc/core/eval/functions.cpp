// Settles what functions make of zeros, infinities and NaNs, and leaves all else to the lookup unit.
#include "sc/core/eval/functions.h"

#include "sc/core/eval/lookup_functions.h"

namespace sc::eval {

// The functions of x settle special values first and send the rest through a lookup, whose
// unrounded result the unit then rounds. NaNs come back unchanged, so they are caught before any
// test of the sign. Clamped and Legacy take a finished result instead, and so also catch an
// infinity that came from rounding.
FloatBits Reciprocal(const FloatUnit& unit, FloatBits x) {
  if (unit.IsNan(x)) return x;
  if (unit.IsZero(x)) return unit.Infinity(unit.IsNegative(x));
  if (unit.IsInfinite(x)) return unit.Zero(unit.IsNegative(x));
  return unit.Round(LookUpReciprocal(unit, x));
}

FloatBits ReciprocalRoot(const FloatUnit& unit, FloatBits x) {
  // Zeros must leave before the sign test: -0 gives -infinity here, while -infinity falls through
  // and gives a NaN.
  if (unit.IsNan(x) || unit.IsZero(x) || x == unit.Infinity()) return Reciprocal(unit, x);
  return unit.IsNegative(x) ? unit.CanonicalNan() : unit.Round(LookUpReciprocalRoot(unit, x));
}

FloatBits Root(const FloatUnit& unit, FloatBits x) {
  if (unit.IsNan(x) || unit.IsZero(x) || x == unit.Infinity()) return x;
  return unit.IsNegative(x) ? unit.CanonicalNan() : unit.Round(LookUpRoot(unit, x));
}

FloatBits Power(const FloatUnit& unit, FloatBits x) {
  if (unit.IsNan(x) || x == unit.Infinity()) return x;
  if (unit.IsZero(x)) return unit.One();
  // Only -infinity is left for the first case. A finite x of 128 or more comes back from the
  // lookup as 2^1000, and rounding has to deal with that.
  return unit.IsInfinite(x) ? unit.Zero() : unit.Round(LookUpPower(unit, x));
}

FloatBits Logarithm(const FloatUnit& unit, FloatBits x) {
  if (unit.IsNan(x) || x == unit.Infinity()) return x;
  if (unit.IsZero(x)) return unit.Infinity(true);
  return unit.IsNegative(x) ? unit.CanonicalNan() : unit.Round(LookUpLogarithm(unit, x));
}

namespace {

FloatBits OfAngle(Unrounded (*function)(FloatFormat, FloatBits), const FloatUnit& unit, FloatBits x) {
  if (unit.IsNan(x)) return x;
  return unit.IsInfinite(x) ? unit.CanonicalNan() : unit.Round(function(unit, x));
}

}  // namespace

FloatBits Sine(const FloatUnit& unit, FloatBits x) { return OfAngle(Sin, unit, x); }
FloatBits Cosine(const FloatUnit& unit, FloatBits x) { return OfAngle(Cos, unit, x); }

FloatBits Clamped(const FloatUnit& unit, FloatBits result) {
  return unit.IsInfinite(result) ? unit.Largest(unit.IsNegative(result)) : result;
}

FloatBits Legacy(const FloatUnit& unit, FloatBits result) {
  // The sign survives: Reciprocal turns -0 into -infinity, and this makes it -0 again.
  return unit.IsInfinite(result) ? unit.Zero(unit.IsNegative(result)) : result;
}

}  // namespace sc::eval
