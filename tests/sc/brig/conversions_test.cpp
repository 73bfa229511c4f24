/*
 * Runs `cvt` instructions on lists of awkward values and compares register 0 with what the host
 * computes for the same input. ForEach expands a type list into one call per type, and Text turns
 * a pair of types into a one-instruction program. A Check function then compiles that program once
 * as HsailOps and loops over the values with SetNumber, Run and GetNumber. Host rounding modes are
 * switched only around a single cast and set back to nearest, because the integer checks rely on
 * that default. Conversions to and from b1 use tables of bit patterns instead, and the last test
 * asks what SCCHIP_VESSA compiles.
 */
#include <algorithm>
#include <cfenv>

#include "sc/brig/float_cases.h"

using namespace sc;

namespace {

// ---- types ----

template <class T>
constexpr const char* kName = nullptr;
template <>
constexpr const char* kName<uint8_t> = "u8";
template <>
constexpr const char* kName<uint16_t> = "u16";
template <>
constexpr const char* kName<uint32_t> = "u32";
template <>
constexpr const char* kName<uint64_t> = "u64";
template <>
constexpr const char* kName<int8_t> = "s8";
template <>
constexpr const char* kName<int16_t> = "s16";
template <>
constexpr const char* kName<int32_t> = "s32";
template <>
constexpr const char* kName<int64_t> = "s64";
template <>
constexpr const char* kName<Half> = "f16";
template <>
constexpr const char* kName<float> = "f32";
template <>
constexpr const char* kName<double> = "f64";

// An empty tag: it carries the type list as template arguments, so that ForEach can deduce the
// pack from a plain function argument.
template <class... T>
struct Types {};
using Integers = Types<uint8_t, uint16_t, uint32_t, uint64_t, int8_t, int16_t, int32_t, int64_t>;
using Floats = Types<Half, float, double>;

// Passes a zero value of each type in list order. The visitors here use only its decltype, so a
// type must be default constructible to be listed.
template <class Visit, class... T>
void ForEach(Types<T...>, Visit&& visit) {
  (visit(T{}), ...);
}

// Register names follow the size of the type, and `rounding` must bring its own trailing
// underscore. Text<Half, double>("near_") gives "cvt_near_f16_f64 $s0, $d1;", and an empty
// rounding gives "cvt_f16_f64 $s0, $d1;".
template <class To, class From>
std::string Text(const std::string& rounding) {
  return "cvt_" + rounding + kName<To> + "_" + kName<From> + (sizeof(To) == 8 ? " $d0, " : " $s0, ") +
         (sizeof(From) == 8 ? "$d1;" : "$s1;");
}

template <class T>
std::vector<T> IntegerValues() {
  std::vector<T> values;
  // Each pattern is cut to the width of T, so narrow types see some values twice: 0x8001 is 1
  // again for u8. The large ones sit around ties. 0x1000001 is 2^24 + 1, midway between two
  // floats, and 0x8000008000000000 is midway between two floats 2^40 apart, with its successor
  // just above the middle. 0xfffffffffffffbff lies just below the middle of two doubles 2048
  // apart.
  for (const uint64_t bits :
       {uint64_t{0}, uint64_t{1}, uint64_t{5}, uint64_t{0x7f}, uint64_t{0x80}, uint64_t{0xff},
        uint64_t{0x7fff}, uint64_t{0x8001}, uint64_t{0x1000001}, uint64_t{0x1000003}, uint64_t{0x7fffffff},
        uint64_t{0xffffff80}, uint64_t{0x100000001}, uint64_t{0x8000008000000000},
        uint64_t{0x8000008000000001}, uint64_t{0x8000018000000000}, uint64_t{0x7fffffffffffffff},
        uint64_t{0xfffffffffffffbff}, ~uint64_t{0}})
    values.push_back(static_cast<T>(bits));
  return values;
}

// Floats have no overload of their own: they are promoted to the double one, which is exact.
double Wide(Half x) { return wave::toDouble(x); }
double Wide(double x) { return x; }

// ---- to integers ----

template <class To, class From>
void CheckIntToInt() {
  HsailOps ops(Text<To, From>(""));
  for (const From x : IntegerValues<From>()) {
    SetNumber(ops, 1, x);
    ops.Run();
    const To expected = static_cast<To>(x);
    EXPECT_EQ(GetNumber<To>(ops), expected) << ops.Text() << int64_t(x);
    // GetNumber drops the upper bits of a narrow result, so the whole register is compared as
    // well. The pattern 0x80 has to read as 128 for u8 and as -128 for s8.
    if constexpr (sizeof(To) < 4) {
      // Narrow values fill their register, extended by their type.
      EXPECT_EQ(ops.Get<int32_t>("$s0"), int32_t{expected}) << ops.Text() << int64_t(x);
    }
  }
}

// CheckFloatToInt adds "_" or "_sat_" to the name, giving for example cvt_upi_sat_u8_f32. The
// function for neari follows the host's current rounding mode, so it needs that to be nearest.
constexpr struct {
  const char* name;
  double (*round)(double x);
} kIntegerRoundings[] = {
    {"neari", [](double x) { return std::nearbyint(x); }},
    {"zeroi", [](double x) { return std::trunc(x); }},
    {"upi", [](double x) { return std::ceil(x); }},
    {"downi", [](double x) { return std::floor(x); }},
};

template <class To, class From>
void CheckFloatToInt(const char* rounding, double (*round)(double), bool saturate) {
  using L = std::numeric_limits<To>;
  // The first whole number above the range, 2^31 for s32. It is used instead of L::max() because
  // the largest 64-bit integers aren't doubles: 2^63 - 1 would round up to 2^63 and let that value
  // pass as fitting.
  const double end = std::ldexp(1.0, L::digits);
  HsailOps ops(Text<To, From>(std::string(rounding) + (saturate ? "_sat_" : "_")));
  for (const From x : FloatValues<From>()) {
    // Rounding comes before the range check because it decides the outcome: for u32, -0.5 fits
    // with zeroi, as it becomes -0, but not with downi, where it becomes -1. A NaN fails both
    // comparisons and so never fits.
    const double whole = round(Wide(x));
    const bool fits = whole >= static_cast<double>(L::min()) && whole < end;
    if (!fits && !saturate) continue;  // the program must not do that
    // NaN has to be tested first, or it would fall through to L::min(). Infinities take the last
    // two branches like other values out of range: for u8, 1234.5 saturates to 255 and -1 to 0.
    const To expected = std::isnan(whole) ? To{0}
                        : fits            ? static_cast<To>(whole)
                        : whole > 0       ? L::max()
                                          : L::min();
    SetNumber(ops, 1, x);
    ops.Run();
    EXPECT_EQ(GetNumber<To>(ops), expected) << rounding << saturate << " of " << NumberText(x) << ops.Text();
  }
}

TEST(Conversions, IntegersFromIntegers) {
  ForEach(Integers(), [](auto to) {
    ForEach(Integers(), [](auto from) { CheckIntToInt<decltype(to), decltype(from)>(); });
  });
}

TEST(Conversions, IntegersFromFloats) {
  for (const auto& rounding : kIntegerRoundings)
    for (const bool saturate : {false, true})
      ForEach(Integers(), [&](auto to) {
        ForEach(Floats(), [&](auto from) {
          CheckFloatToInt<decltype(to), decltype(from)>(rounding.name, rounding.round, saturate);
        });
      });
}

// ---- to floats ----

constexpr struct {
  // Every mode is listed twice, since CheckToFloat lets the host round to float and double but
  // wave::toHalf round to Half. The name ends in an underscore because Text puts the type right
  // after it.
  const char* name;
  int host;
  wave::Rounding half;
} kFloatRoundings[] = {
    {"near_", FE_TONEAREST, wave::Rounding::NearestEven},
    {"zero_", FE_TOWARDZERO, wave::Rounding::Zero},
    {"up_", FE_UPWARD, wave::Rounding::Up},
    {"down_", FE_DOWNWARD, wave::Rounding::Down},
};

// `name`, `hostRounding` and `halfRounding` must mean the same mode. Just one of the last two is
// used, depending on To.
template <class To, class From>
void CheckToFloat(const char* name, int hostRounding, wave::Rounding halfRounding,
                  const std::vector<From>& values) {
  HsailOps ops(Text<To, From>(name));
  for (const From x : values) {
    To expected;
    if constexpr (std::is_same_v<To, Half>) {
      // The reference doesn't know doubles that are denormal.
      const auto wide = static_cast<double>(x);
      const bool isTiny = wide != 0 && std::fabs(wide) < 0x1p-100;
      // A 64-bit integer above 2^53 may already have been rounded in `wide`. That can't change the
      // half float, because such values are far beyond its maximum of 65504.
      expected = wave::toHalf(isTiny ? std::copysign(0x1p-100, wide) : wide, halfRounding, true);
    } else {
      std::fesetround(hostRounding);
      // Volatile makes the result be stored before the mode is set back, and keeps the cast from
      // being folded at compile time under the default mode.
      volatile To rounded = static_cast<To>(x);
      std::fesetround(FE_TONEAREST);
      expected = rounded;
    }
    SetNumber(ops, 1, x);
    ops.Run();
    const To result = GetNumber<To>(ops);
    EXPECT_TRUE(SameValue(result, expected)) << name << NumberText(x) << " gives " << NumberText(result)
                                             << ", not " << NumberText(expected) << "\n"
                                             << ops.Text();
  }
}

TEST(Conversions, FloatsFromIntegers) {
  for (const auto& rounding : kFloatRoundings)
    ForEach(Floats(), [&](auto to) {
      ForEach(Integers(), [&](auto from) {
        using From = decltype(from);
        CheckToFloat<decltype(to)>(rounding.name, rounding.host, rounding.half, IntegerValues<From>());
      });
    });
}

TEST(Conversions, RoundToNarrowerFloatsOnce) {
  // Also numbers near the middle of two half floats: nearer than a single float can tell.
  std::vector<double> doubles = FloatValues<double>();
  // Half floats near 1 are 0x0.004 apart, so 0x1.002p0 is a tie and goes to 1 with near.
  // 0x1.002000000001p0 has to go up to 0x1.004p0, but by way of a float it would become the tie
  // first and end at 1. 65520 is the tie between 65504 and overflow, and 0x1p-25 the one between 0
  // and the smallest denormal. Both signs are needed because up and down treat them differently.
  for (const double x : {0x1.002p0, 0x1.002000000001p0, 0x1.001fffffffffp0, 0x1.006p0, 65519.99999999,
                         65520.0, 0x1p-24, 0x1.8p-24, 0x1p-25, 0x1.0000000001p-25})
    doubles.insert(doubles.end(), {x, -x});
  // This rounds only the inputs. The expected results are computed from the floats themselves, so
  // nothing is lost in the comparison.
  const std::vector<float> floats(doubles.begin(), doubles.end());
  for (const auto& rounding : kFloatRoundings) {
    CheckToFloat<Half>(rounding.name, rounding.host, rounding.half, doubles);
    CheckToFloat<Half>(rounding.name, rounding.host, rounding.half, floats);
    CheckToFloat<float>(rounding.name, rounding.host, rounding.half, doubles);
  }
}

// Takes no rounding, as each value of the narrower type exists in the wider one. Both sides are
// compared as doubles, including the sign of zero.
template <class To, class From>
void CheckExact() {
  HsailOps ops(Text<To, From>(""));
  for (const From x : FloatValues<From>()) {
    SetNumber(ops, 1, x);
    ops.Run();
    EXPECT_TRUE(SameValue(Wide(GetNumber<To>(ops)), Wide(x))) << NumberText(x) << ops.Text();
  }
}

TEST(Conversions, WiderAndEqualFloats) {
  CheckExact<float, Half>();
  CheckExact<double, Half>();
  CheckExact<double, float>();
}

TEST(Conversions, DenormalsVanishOnRequest) {
  // 2^-140 is denormal as a float but an ordinary number as a double, so a zero can only come from
  // flushing the source.
  HsailOps single("cvt_ftz_f64_f32 $d0, $s1;");
  SetNumber(single, 1, 0x1p-140f);
  single.Run();
  EXPECT_EQ(single.Get<double>("$d0"), 0);
}

// ---- truth values ----

TEST(Conversions, TakeWhateverIsNotZeroForTrue) {
  // The true integers have a single bit set where a test of too few bits would miss it: 1 << 32 is
  // zero in the low half of $d1. Among the floats, -0 is false, NaN is true, and a denormal is
  // true unless ftz flushes it.
  const struct {
    const char* text;
    uint64_t source;
    bool expected;
  } kToB1[] = {
      {"cvt_b1_u8 $c0, $s1;", 0x80, true},
      {"cvt_b1_s16 $c0, $s1;", 0, false},
      {"cvt_b1_u32 $c0, $s1;", 0x10000, true},
      {"cvt_b1_s64 $c0, $d1;", uint64_t{1} << 32, true},
      {"cvt_b1_u64 $c0, $d1;", 0, false},
      {"cvt_b1_f16 $c0, $s1;", 0x8000, false},
      {"cvt_b1_f16 $c0, $s1;", 0x0001, true},
      {"cvt_ftz_b1_f16 $c0, $s1;", 0x0001, false},
      {"cvt_b1_f16 $c0, $s1;", 0x7e00, true},
      {"cvt_b1_f32 $c0, $s1;", 0x80000000, false},
      {"cvt_b1_f32 $c0, $s1;", 1, true},
      {"cvt_ftz_b1_f32 $c0, $s1;", 1, false},
      {"cvt_b1_f64 $c0, $d1;", 0x7ff8000000000000, true},
      {"cvt_b1_b1 $c0, $c1;", 1, true},
  };
  for (const auto& test : kToB1) {
    HsailOps ops(test.text);
    // The source is the three characters after the first comma, such as "$s1". An $s register is
    // set with 32 bits, $d and $c registers with 64.
    const char* source = std::strstr(test.text, ", ") + 2;
    const std::string name(source, 3);
    name == "$s1" ? ops.Set("$s1", static_cast<uint32_t>(test.source)) : ops.Set(name.c_str(), test.source);
    ops.Run();
    EXPECT_EQ(ops.Get<uint64_t>("$c0") & 1, test.expected) << test.text << test.source;
  }
  const struct {
    const char* text;
    // The bits that true becomes in the target type: 1 for integers, the encoding of 1.0 for
    // floats, as 0x3c00 for f16. False must give all zero bits.
    uint64_t one;
  } kFromB1[] = {
      {"cvt_u8_b1 $s0, $c1;", 1},           {"cvt_s32_b1 $s0, $c1;", 1},
      {"cvt_u64_b1 $d0, $c1;", 1},          {"cvt_f16_b1 $s0, $c1;", 0x3c00},
      {"cvt_f32_b1 $s0, $c1;", 0x3f800000}, {"cvt_f64_b1 $d0, $c1;", 0x3ff0000000000000},
  };
  for (const auto& test : kFromB1)
    for (const bool source : {false, true}) {
      HsailOps ops(test.text);
      ops.Set("$c1", uint64_t{source});
      ops.Run();
      const uint64_t result =
          std::strstr(test.text, "$d0") ? ops.Get<uint64_t>("$d0") : ops.Get<uint32_t>("$s0");
      EXPECT_EQ(result, source ? test.one : 0) << test.text;
    }
}

TEST(Conversions, OldChipsRefuseDoublesToLongs) {
  // The store makes $d0 count as used, so that the conversion's result matters if it is written
  // there.
  const auto compile = [](const std::string& conversion) {
    HsailProgram program("kernel &k(kernarg_u64 %to) {" + conversion + R"(
        ld_kernarg_u64 $d2, [%to];
        st_global_u64 $d0, [$d2];
      };)",
                         SCCHIP_VESSA);
    program.BuildGraph();
  };
  EXPECT_THROW(compile("cvt_s64_f64 $d0, 1.5;"), CompileError);
  // The same conversion is accepted here, since its result in $d1 is never read and $d0 gets a
  // constant.
  EXPECT_NO_THROW(compile("cvt_s64_f64 $d1, 1.5; mov_b64 $d0, 0;"));
  // The shorter conversion does run on this chip; 2.5 is a tie and goes to the even 2.
  HsailOps ops("cvt_neari_s32_f64 $s0, $d1;", SCCHIP_VESSA);
  ops.Set("$d1", 2.5);
  ops.Run();
  EXPECT_EQ(ops.Get<int32_t>("$s0"), 2);
}

}  // namespace
