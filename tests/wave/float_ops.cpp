// Vector instructions on single and double precision.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "digits.h"
#include "lanes.h"
#include "sc/core/eval/functions.h"

namespace wave {

namespace {

// Fills the operation table with single and double precision arithmetic, selection, division,
// number parts, transcendental functions and cube map faces, starting from addFloatOperations. The
// add functions wrap lambdas with lanes, often with a Floats value for the host's float setup.
// Underneath lie helpers that classify numbers by their bits, and prepared, which flushes
// denormals as the mode asks. Division is spread over three operations that rely on each other:
// one scales and marks, one rounds and scales back, one settles the special cases. Many of the
// transcendental functions choose between near-exact results and the chip's digits by
// hasChipDigits.
template <class T>
struct Format;
template <>
struct Format<float> {
  using Bits = uint32_t;
  // fractionBits is also the shift down to the exponent. exponentMask is both the mask after that
  // shift and the field's value for infinities and NaNs.
  static constexpr int fractionBits = 23, exponentMask = 0xFF;
  // `quiet` is the highest fraction bit. The default NaN is quiet and has its sign set.
  static constexpr Bits quiet = 0x400000, defaultNan = 0xFFC00000;
};
template <>
struct Format<double> {
  using Bits = uint64_t;
  static constexpr int fractionBits = 52, exponentMask = 0x7FF;
  static constexpr Bits quiet = 0x8000000000000, defaultNan = 0xFFF8000000000000;
};

template <class T>
auto bitsOf(T x) {
  return loadAs<typename Format<T>::Bits>(&x);
}
template <class T>
T fromBits(typename Format<T>::Bits bits) {
  return loadAs<T>(&bits);
}
// The biased exponent without the sign: 0 for zeros and denormals, 127 for the float 1.
template <class T>
int exponentField(T x) {
  return static_cast<int>(bitsOf(x) >> Format<T>::fractionBits) & Format<T>::exponentMask;
}
template <class T>
const T nan = fromBits<T>(Format<T>::defaultNan);
template <class T>
constexpr T infinity = std::numeric_limits<T>::infinity();
template <class T>
constexpr T largest = std::numeric_limits<T>::max();

// Tests on bits, since the host's compares see denormals as the mode has them.
template <class T>
bool isZero(T x) {
  // Shifting out the sign makes both zeros equal to 0, while a denormal keeps a bit.
  return static_cast<typename Format<T>::Bits>(bitsOf(x) << 1) == 0;
}
template <class T>
bool isNan(T x) {
  // The shift, 9 bits for a float and 12 for a double, drops sign and exponent. A fraction that is
  // left makes a NaN, none an infinity.
  return exponentField(x) == Format<T>::exponentMask && bitsOf(x)
                                                            << (sizeof(T) * 8 - Format<T>::fractionBits);
}
template <class T>
bool isInfinite(T x) {
  return exponentField(x) == Format<T>::exponentMask && !isNan(x);
}
template <class T>
bool isSignalling(T x) {
  return isNan(x) && !(bitsOf(x) & Format<T>::quiet);
}
// Keeps the sign and the other fraction bits. It is meant for NaNs alone, since it would change
// the value of a number.
template <class T>
T quieted(T x) {
  return fromBits<T>(bitsOf(x) | Format<T>::quiet);
}

// A source as the unit sees it: denormals are zeros unless the mode keeps them.
template <class T>
T prepared(T x, const Modes& m) {
  // True for zeros, too, which copysign leaves as they are. The sign of a flushed denormal stays.
  bool flushed = exponentField(x) == 0 && !m.wave.keepsSources(sizeof(T) == 8);
  return flushed ? std::copysign(T(0), x) : x;
}

// ---- Selection ----

// These compare flushed values, but what they choose is a source as it stands.

// What both extremes say of NaNs; false when numbers are to be compared.
template <class T>
bool selectByNan(T a, T b, bool ieee, T& result) {
  // The order decides between two NaNs: in IEEE mode a signalling one wins, `a` before `b`, and
  // comes out quieted. Otherwise the other operand is chosen, so NaN and 3 give 3, and two quiet
  // NaNs give `a`. `result` is written only when true is returned.
  if (ieee && isSignalling(a)) return result = quieted(a), true;
  if (ieee && isSignalling(b)) return result = quieted(b), true;
  if (isNan(b)) return result = a, true;
  if (isNan(a)) return result = b, true;
  return false;
}
template <class T>
T smaller(T a, T b, const Modes& m) {
  T result = a;
  if (selectByNan(a, b, m.wave.ieee(), result)) return result;
  // Settles the zeros, which a compare would call equal: of -0 and +0 the smaller is -0. Denormals
  // of different sign that are flushed for the compare are ordered by this as well.
  if (std::signbit(a) != std::signbit(b)) return std::signbit(a) ? a : b;
  return prepared(a, m) < prepared(b, m) ? a : b;
}
template <class T>
T larger(T a, T b, const Modes& m) {
  T result = a;
  if (selectByNan(a, b, m.wave.ieee(), result)) return result;
  if (std::signbit(a) != std::signbit(b)) return std::signbit(a) ? b : a;
  T x = prepared(a, m), y = prepared(b, m);
  // Which operand wins a tie shows when two different denormals are both flushed for the compare,
  // because the chosen one is returned unflushed. Outside IEEE mode it is `a`, otherwise `b`.
  return x > y || (x == y && !m.wave.ieee()) ? a : b;
}
// With a NaN among the sources the result is the smallest by the rules of `smaller`. Otherwise it
// is the larger of min(a, b) and min(max(a, b), c): 5, 1 and 3 give 1 and 3, hence 3.
float median(float a, float b, float c, const Modes& m) {
  float least = smaller(smaller(a, b, m), c, m);
  if (isNan(a) || isNan(b) || isNan(c)) return least;
  return larger(smaller(a, b, m), smaller(larger(a, b, m), c, m), m);
}

template <class T>
void addExtremes(Table& t, const std::string& type) {
  t["v_min_" + type] = lanes([](T a, T b, const Modes& m) { return smaller(a, b, m); });
  t["v_max_" + type] = lanes([](T a, T b, const Modes& m) { return larger(a, b, m); });
}

void addSelections(Table& t) {
  addExtremes<float>(t, "f32");
  addExtremes<double>(t, "f64");
  // No NaN rules here: a compare with a NaN is false, so `b` is taken as it stands, even if it is
  // the NaN. Equal values give `b` here but `a` for the maximum below.
  t["v_min_legacy_f32"] =
      lanes([](float a, float b, const Modes& m) { return prepared(a, m) < prepared(b, m) ? a : b; });
  t["v_max_legacy_f32"] =
      lanes([](float a, float b, const Modes& m) { return prepared(a, m) >= prepared(b, m) ? a : b; });
  t["v_min3_f32"] =
      lanes([](float a, float b, float c, const Modes& m) { return smaller(smaller(a, b, m), c, m); });
  t["v_max3_f32"] =
      lanes([](float a, float b, float c, const Modes& m) { return larger(larger(a, b, m), c, m); });
  t["v_med3_f32"] = lanes([](float a, float b, float c, const Modes& m) { return median(a, b, c, m); });
}

// ---- Arithmetic ----

// Zero times anything is zero.
float legacyProduct(float a, float b) { return a == 0 || b == 0 ? 0 : a * b; }

void addArithmetic(Table& t) {
  t["v_add_f32"] = lanes([](float a, float b) { return a + b; });
  t["v_sub_f32"] = lanes([](float a, float b) { return a - b; });
  t["v_subrev_f32"] = lanes([](float a, float b) { return b - a; });
  t["v_mul_f32"] = lanes([](float a, float b) { return a * b; });
  // Unlike the plain product, zero times infinity gives 0 here and not a NaN.
  t["v_mul_legacy_f32"] = lanes([](float a, float b) { return legacyProduct(a, b); });
  t["v_add_f64"] = lanes([](double a, double b) { return a + b; });
  t["v_mul_f64"] = lanes([](double a, double b) { return a * b; });
  t["v_fma_f32"] = lanes([](float a, float b, float c) { return std::fma(a, b, c); });
  t["v_fma_f64"] = lanes([](double a, double b, double c) { return std::fma(a, b, c); });

  // Rounded twice, and never with denormals.
  auto mad = lanes([](float a, float b, float c) { return a * b + c; }, Floats::Flushed);
  // One operation serves four names, so the operands have to arrive in the order factor, factor,
  // summand.
  t["v_mad_f32"] = t["v_mac_f32"] = t["v_madmk_f32"] = t["v_madak_f32"] = mad;
  t["v_mad_legacy_f32"] = t["v_mac_legacy_f32"] =
      lanes([](float a, float b, float c) { return legacyProduct(a, b) + c; }, Floats::Flushed);
  // A NaN in `b` or `c` fails its compare and so gives the lowest finite number, as do a `c` of
  // zero or less and a `b` at or below that number.
  t["v_mullit_f32"] = lanes([](float a, float b, float c) {
    return b > -largest<float> && c > 0 ? legacyProduct(a, b) : -largest<float>;
  });
}

// ---- Division ----

template <class T>
struct DivisionLimits;
template <>
struct DivisionLimits<float> {
  // The limits apply to exponent fields or their differences, while `scale` is the power of two by
  // which a source is multiplied.
  static constexpr int tooLarge = 96, tooSmall = -95, largeDenominator = 252, smallNumerator = 24, scale = 64,
                       underflow = -150;
};
template <>
struct DivisionLimits<double> {
  static constexpr int tooLarge = 768, tooSmall = -767, largeDenominator = 2044, smallNumerator = 53,
                       scale = 128, underflow = -1075;
};

// Scales the numerator or the denominator, whichever the first source is, so that a quotient can be refined
// without over- or underflow. The mark tells v_div_fmas to scale back.
template <class T>
Marked<T> divisionScale(T source, T denominator, T numerator, const Modes& m) {
  using Limits = DivisionLimits<T>;
  // The source is recognized by its bits, so that a NaN equals itself and denormals stay distinct.
  // If numerator and denominator are the same, it counts as the denominator. The operation is
  // meant to be run once for each of the two, and both runs take the same branch and give the same
  // mark.
  bool forDenominator = bitsOf(source) == bitsOf(denominator);
  T x = prepared(source, m), d = prepared(denominator, m), n = prepared(numerator, m);
  int ofD = exponentField(d), ofN = exponentField(n);
  int e = ofN - ofD, scale = 0;
  bool mark = false;
  // The quotient might overflow, so the denominator alone is scaled up and the quotient comes out
  // too small. For 2^100 / 1 in single precision the difference is 100: the denominator becomes
  // 2^64, the quotient 2^36, and divisionFma multiplies that by 2^64 again.
  if (e >= Limits::tooLarge) {
    mark = true;
    if (forDenominator) scale = Limits::scale;
  } else if (ofD == 0) {
    // With a denormal denominator both sources are scaled up alike, which leaves the quotient as
    // it is and needs no mark.
    scale = Limits::scale;
  } else if (ofD > Limits::largeDenominator) {
    // A very large denominator is scaled down. If the quotient would be tiny, too, the numerator
    // stays and the quotient comes out too large, which the mark records; otherwise both are
    // scaled and it is unchanged.
    mark = e < Limits::tooSmall;
    if (!mark || forDenominator) scale = -Limits::scale;
  } else if (e >= Limits::tooSmall) {
    // A small numerator would leave too few digits for the remainders of the refinement, so both
    // sources are scaled up together.
    if (ofN <= Limits::smallNumerator) scale = Limits::scale;
  } else {
    // The quotient would be tiny, so the numerator alone is scaled up and divisionFma has to scale
    // back down.
    mark = true;
    if (!forDenominator) scale = Limits::scale;
  }
  // The quotient no longer matters then: divisionFixup decides about zeros from the unscaled
  // sources before it looks at it.
  if (isZero(d) || isZero(n)) return {nan<T>, mark};
  return {std::ldexp(x, scale), mark};
}

template <class T>
T flushedResult(T x, const Modes& m) {
  bool flushed = exponentField(x) == 0 && !m.wave.keepsResults(sizeof(T) == 8);
  return flushed ? std::copysign(T(0), x) : x;
}

// A sum that is still to be rounded to fewer digits: when it isn't exact, its last digit is odd, so that it
// can't be taken for the middle of two numbers.
__float128 sumToRound(__float128 a, __float128 b) {
  // The usual exact error of a sum: `missing` is what rounding to 113 digits lost, as long as the
  // host rounds to nearest.
  __float128 sum = a + b, part = sum - a;
  __float128 missing = (a - (sum - part)) + (b - part);
  unsigned __int128 bits;
  std::memcpy(&bits, &sum, sizeof(bits));
  if (missing == 0 || (bits & 1)) return sum;
  // Goes one step towards the true sum, which turns the even last digit odd. The format stores
  // sign and magnitude, so adding 1 to the bits moves away from zero, which is right when the lost
  // part has the sum's sign.
  bits = (missing > 0) == (sum > 0) ? bits + 1 : bits - 1;
  std::memcpy(&sum, &bits, sizeof(bits));
  return sum;
}

// Rounds once, after the scaling, and keeps denormal sources in any mode.
template <class T>
T divisionFma(T a, T b, T c, bool isScaled, const Modes& m) {
  using Limits = DivisionLimits<T>;
  // Scaling can't change an infinity or a NaN, so it is left out. Denormal factors become 1 with
  // their sign, because the host might take them for zeros, and infinity times zero would be a NaN
  // instead of an infinity.
  if (isNan(a) || isNan(b) || isNan(c) || isInfinite(a) || isInfinite(b) || isInfinite(c)) {
    auto unflushed = [](T x) { return exponentField(x) == 0 && !isZero(x) ? std::copysign(T(1), x) : x; };
    return std::fma(unflushed(a), unflushed(b), c);
  }
  // The host's own fma will do if it keeps denormals or there are none among the sources; a zero
  // source also takes the longer way when denormals are flushed.
  bool hostKeeps =
      m.wave.keepsSources(sizeof(T) == 8) || (exponentField(a) && exponentField(b) && exponentField(c));
  if (!isScaled && hostKeeps) return std::fma(a, b, c);

  // Half the mask is the exponent field of 1. A summand of 2 or more stands for a large quotient
  // that was made smaller, so it is scaled up, and anything else down: 2^36 has the field 163,
  // above 127, and gives 2^64.
  int one = Format<T>::exponentMask / 2, exponent = exponentField(c) > one ? Limits::scale : -Limits::scale;
  double scale = isScaled ? std::ldexp(1.0, exponent) : 1;
  // Exact, as two doubles have at most 106 digits together and this format holds 113.
  __float128 product = static_cast<__float128>(a) * b;
  bool toNearest = m.wave.rounding(sizeof(T) == 8) == 0;  // other modes round twice as they round once
  __float128 sum = (toNearest ? sumToRound(product, c) : product + c) * scale;
  // What is flushed shows when all digits are kept.
  bool isTiny = exponentField(static_cast<T>(2 * sum)) <= 1 && !m.wave.keepsResults(sizeof(T) == 8);
  // The test doubles the sum, so that a value just below the normal range is rounded with all its
  // digits. A field of at most 1 then means that the sum itself is below that range, and it
  // becomes a zero of the same sign.
  return isTiny ? std::copysign(T(0), static_cast<T>(sum)) : static_cast<T>(sum);
}

template <class T>
T divisionFixup(T quotient, T denominator, T numerator, const Modes& m) {
  // The checks look at the sources before the quotient, since scaling and refinement may have left
  // anything in it for special values. Their order matters: NaNs go first, and 0/0 and
  // infinity/infinity must be caught before the cases of a single zero or infinity.
  T d = prepared(denominator, m), n = prepared(numerator, m);
  if (isNan(n)) return quieted(n);
  if (isNan(d)) return quieted(d);
  if ((isZero(n) && isZero(d)) || (isInfinite(n) && isInfinite(d))) return nan<T>;
  // Taken from the sources, so the sign of the computed quotient is never used.
  T sign = std::signbit(n) != std::signbit(d) ? T(-1) : T(1);
  if (isZero(d) || isInfinite(n)) return std::copysign(infinity<T>, sign);
  if (isInfinite(d) || isZero(n)) return std::copysign(T(0), sign);
  // The host's own underflow and overflow know the rounding mode.
  if (exponentField(n) - exponentField(d) < DivisionLimits<T>::underflow)
    return sign * std::numeric_limits<T>::min() * std::numeric_limits<T>::min();
  // An infinite or NaN quotient here means overflow. The product gives infinity or the largest
  // number, depending on the host's rounding mode.
  if (exponentField(quotient) == Format<T>::exponentMask) return sign * largest<T> * largest<T>;
  T result = std::copysign(quotient, sign);
  return sizeof(T) == 8 ? flushedResult(result, m) : result;
}

template <class T>
void addDivision(Table& t, const std::string& type) {
  t["v_div_scale_" + type] = lanes([](T a, T b, T c, const Modes& m) { return divisionScale(a, b, c, m); });
  t["v_div_fmas_" + type] =
      lanes([](T a, T b, T c, Bit scaled, const Modes& m) { return divisionFma(a, b, c, scaled.set, m); });
  t["v_div_fixup_" + type] = lanes([](T a, T b, T c, const Modes& m) { return divisionFixup(a, b, c, m); });
}

// ---- Parts of a number ----

template <class T>
T fraction(T x) {
  // Infinity minus its floor would be a NaN of the host's choice.
  if (isInfinite(x)) return nan<T>;
  T result = x - std::floor(x);
  // When rounding down, x - x is -0; this makes it +0.
  return isZero(result) ? 0 : result;
}

template <class T>
T mantissa(T x) {
  if (isInfinite(x)) return nan<T>;
  int exponent;
  // The magnitude is at least 0.5 and below 1, and goes with the exponent given below: 8 is 0.5
  // and 4. Zero stays zero.
  return isNan(x) ? quieted(x) : std::frexp(x, &exponent);
}
template <class T>
int32_t exponent(T x) {
  // Infinities and NaNs have no exponent, so they get -1, which 0.25 has as well.
  if (isNan(x) || isInfinite(x)) return -1;
  int exponent = 0;
  std::frexp(x, &exponent);
  return exponent;
}

template <class T>
void addParts(Table& t, const std::string& type) {
  // Flushing first changes the result: a negative denormal has the floor -1 when kept and -0 when
  // flushed.
  t["v_floor_" + type] = lanes([](T x, const Modes& m) { return std::floor(prepared(x, m)); });
  t["v_ceil_" + type] = lanes([](T x, const Modes& m) { return std::ceil(prepared(x, m)); });
  t["v_trunc_" + type] = lanes([](T x, const Modes& m) { return std::trunc(prepared(x, m)); });
  t["v_rndne_" + type] = lanes([](T x) { return std::nearbyint(x); }, Floats::Exact);
  t["v_fract_" + type] = lanes([](T x, const Modes& m) { return fraction(prepared(x, m)); });
  t["v_frexp_mant_" + type] = lanes([](T x, const Modes& m) { return mantissa(prepared(x, m)); });
  t["v_frexp_exp_i32_" + type] = lanes([](T x, const Modes& m) { return exponent(prepared(x, m)); });
  t["v_ldexp_" + type] = lanes([](T x, int32_t e, const Modes& m) { return std::ldexp(prepared(x, m), e); });
}

// ---- Transcendental functions ----

template <class T>
T clampedToFinite(T x) {
  return isInfinite(x) ? std::copysign(largest<T>, x) : x;
}

// Calculated in double precision, so that the result is off by less than a unit of the last place.
template <class F>
Operation single(F f) {
  // A static for each type F spares the lambda a capture. This holds as long as every caller
  // passes a lambda of its own.
  static const F kept = f;
  return lanes([](float x) { return static_cast<float>(kept(static_cast<double>(x))); }, Floats::Nearest);
}

// What the chip's own tables give.
using Approximation = sc::eval::FloatBits (*)(const sc::eval::FloatUnit&, sc::eval::FloatBits);
template <class T, Approximation function>
T approximation(T x, bool keepsSources, bool keepsResults) {
  // Rounds to nearest whatever the wave's mode is; denormals follow the two arguments. Prepare has
  // to see the source before the function does.
  const sc::eval::FloatUnit unit(sizeof(T) == 8 ? sc::eval::kDouble : sc::eval::kSingle,
                                 {sc::SCROUND_NEAREST, keepsSources, keepsResults});
  return fromBits<T>(static_cast<typename Format<T>::Bits>(function(unit, unit.Prepare(bitsOf(x)))));
}

// The nearest numbers, or those of the chip.
template <Approximation function, class F>
Operation single(F f) {
  static const F kept = f;
  return lanes(
      [](float x) {
        // The flag is read for each lane and not when the table is built, so it can be switched
        // afterwards.
        return hasChipDigits ? approximation<float, function>(x, false, false)
                             : static_cast<float>(kept(static_cast<double>(x)));
      },
      Floats::Nearest);
}
template <Approximation function, class F>
Operation wide(F f) {
  static const F kept = f;
  return lanes(
      [](double x) { return hasChipDigits ? approximation<double, function>(x, true, true) : kept(x); },
      Floats::NearestDouble);
}

// -0 isn't below 0, so it gets past the test and gives negative infinity.
double reciprocalRoot(double x) { return x < 0 ? nan<double> : 1 / std::sqrt(x); }
double squareRoot(double x) { return x < 0 ? nan<double> : std::sqrt(x); }
double logarithm(double x) { return x < 0 ? nan<double> : std::log2(x); }
double sine(double turns) {
  // Returned at once to keep the sign of a zero.
  if (isZero(turns)) return turns;
  if (isInfinite(turns)) return nan<double>;
  // The remainder is exact and lies between -0.5 and 0.5, so whole turns cost no digits. Beyond a
  // quarter turn the sine is mirrored: 0.375 becomes 0.125, and 0.5 becomes 0, which gives exactly
  // 0.
  turns = std::remainder(turns, 1.0);
  // Near half a turn the product would be inexact.
  return std::sin(2 * M_PI * (std::fabs(turns) > 0.25 ? std::copysign(0.5, turns) - turns : turns));
}
double cosine(double turns) {
  return isInfinite(turns) ? nan<double> : std::cos(2 * M_PI * std::remainder(turns, 1.0));
}

void addSingleFunctions(Table& t) {
  using namespace sc::eval;
  t["v_rcp_f32"] = t["v_rcp_iflag_f32"] = single<Reciprocal>([](double x) { return 1 / x; });
  // A zero gives a zero of the same sign instead of an infinity. This form of `single` has no
  // table function, so hasChipDigits doesn't affect it.
  t["v_rcp_legacy_f32"] = single([](double x) { return x == 0 ? std::copysign(0.0, x) : 1 / x; });
  t["v_rsq_f32"] = single<ReciprocalRoot>([](double x) { return reciprocalRoot(x); });
  t["v_rsq_legacy_f32"] = single([](double x) { return x == 0 ? std::copysign(0.0, x) : reciprocalRoot(x); });
  t["v_sqrt_f32"] = single<Root>([](double x) { return squareRoot(x); });
  t["v_exp_f32"] = t["v_exp_legacy_f32"] = single<Power>([](double x) { return std::exp2(x); });
  t["v_log_f32"] = t["v_log_legacy_f32"] = single<Logarithm>([](double x) { return logarithm(x); });
  // Not made by `single`, because the chip's sine follows the mode's denormal settings and so
  // needs the Modes argument.
  t["v_sin_f32"] = lanes(
      [](float x, const Modes& m) {
        return hasChipDigits
                   ? approximation<float, Sine>(x, m.wave.keepsSources(false), m.wave.keepsResults(false))
                   : static_cast<float>(sine(x));
      },
      Floats::NearestSingle);
  t["v_cos_f32"] = single<Cosine>([](double x) { return cosine(x); });

  // The clamped forms replace the infinity at zero by the largest finite number, with the zero's
  // sign for the reciprocals and negative for the logarithm.
  t["v_rcp_clamp_f32"] = single([](double x) { return x == 0 ? std::copysign(largest<float>, x) : 1 / x; });
  t["v_rsq_clamp_f32"] =
      single([](double x) { return x == 0 ? std::copysign(largest<float>, x) : reciprocalRoot(x); });
  t["v_log_clamp_f32"] = single([](double x) { return x == 0 ? -largest<float> : logarithm(x); });
}

// The 53 bits of 2/pi from which a large argument's reduction goes on, `segment` times 53 bits further down.
double trigonometricSegment(double x, uint32_t segment) {
  static constexpr uint32_t twoOverPi[] = {
      0xA2F9836E, 0x4E441529, 0xFC2757D1, 0xF534DDC0, 0xDB629599, 0x3C439041, 0xFE5163AB, 0xDEBBC561,
      0xB7246E3A, 0x424DD2E0, 0x06492EEA, 0x09D1921C, 0xFE1DEB1C, 0xB129A73E, 0xE88235F5, 0x2EBB4484,
      0xE99C7026, 0xB45F7E41, 0x3991D639, 0x835339F4, 0x9C845F8B, 0xBDF9283B, 0x1FF897FF, 0xDE05980F,
      0xEF2F118B, 0x5A0A6D1F, 0x6D367ECF, 0x27CB09B7, 0x4F463F66, 0x9E5FEA2D, 0x7527BAC7, 0xEBE5F17B,
      0x3D0739F7, 0x8A5292EA, 0x6BFB5FB1, 0x1F8D5D08, 0x56033046,
  };
  constexpr uint32_t count = std::size(twoOverPi);
  int e = exponentField(x);
  // The number of leading bits to skip. Only the low five bits of the segment count, and arguments
  // with a field above 1077 skip one more bit for each step. Segment 2 with a field of 1000 skips
  // 106: word 3, shifted by 10.
  uint32_t first = 53 * (segment & 31) + static_cast<uint32_t>(e > 1077 ? e - 1077 : 0);
  // Large segments and exponents lead past the end of the table, where zeros are read.
  auto word = [&](uint32_t index) { return index < count ? twoOverPi[index] : 0; };
  uint32_t w = first / 32, shift = first % 32;
  // Joins 64 bits from up to three words. The test for a shift of 0 is needed because shifting a
  // 32-bit word by 32 is undefined.
  uint64_t window =
      (uint64_t{word(w)} << 32 | word(w + 1)) << shift | (shift ? word(w + 2) >> (32 - shift) : 0);
  // Puts the 53 bits, taken as an integer, back at their place behind the point: -159 after 106
  // skipped bits. For very large arguments the result is 2^128 times greater.
  int scale = -static_cast<int>(first) - 53 + (e > 1967 ? 128 : 0);
  return std::ldexp(static_cast<double>(window >> 11), scale);
}

void addDoubleFunctions(Table& t) {
  constexpr Floats nearest = Floats::NearestDouble;
  t["v_rcp_f64"] = wide<sc::eval::Reciprocal>([](double x) { return 1 / x; });
  t["v_rsq_f64"] = wide<sc::eval::ReciprocalRoot>([](double x) { return reciprocalRoot(x); });
  t["v_sqrt_f64"] = wide<sc::eval::Root>([](double x) { return squareRoot(x); });
  // Only infinities are replaced, so the NaN for the root of a negative number stays.
  t["v_rcp_clamp_f64"] = lanes([](double x) { return clampedToFinite(1 / x); }, nearest);
  t["v_rsq_clamp_f64"] = lanes([](double x) { return clampedToFinite(reciprocalRoot(x)); }, nearest);
  t["v_trig_preop_f64"] =
      lanes([](double x, uint32_t segment) { return trigonometricSegment(x, segment); }, nearest);
}

// ---- Cube maps ----

struct CubeFace {
  // `s` and `t` aren't divided yet, and `major` is twice the chosen coordinate with its sign, so
  // dividing by its magnitude gives -0.5 to 0.5.
  float id, s, t, major;
};
CubeFace cubeFace(float x, float y, float z) {
  float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
  // On a tie z goes before y and y before x, so (1, 1, 1) is on face 4. (0, -3, 1) is on face 3
  // with s = 0, t = -1 and major = -6.
  if (az >= ax && az >= ay) return z < 0 ? CubeFace{5, -x, -y, 2 * z} : CubeFace{4, x, -y, 2 * z};
  if (ay >= ax) return y < 0 ? CubeFace{3, x, -z, 2 * y} : CubeFace{2, x, z, 2 * y};
  return x < 0 ? CubeFace{1, z, -y, 2 * x} : CubeFace{0, -z, -y, 2 * x};
}

// Each of the four works out the face anew and takes one part, so they agree as long as they get
// the same operands.
void addCubeFaces(Table& t) {
  t["v_cubeid_f32"] = lanes([](float x, float y, float z) { return cubeFace(x, y, z).id; }, Floats::Flushed);
  t["v_cubesc_f32"] = lanes([](float x, float y, float z) { return cubeFace(x, y, z).s; }, Floats::Flushed);
  t["v_cubetc_f32"] = lanes([](float x, float y, float z) { return cubeFace(x, y, z).t; }, Floats::Flushed);
  t["v_cubema_f32"] =
      lanes([](float x, float y, float z) { return cubeFace(x, y, z).major; }, Floats::Flushed);
}

}  // namespace

void addFloatOperations(Table& t) {
  addArithmetic(t);
  addSelections(t);
  addDivision<float>(t, "f32");
  addDivision<double>(t, "f64");
  addParts<float>(t, "f32");
  addParts<double>(t, "f64");
  // These see denormals in any mode.
  t["v_floor_f64"] = lanes([](double x) { return std::floor(x); }, Floats::Exact);
  // Like the floor above, this replaces the entry that addParts<double> made, so it has to come
  // after that call.
  t["v_ceil_f64"] = lanes([](double x) { return std::ceil(x); }, Floats::Exact);
  addSingleFunctions(t);
  addDoubleFunctions(t);
  addCubeFaces(t);
}

}  // namespace wave
