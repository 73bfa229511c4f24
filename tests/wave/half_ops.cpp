// Vector instructions on half precision. Doubles hold every product and nearly every sum of halves exactly,
// so one rounding at the end is enough.
#include <algorithm>
#include <cmath>

#include "lanes.h"

namespace wave {

namespace {

// Infinity has all exponent bits set and no others, so it also serves as the exponent mask. The
// default NaN is quiet and negative.
constexpr uint16_t signBit = 0x8000, infinity = 0x7C00, one = 0x3C00, quiet = 0x200, defaultNan = 0xFE00;

// With the sign cleared, whatever exceeds infinity has a full exponent and a nonzero fraction.
bool isNan(Half x) { return (x.bits & ~signBit) > infinity; }
bool isInfinite(Half x) { return (x.bits & ~signBit) == infinity; }
bool isNegative(Half x) { return x.bits & signBit; }
Half quieted(Half x) { return {static_cast<uint16_t>(x.bits | quiet)}; }
Half withSign(uint16_t magnitude, bool negative) {
  return {static_cast<uint16_t>(magnitude | (negative ? signBit : 0))};
}

// A sum whose last bit tells whether anything was lost, so that it can be rounded again.
double oddSum(double a, double b, Rounding rounding) {
  double sum = a + b;
  if (!std::isfinite(sum)) return sum;
  // Numbers that cancel exactly give +0 here, but rounding down calls for -0. Two zeros of equal
  // sign keep that sign in either case.
  if (sum == 0) return std::signbit(a) != std::signbit(b) && rounding == Rounding::Down ? -0.0 : sum;
  double ofB = sum - a;
  // Recovers exactly what the addition rounded away, whichever operand is larger. It relies on the
  // host adding doubles to nearest, with no reordering of these terms.
  double lost = (a - (sum - ofB)) + (b - ofB);
  auto bits = loadAs<uint64_t>(&sum);
  // Steps an even last bit towards the true sum, which leaves it odd; an odd one already marks the
  // loss. For 1 + 2^-60 the sum is 1 and the lost part positive, so the bits grow by one and
  // toHalf() still sees a remainder, which matters when rounding up or breaking ties.
  if (lost != 0 && !(bits & 1)) bits += (lost > 0) == (sum > 0) ? 1 : -1;
  return loadAs<double>(&bits);
}

Half sum(Half a, Half b, const Modes& m) {
  return m.narrow(oddSum(m.widen(a), m.widen(b), m.wave.halfRounding()));
}
Half negative(Half x) { return {static_cast<uint16_t>(x.bits ^ signBit)}; }
Half product(Half a, Half b, const Modes& m) { return m.narrow(m.widen(a) * m.widen(b)); }

// The product of two halves needs at most 22 significant bits and is exact in a double, so only
// the addition has to mark a loss.
Half fused(Half a, Half b, Half c, const Modes& m) {
  return m.narrow(oddSum(m.widen(a) * m.widen(b), m.widen(c), m.wave.halfRounding()));
}
// Rounded twice, and never with denormals.
Half multiplyAdd(Half a, Half b, Half c, const Modes& m) {
  Rounding rounding = m.wave.halfRounding();
  // No exponent bits means zero or a denormal; both become a zero of the same sign. This also
  // applies to the rounded product when it is widened again.
  auto widen = [](Half x) { return x.bits & infinity ? toDouble(x) : std::copysign(0.0, toDouble(x)); };
  Half inner = toHalf(widen(a) * widen(b), rounding, false);
  return toHalf(oddSum(widen(inner), widen(c), rounding), rounding, false);
}

// In IEEE mode a signalling NaN wins and is returned quieted. Otherwise a NaN gives way to the
// other operand, and if both are NaNs, a is returned.
Half extreme(Half a, Half b, const Modes& m, bool larger) {
  auto isSignalling = [](Half x) { return isNan(x) && !(x.bits & quiet); };
  if (m.wave.ieee() && isSignalling(a)) return quieted(a);
  if (m.wave.ieee() && isSignalling(b)) return quieted(b);
  if (isNan(b)) return a;
  if (isNan(a)) return b;
  // Signs are compared as bits because doubles hold -0 and +0 equal, while here -0 counts as the
  // smaller.
  if (isNegative(a) != isNegative(b)) return isNegative(a) == larger ? b : a;
  double x = m.widen(a), y = m.widen(b);
  // On a tie the minimum returns b; the maximum returns b in IEEE mode and a outside it.
  return (larger ? x > y || (x == y && !m.wave.ieee()) : x < y) ? a : b;
}

// The order of the cases matters: NaNs go first, the numerator's before the denominator's, and 0 /
// 0 and infinity / infinity must be caught before the tests that look at just one operand. In
// ordinary cases the quotient keeps its magnitude and takes the sign from the operands.
Half divisionFixup(Half quotient, Half denominator, Half numerator, const Modes& m) {
  double d = m.widen(denominator), n = m.widen(numerator);
  if (isNan(numerator)) return quieted(numerator);
  if (isNan(denominator)) return quieted(denominator);
  bool sign = std::signbit(d) != std::signbit(n);
  if ((d == 0 && n == 0) || (std::isinf(d) && std::isinf(n))) return {defaultNan};
  if (d == 0 || std::isinf(n)) return withSign(infinity, sign);
  if (n == 0 || std::isinf(d)) return withSign(0, sign);
  // Both operands are finite and nonzero here, so a quotient with a full exponent has overflowed.
  // 1e9 is far above 65504, the largest half, which leaves it to narrow() to settle what an
  // overflow becomes.
  if ((quotient.bits & infinity) == infinity) return m.narrow(sign ? -1e9 : 1e9);
  return withSign(quotient.bits & ~signBit, sign);
}

// The function of an exact value, whose result is rounded to nearest. Denormals count as zeros.
template <class F>
Operation function(F f) {
  // Kept in a static so that the inner lambda captures nothing. Each lambda has its own type and
  // thus its own copy; function pointers of one type would all share the first one passed.
  static const F kept = f;
  return lanes([](Half x) {
    double value = x.bits & infinity ? toDouble(x) : std::copysign(0.0, toDouble(x));
    if (isNan(x)) return quieted(x);
    double result = kept(value);
    // Invalid inputs, such as the square root of a negative number, end in the default NaN
    // whatever NaN the host produced.
    return std::isnan(result) ? Half{defaultNan} : toHalf(result, Rounding::NearestEven, false);
  });
}

template <class F>
Operation rounded(F f) {
  static const F kept = f;
  return lanes([](Half x, const Modes& m) { return isNan(x) ? quieted(x) : m.narrow(kept(m.widen(x))); });
}

void addArithmetic(Table& t) {
  t["v_add_f16"] = lanes([](Half a, Half b, const Modes& m) { return sum(a, b, m); });
  // Subtraction flips a sign bit and adds, so it shares the rounding and the signs of zero with
  // addition.
  t["v_sub_f16"] = lanes([](Half a, Half b, const Modes& m) { return sum(a, negative(b), m); });
  t["v_subrev_f16"] = lanes([](Half a, Half b, const Modes& m) { return sum(b, negative(a), m); });
  t["v_mul_f16"] = lanes([](Half a, Half b, const Modes& m) { return product(a, b, m); });
  t["v_fma_f16"] = lanes([](Half a, Half b, Half c, const Modes& m) { return fused(a, b, c, m); });
  t["v_mad_f16"] = t["v_mac_f16"] = t["v_madmk_f16"] = t["v_madak_f16"] =
      lanes([](Half a, Half b, Half c, const Modes& m) { return multiplyAdd(a, b, c, m); });
  t["v_min_f16"] = lanes([](Half a, Half b, const Modes& m) { return extreme(a, b, m, false); });
  t["v_max_f16"] = lanes([](Half a, Half b, const Modes& m) { return extreme(a, b, m, true); });
  t["v_div_fixup_f16"] =
      lanes([](Half a, Half b, Half c, const Modes& m) { return divisionFixup(a, b, c, m); });
}

void addParts(Table& t) {
  t["v_floor_f16"] = rounded([](double x) { return std::floor(x); });
  t["v_ceil_f16"] = rounded([](double x) { return std::ceil(x); });
  t["v_trunc_f16"] = rounded([](double x) { return std::trunc(x); });
  // Ties go to even as long as the host keeps its default rounding mode: 2.5 becomes 2.
  t["v_rndne_f16"] = rounded([](double x) { return std::nearbyint(x); });
  t["v_fract_f16"] = lanes([](Half x, const Modes& m) {
    if (isNan(x)) return quieted(x);
    if (isInfinite(x)) return Half{defaultNan};
    double value = m.widen(x);
    uint16_t bits = m.narrow(value - std::floor(value)).bits & ~signBit;
    // Rounding may reach 1, which a fraction must not: for -2^-13 the exact 1 - 2^-13 rounds to 1
    // when rounding to nearest, and is cut to 0x3BFF, the largest half below 1.
    return Half{std::min<uint16_t>(bits, one - 1)};
  });
  t["v_frexp_mant_f16"] = lanes([](Half x, const Modes& m) {
    int exponent;
    if (isNan(x)) return quieted(x);
    return isInfinite(x) ? x : m.narrow(std::frexp(m.widen(x), &exponent));
  });
  t["v_frexp_exp_i16_f16"] = lanes([](Half x, const Modes& m) {
    int exponent = 0;
    // The exponent that frexp gives for NaN and infinity is unspecified, so these report 0. For 8
    // it is 4, with the mantissa 0.5.
    if (!isNan(x) && !isInfinite(x)) std::frexp(m.widen(x), &exponent);
    return static_cast<int16_t>(exponent);
  });
  t["v_ldexp_f16"] = lanes([](Half x, int16_t exponent, const Modes& m) {
    // Halves span 2^-24 to just under 2^16, so a shift by 64 already overflows or vanishes; the
    // clamp keeps the double well inside its normal range.
    return isNan(x) ? quieted(x) : m.narrow(std::ldexp(m.widen(x), std::clamp<int>(exponent, -64, 64)));
  });
}

void addFunctions(Table& t) {
  t["v_rcp_f16"] = function([](double x) { return 1 / x; });
  t["v_rsq_f16"] = function([](double x) { return 1 / std::sqrt(x); });
  t["v_sqrt_f16"] = function([](double x) { return std::sqrt(x); });
  t["v_exp_f16"] = function([](double x) { return std::exp2(x); });
  t["v_log_f16"] = function([](double x) { return std::log2(x); });
  t["v_sin_f16"] =
      function([](double x) { return x == 0 ? x : std::sin(2 * M_PI * std::remainder(x, 1.0)); });
  t["v_cos_f16"] = function([](double x) { return std::cos(2 * M_PI * std::remainder(x, 1.0)); });
}

}  // namespace

void addHalfOperations(Table& t) {
  addArithmetic(t);
  addParts(t);
  addFunctions(t);
}

}  // namespace wave
