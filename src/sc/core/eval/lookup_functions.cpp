// Reduces each function's argument to a row and an offset for the lookup unit, and gives the unit's result
// its sign and exponent.
#include "sc/core/eval/lookup_functions.h"

#include <cstdlib>
#include <iterator>

#include "sc/core/eval/lookup_unit.h"

namespace sc::eval {

namespace {

// clang-format off
//                                  signs                    shifts        alignments  squared, roundings
constexpr CubicSetup kRcp          = {kMinus, kPlus,  kMinus,  3, 3, 8, 13,  5, 5, 5,    17, true,  true};
constexpr CubicSetup kRsq          = {kMinus, kPlus,  kMinus,  3, 4, 9, 14,  6, 5, 5,    17, true,  true};
constexpr CubicSetup kSqrt         = {kPlus,  kMinus, kMinus,  3, 2, 8, 14,  5, 6, 5,    17, true,  true};
constexpr CubicSetup kExp2         = {kPlus,  kPlus,  kPlus,   0, 0, 0, 18,  5, 7, 7,    18, true,  true};
constexpr CubicSetup kSin          = {kPlus,  kMinus, kPlus,   3, 4, 9, 16,  6, 5, 7,    17, true,  true};
constexpr CubicSetup kCos          = {kMinus, kMinus, kMinus,  3, 4, 9, 16,  6, 5, 7,    17, true,  true};
constexpr CubicSetup kLog2         = {kPlus,  kMinus, kMinus,  0, 0, 0, 3,   3, 6, 6,    18, false, true};
constexpr CubicSetup kLog2AboveOne = {kPlus,  kMinus, kMinus,  0, 0, 0, 3,   0, 6, 6,    18, false, true};
constexpr CubicSetup kLog2BelowOne = {kPlus,  kPlus,  kPlus,   0, 0, 0, 3,   0, 7, 6,    18, false, false};
// clang-format on

constexpr int64_t kOne = int64_t{1} << kResultBits;

// ---- arguments ----

struct Interval {
  uint32_t index;
  uint32_t offset;
};

// One of 2^indexBits intervals, for a fraction with so many bits.
Interval IntervalOf(uint64_t fraction, int bits, int indexBits) {
  const auto leading = static_cast<uint32_t>((Uint128{fraction} << (indexBits + kOffsetBits)) >> bits);
  return {leading >> kOffsetBits, static_cast<uint32_t>(leading & LowBits(kOffsetBits))};
}

// A number as 1.fraction * 2^exponent, with a fraction as long as a double's.
struct Argument {
  Argument(FloatFormat format, FloatBits x) {
    const Unrounded normal = format.UnpackAt(x, kDouble.fractionBits);
    exponent = normal.exponent + kDouble.fractionBits;
    fraction = kDouble.Fraction(static_cast<uint64_t>(normal.significand));
  }

  Interval Among(int indexBits) const { return IntervalOf(fraction, kDouble.fractionBits, indexBits); }
  // The tables of roots span two powers of two; their first half is for odd exponents.
  Interval AmongRoots(int indexBits) const {
    const Interval within = Among(indexBits - 1);
    return {(exponent & 1 ? 0 : 1u << (indexBits - 1)) + within.index, within.offset};
  }

