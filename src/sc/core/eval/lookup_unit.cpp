// Sums the lookup unit's cubic with the widths and roundings of its data path.
#include "sc/core/eval/lookup_unit.h"

namespace sc::eval {

namespace {

// A multiplier takes two factors of 24 bits, and the adder has five bits more than a product's upper half.
constexpr int kFactorBits = 24;
constexpr int kAdderExtraBits = 5;

int64_t ShiftLeft(int64_t x, int count) { return count >= 0 ? x * (int64_t{1} << count) : x >> -count; }

// To nearest, and to even from the middle.
int64_t RoundedShift(int64_t x, int count) {
  return (x + (int64_t{1} << (count - 1)) - 1 + (x >> count & 1)) >> count;
}

// A product keeps 24 bits, from bit 47 on or from bit 46.
bool IsLong(int64_t product) { return product >> (2 * kFactorBits - 1) & 1; }

// The product's leading bits, as wide as the adder has them.
int64_t Narrow(int64_t product, bool rounds) {
  const int dropped = IsLong(product) ? kFactorBits : kFactorBits - 1;
  const int64_t kept = rounds ? RoundedShift(product, dropped) : product >> dropped;
  return ShiftLeft(kept, dropped - kFactorBits + kAdderExtraBits);
}

int64_t LinearTerm(const CubicSetup& params, const Coefficients& row, int64_t x) {
  const int64_t product = ShiftLeft(row.c1, params.c1Shift) * x;
  const int64_t wide =
      params.roundsLinear ? Narrow(product, true) : product >> (kFactorBits - kAdderExtraBits);
  return params.linear * wide >> params.linearAlign;
}

// c2 ± c3 x. The unit negates by complementing, and its multiplier for this has a short factor.
int64_t SquareFactor(const CubicSetup& params, const Coefficients& row, int64_t x) {
  const int64_t offset = (params.cube == kPlus ? x : ~x) >> (params.cubeAlign - 2) & ~1;
  const int64_t sum =
      ShiftLeft(row.c2, params.c2Shift + kFactorBits) + offset * ShiftLeft(row.c3, params.c3Shift - 2);
  return RoundedShift(sum, kFactorBits);
}

int64_t SquareTerm(const CubicSetup& params, const Coefficients& row, const Offsets& x) {
  const int unseen = kOffsetBits - params.squaredBits;
  const int64_t offset = x.square >> unseen << unseen;
  const int64_t product = (offset * offset >> kOffsetBits) * SquareFactor(params, row, x.cube);
  return params.square * Narrow(product, params.roundsSquare);
}

}  // namespace

int64_t EvaluateCubic(const CubicSetup& params, const Coefficients& row, const Offsets& x) {
  const int64_t line = ShiftLeft(row.c0, params.c0Shift) + LinearTerm(params, row, x.linear);
  return ShiftLeft(line, kBitsBelowAdder) +
         ShiftLeft(SquareTerm(params, row, x), kBitsBelowAdder - params.linearAlign - params.squareAlign);
}

}  // namespace sc::eval
