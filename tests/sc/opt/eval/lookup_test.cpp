// The approximate functions: bits that the chip is known to give, and how far they are from the truth.
#include <gtest/gtest.h>

#include <cmath>

#include "sc/lower/arithmetic.h"
#include "sc/opt/eval/evaluator.h"

namespace {

// A name that ends in 4 is one of the _f64 operations, which need registers of 8 bytes. They keep
// denormals, so the tables can hold denormal doubles; the others run in the default mode.
std::string Unary(const std::string& name) {
  return name.back() == '4' ? "v0:8 = " + name + " v2:8 {denorm keep_keep}" : "v0 = " + name + " v2";
}

// The bits have to match exactly, even where they aren't the nearest ones: v_rcp_f32 of 1.5 gives
// 0x3f2aaaaa, while 2/3 rounds to 0x3f2aaaab.
TEST(Lookup, GivesTheChipsOwnBits) {
  const struct {
    const char* name;
    // Both are bit patterns; a single float takes the low 32 bits.
    uint64_t x, result;
  } kCases[] = {
      {"v_rcp_f32", 0x3f800000, 0x3f800000},
      {"v_rcp_f32", 0x3fc00000, 0x3f2aaaaa},
      {"v_rcp_f32", 0x3f400000, 0x3faaaaaa},
      {"v_rcp_f32", 0xc0400000, 0xbeaaaaaa},
      {"v_rcp_f32", 0x7e800000, 0x00800000},
      {"v_rcp_f32", 0x7e800001, 0},
      {"v_rcp_f32", 0x807fffff, 0xff800000},
      {"v_rcp_clamp_f32", 0x00000001, 0x7f7fffff},
      {"v_rsq_f32", 0x40800000, 0x3f000000},
      {"v_rsq_f32", 0x40000000, 0x3f3504f3},
      {"v_rsq_f32", 0xbf800000, 0xffc00000},
      {"v_sqrt_f32", 0x40000000, 0x3fb504f3},
      {"v_sqrt_f32", 0x40800000, 0x40000000},
      {"v_sqrt_f32", 0xbf800000, 0xffc00000},
      {"v_log_f32", 0x40000000, 0x3f800000},
      {"v_log_f32", 0x3f000000, 0xbf800000},
      {"v_log_f32", 0x3f800000, 0},
      {"v_log_f32", 0x00800000, 0xc2fc0000},
      {"v_log_f32", 0xbf800000, 0xffc00000},
      {"v_exp_f32", 0x3f000000, 0x3fb504f3},
      {"v_exp_f32", 0x41200000, 0x44800000},
      {"v_exp_f32", 0x43000000, 0x7f800000},
      {"v_exp_f32", 0xc2fc0000, 0x00800000},
      {"v_exp_f32", 0xc2ff0000, 0},
      {"v_exp_f32", 0x30800000, 0x3f800000},
      {"v_sin_f32", 0x3e800000, 0x3f800000},
      {"v_cos_f32", 0x3f000000, 0xbf800000},
      {"v_rcp_f64", 0x3ff8000000000000, 0x3fe5555554000000},
      {"v_rcp_f64", 0x4000000000000000, 0x3fe0000000000000},
      {"v_rcp_f64", 0x3ff0000000000001, 0x3fefffffffffffff},
      {"v_rcp_f64", 0x3fffffffffffffff, 0x3fe0000000000001},
      {"v_rcp_f64", 0x7fe0000000000000, 0x0008000000000000},
      {"v_rcp_f64", 0x0008000000000000, 0x7fe0000000000000},
      {"v_rcp_f64", 0x0000000000000001, 0x7ff0000000000000},
      {"v_rsq_f64", 0x0000000000000001, 0x6180000000000000},
      {"v_sqrt_f64", 0x0000000000000001, 0x1e60000000000000},
  };
  for (const auto& [name, x, result] : kCases)
    EXPECT_EQ(OneInstruction(Unary(name)).Evaluate({x})->result, result) << name << " " << std::hex << x;
}

using Function = double (*)(double);
double Reciprocal(double x) { return 1 / x; }
double ReciprocalRoot(double x) { return 1 / std::sqrt(x); }
// The chip's sine and cosine take turns, not radians: a quarter turn, 0x3e800000, gives 1.
double Sine(double turns) { return std::sin(2 * M_PI * turns); }
double Cosine(double turns) { return std::cos(2 * M_PI * turns); }

struct Bound {
  const char* name;
  Function truth;
  // Both need the same sign, and from has to be the one nearer to zero. LargestError steps upwards
  // through the bit patterns, which grow with the magnitude, so negative ranges run from -1e-37 to
  // -1e37.
  double from, to;
  double units;           // of a single float's last place
  // Sine and cosine need it around their zeros, where the truth gets so small that an error
  // relative to it says little.
  bool absolute = false;  // the units are those of values just below 1
};

// At points that are spread evenly over the bit patterns, with both ends.
template <class T>
double LargestError(const Bound& bound) {
  constexpr uint64_t kPoints = 3001;
  OneInstruction one(Unary(bound.name));
  const uint64_t first = ToBits(static_cast<T>(bound.from)), last = ToBits(static_cast<T>(bound.to));
  double largest = 0;
  for (uint64_t n = 0; n <= kPoints; ++n) {
    // The step is rounded down, so the steps alone would miss the end: from 1 to 2 it is 0x800000
    // / 3001 = 2795, which leaves 813 patterns over. The last round takes the end itself.
    const auto x = static_cast<BitsOf<T>>(n == kPoints ? last : first + (last - first) / kPoints * n);
    // The truth is computed in double, so for singles its own rounding doesn't count.
    const double truth = bound.truth(FromBits<T>(x));
    const double error = std::fabs(FromBits<T>(one.Evaluate({x})->result) - truth);
    // Scales the error by the last place of a single float at the truth's exponent, for doubles as
    // well. For 1 / 1.5 the exponent is -1, so the error is multiplied by 2^24, and 0x3f2aaaaa is
    // about 0.67 units off. ilogb has no useful exponent for 0, so -1 stands in.
    const double units = std::ldexp(error, 23 - (bound.absolute || truth == 0 ? -1 : std::ilogb(truth)));
    // std::max would drop a NaN, because comparisons with it are false. Infinity exceeds every
    // bound.
    if (std::isnan(units)) return INFINITY;
    largest = std::max(largest, units);
  }
  return largest;
}

TEST(Lookup, SinglesAreNearTheTruth) {
  // Short ranges are sampled densely, long ones go through many exponents. The ends keep sources
  // and results among the normal numbers, as singles run in the default mode: 2^-126 is the
  // smallest normal, and 127.9 stays below the overflow at 128. The logarithm has ranges close
  // around 1, where its truth is near zero and a unit is tiny.
  const Bound kBounds[] = {
      {"v_rcp_f32", Reciprocal, 1, 2, 1},          {"v_rcp_f32", Reciprocal, -1e-37, -1e37, 1},
      {"v_rsq_f32", ReciprocalRoot, 1, 4, 1},      {"v_rsq_f32", ReciprocalRoot, 1e-37, 1e38, 1},
      {"v_sqrt_f32", std::sqrt, 1, 4, 1},          {"v_sqrt_f32", std::sqrt, 1e-37, 1e38, 1},
      {"v_exp_f32", std::exp2, 1, 2, 1},           {"v_exp_f32", std::exp2, 1e-9, 127.9, 1},
      {"v_exp_f32", std::exp2, -1e-9, -126, 1},    {"v_log_f32", std::log2, 0.5, 2, 2},
      {"v_log_f32", std::log2, 0.98, 1.07, 2},     {"v_log_f32", std::log2, 0.9998, 1.0004, 2},
      {"v_log_f32", std::log2, 1e-37, 1e38, 2},    {"v_sin_f32", Sine, 1, 2, 2.5, true},
      {"v_sin_f32", Sine, -1e-9, -100, 2.5, true}, {"v_sin_f32", Sine, 1e-30, 5e-5, 1},
      {"v_cos_f32", Cosine, 1, 2, 2.5, true},      {"v_cos_f32", Cosine, -1e-9, -100, 2, true},
  };
  for (const Bound& bound : kBounds)
    EXPECT_LE(LargestError<float>(bound), bound.units) << bound.name << " from " << bound.from;
}

// Newton's steps in the expansions count on it.
TEST(Lookup, DoublesAreAsGoodAsSingles) {
  // The long ranges include denormals, which Unary keeps. 1 / 6e-309 is about 1.67e308 and still
  // finite.
  const Bound kBounds[] = {
      {"v_rcp_f64", Reciprocal, 1, 2, 1},
      {"v_rcp_f64", Reciprocal, 6e-309, 1.7e308, 1},
      {"v_rsq_f64", ReciprocalRoot, 1, std::nextafter(4, 0), 1},
      {"v_rsq_f64", ReciprocalRoot, 1e-320, 1.7e308, 1},
      {"v_sqrt_f64", std::sqrt, 1, std::nextafter(4, 0), 1},
      {"v_sqrt_f64", std::sqrt, 1e-320, 1.7e308, 1},
  };
  for (const Bound& bound : kBounds)
    EXPECT_LE(LargestError<double>(bound), bound.units) << bound.name << " from " << bound.from;
}

TEST(Lookup, HalvesAreOffByOneAtMost) {
  const std::pair<const char*, Function> kFunctions[] = {
      {"v_rcp_f16", Reciprocal}, {"v_rsq_f16", ReciprocalRoot}, {"v_sqrt_f16", std::sqrt},
      {"v_exp_f16", std::exp2},  {"v_log_f16", std::log2},      {"v_sin_f16", Sine},
      {"v_cos_f16", Cosine}};
  for (const auto& [name, truth] : kFunctions) {
    OneInstruction one(Unary(name));
    // Goes through the positive normal halves, up to the infinity at 0x7c00. The odd step varies
    // the low bits from one exponent to the next.
    for (uint16_t x = 0x0400; x < 0x7c00; x += 17) {
      const wave::Half expected =
          wave::toHalf(truth(wave::toDouble({x})), wave::Rounding::NearestEven, false);
      const auto got = static_cast<uint16_t>(one.Evaluate({x})->result);
      // Zeros of different signs are 0x8000 apart as patterns, so they have to be let through
      // before the check below.
      if (wave::toDouble({got}) == wave::toDouble(expected)) continue;  // also zeros of different signs
      // Neighbouring patterns of one sign are neighbouring halves, so a distance of 1 is one last
      // place, also from the largest finite value to infinity.
      ASSERT_NEAR(got, expected.bits, 1) << name << " " << std::hex << x;
    }
  }
}

}  // namespace
