#pragma once
#include <cmath>

#include "ilc/opt/values/value.h"

namespace ilc {

// Between which numbers a value lies, both included, when it is read as a float. A NaN lies nowhere, and
// zeros have no sign: only who minds neither may ask.
struct FloatRange {
  float least = -INFINITY;
  float most = INFINITY;

  FloatRange Absolute() const;
  FloatRange Negated() const { return {-most, -least}; }
  FloatRange Clamped() const;
  FloatRange Scaled(int shift) const { return {std::ldexp(least, shift), std::ldexp(most, shift)}; }

  friend FloatRange operator+(const FloatRange& a, const FloatRange& b);
  friend FloatRange operator*(const FloatRange& a, const FloatRange& b);
};
FloatRange Union(const FloatRange& a, const FloatRange& b);
FloatRange Larger(const FloatRange& a, const FloatRange& b);
FloatRange Smaller(const FloatRange& a, const FloatRange& b);

// What an operation gives for terms from these ranges, without clamp and shift.
FloatRange RangeOfResult(const Expression& e, const FloatRange (&in)[3]);

}  // namespace ilc
