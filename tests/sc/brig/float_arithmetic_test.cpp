/*
 * Runs float instructions on combinations of special values and demands the host's result bit for
 * bit, any NaN matching any other. Each table pairs a program text with a lambda that computes the
 * answer, and Check feeds both the same operands. Half floats have no host arithmetic, so their
 * lambdas widen to double, compute, and round once through Narrow. The native operations are
 * compared within a tolerance instead, and separate tests cover division by way of a reciprocal
 * and the class instruction.
 */
#include <algorithm>
#include <cfenv>

#include "sc/brig/float_cases.h"

using namespace sc;

namespace {

// All lambdas take three operands, even if the instruction reads fewer, so that one function
// pointer type serves a whole table. They capture nothing, which lets them convert to that pointer
// in a constexpr table.
template <class T>
struct Case {
  const char* text;  // writes register number 0 from those with the numbers 1 to 3
  T (*expected)(T a, T b, T c);
};

// All combinations of values for the registers that the instruction reads.
template <class T>
void Check(const Case<T>& test, const std::vector<T>& values, TargetChip chip = SCCHIP_SABREL) {
  // Compiled once; the loops only change registers 1 to 3 and run it again.
  HsailOps ops(test.text, chip);
  const std::string text = test.text;
  const auto valuesOf = [&](int number) {
    // The search starts at the first space, so digits in the operation's name, as in f32, don't
    // count. A digit in a constant does: 3.0f marks register 3 as read, which costs more runs but
    // changes no result.
    const bool isRead = text.find(std::to_string(number), text.find(' ')) != std::string::npos;
    // An unread register still gets one value, or its loop would never enter the body. `values`
    // must therefore not be empty. With the 31 values for float, a fused operation makes 31^3 =
    // 29791 runs.
    return isRead ? values : std::vector<T>(1, values[0]);
  };
  const std::vector<T> as = valuesOf(1), bs = valuesOf(2), cs = valuesOf(3);
  for (const T& a : as)
    for (const T& b : bs)
      for (const T& c : cs) {
        SetNumber(ops, 1, a);
        SetNumber(ops, 2, b);
        SetNumber(ops, 3, c);
        ops.Run();
        const T result = GetNumber<T>(ops);
        const T expected = test.expected(a, b, c);
        // The assertion leaves Check at the first mismatch, which avoids thousands of messages for
        // one broken instruction. The caller goes on with the next case.
        ASSERT_TRUE(SameValue(result, expected))
            << test.text << "\na " << NumberText(a) << "\nb " << NumberText(b) << "\nc " << NumberText(c)
            << "\ngives " << NumberText(result) << ", not " << NumberText(expected) << "\n"
            << ops.Text();
      }
}

template <class T>
T Flush(T value) {
  // The sign survives, so a negative denormal becomes -0. SameValue would notice the difference.
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(T{0}, value) : value;
}
// A number wins against a NaN, and -0 lies below +0.
template <class T>
T Max(T a, T b) {
  // If the values are equal, a is taken when b is negative: for +0 and -0 that gives +0, and in
  // the other order b, again +0. If only a is NaN, all conditions fail and b is returned.
  return a > b || (a == b && std::signbit(b)) || std::isnan(b) ? a : b;
}
// Negation mirrors the order, zeros included: Min(+0, -0) is -Max(-0, +0), which is -0.
template <class T>
T Min(T a, T b) {
  return -Max(-a, -b);
}
template <class T>
T Fract(T x) {
  // For a tiny negative x the difference rounds to 1, so it is capped at the largest number below
  // 1. The difference must be the first argument: std::min returns its first one if the comparison
  // fails, and so passes on the NaN that comes from NaN or infinity.
  return std::min(x - std::floor(x), std::nextafter(T{1}, T{0}));
}

// The host's sum in another rounding mode.
template <class T, class Compute>
T Rounded(int mode, Compute&& compute) {
  // The operation arrives as a callable because a plain argument would be computed before the mode
  // is set. The volatile result is stored before nearest is restored, on which all other expected
  // values rely.
  std::fesetround(mode);
  volatile T result = compute();
  std::fesetround(FE_TONEAREST);
  return result;
}

using F = float;
// Plain operations keep denormals, while the ftz ones flush operands and, where arithmetic could
// make a new denormal, the result too. fma rounds once; nfma is expected to round the product and
// the sum separately, with denormal operands and results flushed.
constexpr Case<float> kSingle[] = {
    {"add_f32 $s0, $s1, $s2;", [](F a, F b, F) { return a + b; }},
    {"sub_f32 $s0, $s1, $s2;", [](F a, F b, F) { return a - b; }},
    {"sub_f32 $s0, $s1, 1.5f;", [](F a, F, F) { return a - 1.5f; }},
    {"mul_f32 $s0, $s1, $s2;", [](F a, F b, F) { return a * b; }},
    {"div_f32 $s0, $s1, $s2;", [](F a, F b, F) { return a / b; }},
    {"fma_f32 $s0, $s1, $s2, $s3;", [](F a, F b, F c) { return std::fma(a, b, c); }},
    {"nfma_f32 $s0, $s1, $s2, $s3;", [](F a, F b, F c) { return Flush(Flush(a) * Flush(b) + Flush(c)); }},
    {"max_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Max(a, b); }},
    {"min_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Min(a, b); }},
    {"abs_f32 $s0, $s1;", [](F a, F, F) { return std::fabs(a); }},
    {"abs_f32 $s0, -2.0f;", [](F, F, F) { return 2.0f; }},
    {"neg_f32 $s0, $s1;", [](F a, F, F) { return -a; }},
    {"neg_f32 $s0, 1.0f;", [](F, F, F) { return -1.0f; }},
    {"copysign_f32 $s0, $s1, $s2;", [](F a, F b, F) { return std::copysign(a, b); }},
    {"ceil_f32 $s0, $s1;", [](F a, F, F) { return std::ceil(a); }},
    {"floor_f32 $s0, $s1;", [](F a, F, F) { return std::floor(a); }},
    {"rint_f32 $s0, $s1;", [](F a, F, F) { return std::nearbyint(a); }},
    {"trunc_f32 $s0, $s1;", [](F a, F, F) { return std::trunc(a); }},
    {"fract_f32 $s0, $s1;", [](F a, F, F) { return Fract(a); }},
    {"sqrt_f32 $s0, $s1;", [](F a, F, F) { return std::sqrt(a); }},

    {"add_ftz_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Flush(Flush(a) + Flush(b)); }},
    {"div_ftz_f32 $s0, 3.0f, $s1;", [](F a, F, F) { return Flush(3 / Flush(a)); }},
    {"max_ftz_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Max(Flush(a), Flush(b)); }},
    {"min_ftz_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Min(Flush(a), Flush(b)); }},

    {"add_up_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Rounded<F>(FE_UPWARD, [&] { return a + b; }); }},
    {"sub_down_f32 $s0, $s1, $s2;",
     [](F a, F b, F) { return Rounded<F>(FE_DOWNWARD, [&] { return a - b; }); }},
    {"mul_zero_f32 $s0, $s1, $s2;",
     [](F a, F b, F) { return Rounded<F>(FE_TOWARDZERO, [&] { return a * b; }); }},
    {"div_up_f32 $s0, $s1, $s2;", [](F a, F b, F) { return Rounded<F>(FE_UPWARD, [&] { return a / b; }); }},
};

using D = double;
// A table of its own, because Check uses one type for all operands and the result.
constexpr Case<double> kDouble[] = {
    {"add_f64 $d0, $d1, $d2;", [](D a, D b, D) { return a + b; }},
    {"sub_f64 $d0, $d1, $d2;", [](D a, D b, D) { return a - b; }},
    {"mul_f64 $d0, $d1, $d2;", [](D a, D b, D) { return a * b; }},
    {"div_f64 $d0, $d1, $d2;", [](D a, D b, D) { return a / b; }},
    {"fma_f64 $d0, $d1, $d2, $d3;", [](D a, D b, D c) { return std::fma(a, b, c); }},
    {"max_f64 $d0, $d1, $d2;", [](D a, D b, D) { return Max(a, b); }},
    {"min_f64 $d0, $d1, $d2;", [](D a, D b, D) { return Min(a, b); }},
    {"min_ftz_f64 $d0, $d1, $d2;", [](D a, D b, D) { return Min(Flush(a), Flush(b)); }},
    {"abs_f64 $d0, $d1;", [](D a, D, D) { return std::fabs(a); }},
    {"abs_f64 $d0, -2.0;", [](D, D, D) { return 2.0; }},
    {"neg_f64 $d0, $d1;", [](D a, D, D) { return -a; }},
    {"neg_f64 $d0, 2.0;", [](D, D, D) { return -2.0; }},
    {"copysign_f64 $d0, $d1, $d2;", [](D a, D b, D) { return std::copysign(a, b); }},
    {"fract_f64 $d0, $d1;", [](D a, D, D) { return Fract(a); }},
    {"sqrt_f64 $d0, $d1;", [](D a, D, D) { return std::sqrt(a); }},
    {"mul_down_f64 $d0, $d1, $d2;",
     [](D a, D b, D) { return Rounded<D>(FE_DOWNWARD, [&] { return a * b; }); }},
};
// The oldest chip has no instructions for these.
constexpr Case<double> kDoubleRoundings[] = {
    {"ceil_f64 $d0, $d1;", [](D a, D, D) { return std::ceil(a); }},
    {"floor_f64 $d0, $d1;", [](D a, D, D) { return std::floor(a); }},
    {"rint_f64 $d0, $d1;", [](D a, D, D) { return std::nearbyint(a); }},
    {"trunc_f64 $d0, $d1;", [](D a, D, D) { return std::trunc(a); }},
};

// A sum needs at most 40 bits, from 2^15 down to 2^-24, and a product 22, so a double holds both
// exactly and Narrow does the only rounding.
double Wide(Half x) { return wave::toDouble(x); }
// Doubles hold the sums and products of half floats, and what fused operations round.
Half Narrow(double x, wave::Rounding rounding = wave::Rounding::NearestEven) {
  return wave::toHalf(x, rounding, true);
}

using H = Half;
// FusedHalfSumsRoundOnce picks fma by its index 4, so new entries belong after it. For fract the
// cap is 0x1.ffcp-1, the largest half float below 1; the largest double below 1 would be rounded
// up to 1 by Narrow.
constexpr Case<Half> kHalf[] = {
    {"add_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Wide(a) + Wide(b)); }},
    {"sub_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Wide(a) - Wide(b)); }},
    {"mul_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Wide(a) * Wide(b)); }},
    {"div_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Wide(a) / Wide(b)); }},
    {"fma_f16 $s0, $s1, $s2, $s3;", [](H a, H b, H c) { return Narrow(Wide(a) * Wide(b) + Wide(c)); }},
    {"max_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Max(Wide(a), Wide(b))); }},
    {"min_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Min(Wide(a), Wide(b))); }},
    {"abs_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::fabs(Wide(a))); }},
    {"neg_f16 $s0, $s1;", [](H a, H, H) { return Narrow(-Wide(a)); }},
    {"copysign_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(std::copysign(Wide(a), Wide(b))); }},
    {"ceil_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::ceil(Wide(a))); }},
    {"floor_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::floor(Wide(a))); }},
    {"rint_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::nearbyint(Wide(a))); }},
    {"trunc_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::trunc(Wide(a))); }},
    {"fract_f16 $s0, $s1;",
     [](H a, H, H) { return Narrow(std::min(Wide(a) - std::floor(Wide(a)), 0x1.ffcp-1)); }},
    {"sqrt_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::sqrt(Wide(a))); }},
    {"add_up_f16 $s0, $s1, $s2;", [](H a, H b, H) { return Narrow(Wide(a) + Wide(b), wave::Rounding::Up); }},
};

// No exponent bits means zero or denormal, of which only the sign is kept: 0x83ff becomes 0x8000.
// Being no template, this overload is preferred to the one above for Half.
Half Flush(Half x) { return x.bits & 0x7c00 ? x : Half{static_cast<uint16_t>(x.bits & 0x8000)}; }
// Only the newest chip's conversions flush them by themselves.
constexpr Case<Half> kFlushedHalf[] = {
    {"mul_ftz_f16 $s0, $s1, $s2;",
     [](H a, H b, H) { return Flush(Narrow(Wide(Flush(a)) * Wide(Flush(b)))); }},
    {"ceil_ftz_f16 $s0, $s1;", [](H a, H, H) { return Narrow(std::ceil(Wide(Flush(a)))); }},
    {"cvt_ftz_f16_f16 $s0, $s1;", [](H a, H, H) { return Flush(a); }},
};

TEST(FloatArithmetic, EqualsTheHosts) {
  for (const TargetChip chip : {SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (const auto& test : kFlushedHalf) Check(test, FloatValues<Half>(), chip);
  for (const auto& test : kSingle) Check(test, FloatValues<float>());
  for (const auto& test : kDouble) Check(test, FloatValues<double>());
  for (const auto& test : kHalf) Check(test, FloatValues<Half>());
  // Runs on both chips because they need different code for the same results.
  for (const TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL})
    for (const auto& test : kDoubleRoundings) Check(test, FloatValues<double>(), chip);
}

// Half floats whose exact sum lies so near the middle of two that a single float can't tell.
TEST(FloatArithmetic, FusedHalfSumsRoundOnce) {
  const Case<Half>& fma = kHalf[4];
  // With a = 0x3c01 and b = 0x3bfe the product is 1 - 2^-20. Adding 0x6801, which is 2050, gives
  // slightly less than 2051, the middle between 2050 and 2052, so 2050 is right. A float would
  // round the sum to 2051 first, and the tie would then go to 2052.
  Check(fma, {{0x3c01}, {0x3bfe}, {0x6801}, {0xe801}, {0x3fff}, {0x1000}, {0x9001}, {0x0001}, {0x5bff}});
}

constexpr double kPi = 3.141592653589793;
constexpr struct {
  // Without type: the test appends _f32, _f64 and _f16.
  const char* operation;
  double (*expected)(double x);
} kNative[] = {
    {"ncos", [](double x) { return std::cos(x); }},   {"nsin", [](double x) { return std::sin(x); }},
    {"nexp2", [](double x) { return std::exp2(x); }}, {"nlog2", [](double x) { return std::log2(x); }},
    {"nrcp", [](double x) { return 1 / x; }},         {"nrsqrt", [](double x) { return 1 / std::sqrt(x); }},
    {"nsqrt", [](double x) { return std::sqrt(x); }},
};

TEST(FloatArithmetic, NativeOperationsAreNearly) {
  for (const auto& test : kNative) {
    const std::string operation = test.operation;
    HsailOps single(operation + "_f32 $s0, $s1;");
    HsailOps twice(operation + "_f64 $d0, $d1;");
    HsailOps half(operation + "_f16 $s0, $s1;");
    // All inputs are positive, so that logarithm, reciprocal and roots stay finite and a tolerance
    // makes sense.
    for (const double x : {0.25, 1.0, 3.0, kPi}) {
      SCOPED_TRACE(operation + " of " + std::to_string(x));
      SetNumber(single, 1, static_cast<float>(x));
      SetNumber(twice, 1, x);
      SetNumber(half, 1, Narrow(x));
      single.Run();
      twice.Run();
      half.Run();
      EXPECT_NEAR(GetNumber<float>(single), test.expected(x), 1e-5);
      EXPECT_NEAR(GetNumber<double>(twice), test.expected(x), 1e-5);
      // The expected value starts from the rounded input, as pi is 3.140625 in a half float. The
      // tolerance has to cover rounding the result: nexp2 gives about 8.8 there, where half floats
      // are 1/128 apart and rounding alone may be off by 0.0039.
      EXPECT_NEAR(Wide(GetNumber<Half>(half)), test.expected(Wide(Narrow(x))), 4e-3);
    }
  }
}

// With flushed denormals the reciprocal is good enough, and scaling costs nothing.
TEST(FloatArithmetic, SimpleDividendsNeedNoDivision) {
  for (const float dividend : {1.0f, 0.5f, 2.0f, 4.0f}) {
    // std::to_string writes 0.5 as "0.500000", and the added f makes it a single-precision
    // constant.
    HsailOps ops("div_ftz_f32 $s0, " + std::to_string(dividend) + "f, $s1;");
    // Looks for the prefix, so any instruction starting with v_div fails the test.
    EXPECT_EQ(ops.Text().find("v_div"), std::string::npos) << ops.Text();
    ops.Set("$s1", 8.0f);
    ops.Run();
    EXPECT_NEAR(ops.Get<float>("$s0"), dividend / 8, 1e-6);
  }
}

TEST(FloatArithmetic, TellsTheClassOfANumber) {
  const struct {
    const char* text;
    uint64_t value;
    // The one bit expected for the value. Neighbouring encodings check the borders: 0x8400 is the
    // negative normal number closest to zero and has bit 3, 0x83ff is the largest negative
    // denormal and has bit 4.
    uint32_t classes;
  } kCases[] = {
      {"class_b1_f16 $c0, $s1, $s2;", 0x7e00, 1 << 1},
      {"class_b1_f16 $c0, $s1, $s2;", 0xfc00, 1 << 2},
      {"class_b1_f16 $c0, $s1, $s2;", 0x8400, 1 << 3},
      {"class_b1_f16 $c0, $s1, $s2;", 0x83ff, 1 << 4},
      {"class_b1_f16 $c0, $s1, $s2;", 0x8000, 1 << 5},
      {"class_b1_f16 $c0, $s1, $s2;", 0x0001, 1 << 7},
      {"class_b1_f32 $c0, $s1, $s2;", 0x7fc00000, 1 << 1},
      {"class_b1_f32 $c0, $s1, $s2;", 0x80000000, 1 << 5},
      {"class_b1_f32 $c0, $s1, $s2;", 0x00000001, 1 << 7},
      {"class_b1_f64 $c0, $d1, $s2;", 0xfff0000000000000, 1 << 2},
      {"class_b1_f64 $c0, $d1, $s2;", 0x3ff0000000000000, 1 << 8},
  };
  for (const auto& test : kCases) {
    HsailOps ops(test.text);
    // Among these texts the letter d occurs only in $d1. The type of the value passed to SetNumber
    // then selects $d1 or $s1.
    const bool isDouble = std::strchr(test.text, 'd');
    isDouble ? SetNumber(ops, 1, test.value) : SetNumber(ops, 1, static_cast<uint32_t>(test.value));
    // Asks for one class at a time, bits 0 to 9, so a value must match its own class and no other.
    // The exception is a quiet NaN, which also answers to bit 0.
    for (uint32_t mask = 1; mask < 1 << 10; mask <<= 1) {
      SetNumber(ops, 2, mask);
      ops.Run();
      // Both kinds of NaN are NaNs to whoever asks for one of them here.
      const bool isNan = test.classes == 2 && mask == 1;
      EXPECT_EQ(ops.Get<uint64_t>("$c0") & 1, mask == test.classes || isNan) << test.text << mask;
    }
  }
}

}  // namespace