  int exponent;
  uint64_t fraction;
};

// The magnitude with so many bits behind the point. It has to fit.
Uint128 FixedPoint(FloatFormat format, FloatBits x, int bits) {
  const Unrounded value = format.Unpack(x);
  const int shift = value.exponent + bits;
  return shift >= 0 ? value.significand << shift : value.significand >> std::min(-shift, 127);
}

// ---- results ----

// 1.fraction * 2^exponent
Unrounded WithLeadingOne(int64_t fraction, int exponent, bool negative = false) {
  return {negative, exponent - kResultBits, static_cast<Uint128>(kOne + fraction)};
}

// Constant terms are cut off, not rounded. Doubles show that, and get half of a term's last bit for it.
int64_t Centring(FloatFormat format, bool applies) { return format.Bytes() == 8 && applies ? 1 << 13 : 0; }

// The fraction of twice a reciprocal or reciprocal root, of any argument but 1. Rows for 1 lack a leading
// one.
int64_t FallingFraction(FloatFormat format, const CubicSetup& params, Coefficients row, uint32_t index,
                        Offsets x) {
  const int64_t lost = row.c0 == 0 ? kOne : 0;
  const int64_t fraction = EvaluateCubic(params, row, x) + lost + Centring(format, index % 32 != 0);
  return std::max<int64_t>(fraction, 0);
}

// A double may lie so little above 1 that the unit sees no offset. Its result is below 1 all the same.
Unrounded FallingResult(int64_t fraction, int exponent, bool negative) {
  if (fraction < kOne) return WithLeadingOne(fraction, exponent - 1, negative);
  return {negative, exponent - kDouble.fractionBits - 1, LowBits(kDouble.fractionBits + 1)};
}

}  // namespace

// ---- reciprocals and roots ----

Unrounded LookUpReciprocal(FloatFormat format, FloatBits x) {
  const Argument argument(format, x);
  const bool negative = format.IsNegative(x);
  if (argument.fraction == 0) return {negative, -argument.exponent, 1};
  // Newton's method would never leave the power of two below this one reciprocal.
  if (argument.fraction == LowBits(kDouble.fractionBits))
    return {negative, -argument.exponent - 1 - kDouble.fractionBits, kDouble.HiddenBit() + 1};

  const auto [index, offset] = argument.Among(5);
  return FallingResult(FallingFraction(format, kRcp, kReciprocalRows[index], index, offset),
                       -argument.exponent, negative);
}

Unrounded LookUpReciprocalRoot(FloatFormat format, FloatBits x) {
  const Argument argument(format, x);
  const int exponent = -(argument.exponent >> 1);
  if (argument.fraction == 0 && argument.exponent % 2 == 0) return {false, exponent, 1};

  const auto [index, offset] = argument.AmongRoots(6);
  constexpr uint32_t kUnseenInLastInterval = 0x30;
  const uint32_t linear = format.Bytes() == 8 && index % 32 == 31 ? offset & ~kUnseenInLastInterval : offset;
  return FallingResult(
      FallingFraction(format, kRsq, kReciprocalRootRows[index], index, {linear, offset, offset}), exponent,
      false);
}

Unrounded LookUpRoot(FloatFormat format, FloatBits x) {
  const Argument argument(format, x);
  const int exponent = argument.exponent >> 1;
  if (argument.fraction == 0 && argument.exponent % 2 == 0) return {false, exponent, 1};

  const auto [index, offset] = argument.AmongRoots(5);
  return WithLeadingOne(EvaluateCubic(kSqrt, kRootRows[index], offset) + Centring(format, index % 16 != 15),
                        exponent);
}

// ---- powers and logarithms ----

Unrounded LookUpPower(FloatFormat format, FloatBits x) {
  constexpr int kBits = 29, kSmallestExponent = -24, kLargestExponent = 6;
  constexpr int kOutOfRange = 1000;
  const int exponent = Argument(format, x).exponent;
  if (exponent < kSmallestExponent) return {false, 0, 1};
  if (exponent > kLargestExponent) return {false, format.IsNegative(x) ? -kOutOfRange : kOutOfRange, 1};

  auto power = static_cast<int64_t>(FixedPoint(format, x, kBits));
  if (format.IsNegative(x)) power = power & LowBits(kBits) ? ~power : -power;
  const auto [index, offset] = IntervalOf(power & LowBits(kBits), kBits, 5);
  return WithLeadingOne(EvaluateCubic(kExp2, kExponentialRows[index], offset),
                        static_cast<int>(power >> kBits));
}

namespace {

// Small logarithms need more digits than the table has, so its intervals next to 1 are split. Each list goes
// through its interval upwards, in equal steps.
constexpr Coefficients kJustBelowOne[] = {{-100, 12102221, 12097323, 1044214},
                                          {0, 12102203, 12101979, 1017624}};
constexpr Coefficients kJustAboveOne[] = {{0, 12102203, 12102094, 1999052},
                                          {48, 12102186, 12097614, 1948887},
                                          {714, 12102072, 12084310, 1883467},
                                          {714, 12102072, 12084310, 1883467}};
constexpr Coefficients kSecondInterval[] = {{47667825, 11735468, 11378345, 1799077},
                                            {47667912, 11735350, 11363743, 1719989}};

template <size_t count>
const Coefficients& PartOf(const Coefficients (&parts)[count], uint32_t offset) {
  return parts[offset * count >> kOffsetBits];
}

// A single float fills only the upper bits of an offset; this is the last of them.
constexpr uint32_t kLogOffsetStep = 1 << 6;

// The logarithm has a scale of its own, and keeps nothing below the adder.
constexpr int kLogBits = 30;
int64_t LogSum(const CubicSetup& params, const Coefficients& row, const Offsets& x) {
  return EvaluateCubic(params, row, x) >> kBitsBelowAdder;
}

// The unit cuts a logarithm off behind a single float's digits, and may add one to the last.
Unrounded CutOff(bool negative, int64_t magnitude, int bits, bool addsOne) {
  if (magnitude == 0) return {false, 0, 0};
  const Unrounded whole =
      FloatFormat::Normalize({negative, -bits, static_cast<Uint128>(magnitude)}, 64 + kSingle.fractionBits);
  return {negative, whole.exponent + 64, (whole.significand >> 64) + addsOne};
}

// Leading zeros of the distance from 1 are shifted out, in fours, so that the terms keep their digits.
Unrounded LogNearOne(bool isBelow, uint32_t offset) {
  const uint32_t cube = isBelow ? (1u << kOffsetBits) - kLogOffsetStep - offset : offset;
  const uint32_t distance = isBelow ? cube + kLogOffsetStep : offset;
  const int zeros = std::min(FirstOneFromTop(cube, kOffsetBits) / 4 * 4, 16u);
  const Offsets x = {distance << zeros, distance << zeros / 2, cube};
  if (isBelow)
    return CutOff(true, LogSum(kLog2BelowOne, PartOf(kJustBelowOne, offset), x), kLogBits + 4 + zeros, true);
  return CutOff(false, LogSum(kLog2AboveOne, PartOf(kJustAboveOne, offset), x), kLogBits + 3 + zeros, true);
}

}  // namespace

Unrounded LookUpLogarithm(FloatFormat format, FloatBits x) {
  const Argument argument(format, x);
  const auto [index, offset] = argument.Among(5);
  if (argument.exponent == 0 && index == 0) return LogNearOne(false, offset);
  if (argument.exponent == -1 && index == 31 && offset != 0) return LogNearOne(true, offset);

  const Coefficients& row = index == 1 ? PartOf(kSecondInterval, offset) : kLogarithmRows[index];
  const int64_t logarithm = argument.exponent * (int64_t{1} << kLogBits) + LogSum(kLog2, row, offset);
  const bool negative = logarithm < 0;
  return CutOff(negative, negative ? ~logarithm : logarithm, kLogBits, negative);
}

// ---- angles ----

namespace {

constexpr int kTurnBits = 40;
constexpr uint64_t kQuarterTurn = uint64_t{1} << (kTurnBits - 2);
constexpr int kRadianBits = 29;
constexpr uint64_t kRadiansInTurn = 3373259426;  // 2 pi

// What is left of the magnitude without its full turns.
uint64_t TurnOf(FloatFormat format, FloatBits x) {
  if (format.Abs(x) >= format.PowerOfTwo(format.fractionBits)) return 0;
  return static_cast<uint64_t>(FixedPoint(format, x, kTurnBits)) & LowBits(kTurnBits);
}

// Below this many radians, 3 * 2^-13, an angle is its own sine.
bool IsSmall(uint64_t turn) {
  return Uint128{turn} * kRadiansInTurn < Uint128{3} << (kTurnBits + kRadianBits - 13);
}

// The tables end at an eighth of a turn: from the nearest quarter on, any sine is a sine or a cosine of
// theirs.
Unrounded SineOfTurn(uint64_t turn, bool negative) {
  const uint64_t quarter = (turn + kQuarterTurn / 2) / kQuarterTurn;
  const auto beyond = static_cast<int64_t>(turn - quarter * kQuarterTurn);
  const bool isCosine = quarter & 1;
  negative ^= (quarter & 2) != 0;
  if (beyond == 0) return {negative && isCosine, 0, isCosine};
  negative ^= !isCosine && beyond < 0;

  const Uint128 radians = static_cast<Uint128>(std::abs(beyond)) * kRadiansInTurn;
  if (!isCosine && IsSmall(std::abs(beyond))) return {negative, -kTurnBits - kRadianBits, radians};
  const auto [index, offset] = IntervalOf(static_cast<uint64_t>(radians >> kTurnBits), kRadianBits, 5);
  const int64_t value = isCosine ? EvaluateCubic(kCos, kCosineRows[index], offset)
                                 : EvaluateCubic(kSin, kSineRows[index], offset);
  return {negative, -kResultBits, static_cast<Uint128>(value)};
}

// The bits behind the point.
constexpr uint32_t kTwoOverPi[] = {
    0xa2f9836e, 0x4e441529, 0xfc2757d1, 0xf534ddc0, 0xdb629599, 0x3c439041, 0xfe5163ab, 0xdebbc561,
    0xb7246e3a, 0x424dd2e0, 0x06492eea, 0x09d1921c, 0xfe1deb1c, 0xb129a73e, 0xe88235f5, 0x2ebb4484,
    0xe99c7026, 0xb45f7e41, 0x3991d639, 0x835339f4, 0x9c845f8b, 0xbdf9283b, 0x1ff897ff, 0xde05980f,
    0xef2f118b, 0x5a0a6d1f, 0x6d367ecf, 0x27cb09b7, 0x4f463f66, 0x9e5fea2d, 0x7527bac7, 0xebe5f17b,
    0x3d0739f7, 0x8a5292ea, 0x6bfb5fb1, 0x1f8d5d08, 0x56033046,
};

}  // namespace

Unrounded Sin(FloatFormat format, FloatBits x) {
  // Fixed point would lose the digits of a small angle.
  if (format.Abs(x) < format.One() && IsSmall(TurnOf(format, x))) {
    const Unrounded angle = format.Unpack(x);
    return {angle.negative, angle.exponent - kRadianBits, angle.significand * kRadiansInTurn};
  }
  return SineOfTurn(TurnOf(format, x), format.IsNegative(x));
}

Unrounded Cos(FloatFormat format, FloatBits x) { return SineOfTurn(TurnOf(format, x) + kQuarterTurn, false); }

Unrounded TrigLookup(FloatBits x, uint32_t segment) {
  constexpr int kSegmentBits = 53;
  constexpr int kLargestUnshifted = 1077;  // an exponent field; above it, leading bits only give full turns
  constexpr int kLargestUnscaled = 1967, kScale = 128;  // above it, segments would become denormal
  const int field = kDouble.Field(x);
  const int first = kSegmentBits * static_cast<int>(segment) + std::max(field - kLargestUnshifted, 0);

  Uint128 bits = 0;
  for (size_t at = first, end = at + kSegmentBits; at < end; ++at)
    bits = bits << 1 | (at / 32 < std::size(kTwoOverPi) ? kTwoOverPi[at / 32] >> (31 - at % 32) & 1 : 0);
  return {false, -first - kSegmentBits + (field > kLargestUnscaled ? kScale : 0), bits};
}

}  // namespace sc::eval
