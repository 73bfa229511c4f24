// Rounding keeps the order of numbers, so the ends of a result's range are computed as the chip does it.
#include "ilc/opt/values/float_range.h"

#include <algorithm>

namespace ilc {
namespace {

constexpr FloatRange kFromZeroToOne = {0, 1}, kNotNegative = {0, INFINITY};

// Infinities of opposite sign add up to a NaN, and then nothing is known of that end or the other.
FloatRange Checked(float least, float most) {
  return std::isnan(least) || std::isnan(most) ? FloatRange() : FloatRange{least, most};
}

}  // namespace

// A range that spans zero comes closest to it at 0 itself: {-3, 2} gives {0, 3}, but {-3, -2}
// gives {2, 3}.
FloatRange FloatRange::Absolute() const {
  const float far = std::max(std::fabs(least), std::fabs(most));
  return least <= 0 && most >= 0 ? FloatRange{0, far}
                                 : FloatRange{std::min(std::fabs(least), std::fabs(most)), far};
}

FloatRange FloatRange::Clamped() const {
  return {std::clamp(least, 0.0f, 1.0f), std::clamp(most, 0.0f, 1.0f)};
}

FloatRange operator+(const FloatRange& a, const FloatRange& b) {
  return Checked(a.least + b.least, a.most + b.most);
}

FloatRange operator*(const FloatRange& a, const FloatRange& b) {
  // The ends are a NaN where 0 meets infinity. The signs may still tell something: {0, INFINITY}
  // times {0, 5} can't be negative.
  const float ends[] = {a.least * b.least, a.least * b.most, a.most * b.least, a.most * b.most};
  for (const float end : ends)
    if (std::isnan(end)) return a.least >= 0 && b.least >= 0 ? kNotNegative : FloatRange();
  return {*std::min_element(ends, ends + 4), *std::max_element(ends, ends + 4)};
}

FloatRange Union(const FloatRange& a, const FloatRange& b) {
  return {std::min(a.least, b.least), std::max(a.most, b.most)};
}
// Each end is the larger of the two: {0, 5} and {3, 4} give {3, 5}, since the result is at least
// 3.
FloatRange Larger(const FloatRange& a, const FloatRange& b) {
  return {std::max(a.least, b.least), std::max(a.most, b.most)};
}
FloatRange Smaller(const FloatRange& a, const FloatRange& b) {
  return {std::min(a.least, b.least), std::min(a.most, b.most)};
}

FloatRange RangeOfResult(const Expression& e, const FloatRange (&in)[3]) {
  // Both factors of a square move together, which the general product can't see: for x in {-3, 2}
  // it would give {-6, 9}, while the absolute range gives {0, 9}.
  const bool isSquare = e.in[0] == e.in[1];
  switch (e.op) {
    case IrMovFloat:
    case IrMov:
      return in[0];
    case IrAddFloat:
      return in[0] + in[1];
    case IrMulFloat:
    case IrMulIEEE:
      return isSquare ? in[0].Absolute() * in[0].Absolute() : in[0] * in[1];
    case IrMulAddFloat:
    case IrMulAddIEEE:
      return (isSquare ? in[0].Absolute() * in[0].Absolute() : in[0] * in[1]) + in[2];
    case IrMaxFloat:
    case IrMaxDx10:
      return Larger(in[0], in[1]);
    case IrMinFloat:
    case IrMinDx10:
      return Smaller(in[0], in[1]);
    case IrCndEFloat:
    case IrCndGTFloat:
    case IrCndGEFloat:
    case IrCndEInt:
    case IrCndGTInt:
    case IrCndGEInt:
      // The condition isn't looked at, so either value may come out.
      return Union(in[1], in[2]);
    case IrSetEFloat:
    case IrSetNEFloat:
    case IrSetGTFloat:
    case IrSetGEFloat:
    case IrFractFloat:
      // These comparisons give 0 or 1 as floats, unlike the integer truths of 0 and -1.
      return kFromZeroToOne;
    case IrUInt2F:
    case IrExp:
    case IrSqrt:
      return kNotNegative;
    case IrSin:
    case IrCos:
      return {-1, 1};
    default:
      return {};
  }
}

}  // namespace ilc
