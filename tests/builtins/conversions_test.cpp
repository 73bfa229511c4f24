// Conversions between all types in each rounding, and halves in memory, equal the host's.
#include <algorithm>
#include <cfenv>
#include <cmath>

#include "kernels.h"

namespace {

struct Rounding {
  const char* suffix;
  int toInteger, toFloat;
};
// Without a suffix, OpenCL truncates to integers but rounds to the nearest float, hence two modes
// in each row. checkRoundingToHalves relies on the order of the rows.
constexpr Rounding kRoundings[] = {{"", FE_TOWARDZERO, FE_TONEAREST},
                                   {"_rte", FE_TONEAREST, FE_TONEAREST},
                                   {"_rtz", FE_TOWARDZERO, FE_TOWARDZERO},
                                   {"_rtp", FE_UPWARD, FE_UPWARD},
                                   {"_rtn", FE_DOWNWARD, FE_DOWNWARD}};

// A long double holds every value of every type. None where the standard leaves the result open.
template <class To>
std::optional<To> converted(long double x, const Rounding& rounding, bool saturates, bool isFromFloat) {
  constexpr bool kToFloat = std::is_floating_point_v<To>;
  std::fesetround(kToFloat ? rounding.toFloat : rounding.toInteger);
  // The volatile variables keep the compiler from folding the conversion or moving it out from
  // between the two fesetround calls.
  volatile long double source = x;
  const volatile long double result =
      kToFloat ? static_cast<long double>(To(source)) : std::nearbyint(source);
  std::fesetround(FE_TONEAREST);
  if (kToFloat) return std::isnan(x) ? std::nullopt : std::optional(To(result));
  const long double inRange =
      std::clamp<long double>(+result, std::numeric_limits<To>::min(), std::numeric_limits<To>::max());
  if (saturates) return std::isnan(x) ? 0 : To(inRange);
  // An integer wraps through __int128, which holds every 64-bit value: 300 becomes 44 as uint8_t.
  // A float is compared after rounding, so for an unsigned type -0.5 gives 0 towards zero, but is
  // left open when it is rounded down to -1.
  return isFromFloat && inRange != result ? std::nullopt : std::optional(To(__int128(result)));
}

template <class From>
std::vector<From> sourcesOf() {
  if constexpr (std::is_integral_v<From>) {
    return cornersOf<From>();
  } else {
    std::vector<From> values{NAN,
                             INFINITY,
                             -INFINITY,
                             -0.0f,
                             1e30f,
                             From(1e-20),
                             From(-1e-20),
                             From(0.1),
                             std::numeric_limits<From>::max(),
                             std::numeric_limits<From>::lowest()};
    for (const int64_t corner : cornersOf<int64_t>())
      for (const From fraction : {0.0, 0.25, 0.5, -0.5}) values.push_back(corner + fraction);
    // Each edge is the first value beyond an integer type, and its neighbour the last one below:
    // for 2^31 as a float, 2147483520.
    for (const From edge : {0x1p31, 0x1p32, 0x1p63, 0x1p64})
      values.insert(values.end(), {edge, std::nextafter(edge, From(0))});
    return values;
  }
}

template <class From, class To>
void checkConversions() {
  std::vector<std::pair<Rounding, bool>> kinds;
  // One kernel makes every kind of conversion. Each statement stores a row of results and moves
  // out on by the global size, so kind k of item i lands at k * size + i.
  std::string source =
      "kernel void run(global " + nameOf<To>() + "* out, global " + nameOf<From>() + "* in) {\n";
  for (const bool saturates : {false, true}) {
    for (const Rounding& rounding : kRoundings) {
      // Only integer results can saturate, so they have 10 kinds and floats 5.
      if (saturates && std::is_floating_point_v<To>) continue;
      source += "out[get_global_id(0)] = convert_" + nameOf<To>() + (saturates ? "_sat" : "") +
                rounding.suffix + "(in[get_global_id(0)]); out += get_global_size(0);\n";
      kinds.emplace_back(rounding, saturates);
    }
  }
  std::vector<From> in = sourcesOf<From>();
  std::vector<To> out(in.size() * kinds.size());
  compile(source + "}", kChipFor<To>).run("run", itemsInRow(in.size()), {out, in});
  for (size_t i = 0; i < out.size(); ++i) {
    // Undoes the kernel's layout: with 10 sources, result 23 is kind 2 of source 3.
    const auto& [rounding, saturates] = kinds[i / in.size()];
    const From x = in[i % in.size()];
    const std::optional<To> expected = converted<To>(x, rounding, saturates, std::is_floating_point_v<From>);
    if (!expected) continue;
    ASSERT_EQ(out[i], *expected) << nameOf<To>() << (saturates ? "_sat" : "") << rounding.suffix << " of "
                                 << std::hexfloat << +x;
  }
}

// The fold over the comma runs checkConversions once for each target type, so ten typed tests
// cover 100 pairs.
template <class... Types>
struct AllTypes {
  using List = testing::Types<Types...>;
  template <class From>
  static void checkFrom() {
    (checkConversions<From, Types>(), ...);
  }
};
using Scalars =
    AllTypes<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, uint64_t, float, double>;

template <class T>
class Conversions : public testing::Test {};
TYPED_TEST_SUITE(Conversions, Scalars::List);
TYPED_TEST(Conversions, EqualTheHost) { Scalars::checkFrom<TypeParam>(); }

// ---- halves ----

constexpr uint16_t kHalfInfinity = 0x7c00, kHalfSign = 0x8000;

// Infinity's bits give the number that would follow the largest one.
double magnitudeOf(uint16_t half) {
  // The mask with 31 also drops the sign. Exponent 0 counts in steps of 2^-24; otherwise 1024
  // restores the leading bit: 0x3c00 has exponent 15 and gives 1024 * 2^-10 = 1. Infinity's 0x7c00
  // gives 65536, which follows 65504.
  const int exponent = half >> 10 & 31, fraction = half & 1023;
  return exponent == 0 ? std::ldexp(fraction, -24) : std::ldexp(fraction + 1024, exponent - 25);
}

TEST(Halves, AllLoadAndStoreBack) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel}) {
    std::vector<uint16_t> halves(1 << 16), stored(halves.size());
    // Each pattern sits at its own index, so further down a half serves as the index of its
    // results.
    for (size_t i = 0; i < halves.size(); ++i) halves[i] = i;
    std::vector<float> loaded(halves.size());
    compile(R"(kernel void run(global half* halves, global float4* loaded, global half* stored) {
      const size_t id = get_global_id(0);
      vstore_half4(loaded[id] = vload_half4(id, halves), id, stored);
    })",
            chip)
        .run("run", itemsInRow(halves.size() / 4), {halves, loaded, stored});
    for (const uint16_t half : halves) {
      const uint16_t bits = half & ~kHalfSign;
      if (bits > kHalfInfinity) {
        // A NaN may change its bits on the way, so both results need only be some NaN.
        ASSERT_TRUE(std::isnan(loaded[half]) && (stored[half] & ~kHalfSign) > kHalfInfinity) << half;
        continue;
      }
      ASSERT_EQ(loaded[half],
                (bits == kHalfInfinity ? INFINITY : magnitudeOf(bits)) * (half == bits ? 1 : -1));
      ASSERT_EQ(stored[half], half);
    }
  }
}

// The numbers lie between a half and the next: just off the first, around the middle, and just before the
// second.
template <class T>
void checkRoundingToHalves(wave::Chip chip) {
  std::vector<T> in;
  std::vector<uint16_t> expected;
  for (const uint16_t below : {0, 1, 2, 0x3ff, 0x400, 0x3bff, 0x3c00, 0x3c01, 0x7bfe, 0x7bff}) {
    const uint16_t above = below + 1;
    const T low = magnitudeOf(below), high = magnitudeOf(above), middle = (low + high) / 2;
    for (const T x : {low + (high - low) / 4096, std::nextafter(middle, low), middle,
                      std::nextafter(middle, high), std::nextafter(high, low)}) {
      // A tie goes to the pattern with an even last bit. Between 0x7bff and infinity's bits the
      // middle is 65520, and it goes up to infinity since 0x7bff is odd.
      const uint16_t nearest = x < middle || (x == middle && below % 2 == 0) ? below : above;
      in.insert(in.end(), {x, -x});
      // Five results for each number, in the order of kRoundings. For -x the two directed
      // roundings change places: up is then towards zero, and so gives below.
      expected.insert(expected.end(), {nearest, nearest, below, above, below});
      for (const uint16_t bits : {nearest, nearest, below, below, above})
        expected.push_back(bits | kHalfSign);
    }
  }
  std::string source =
      "kernel void run(global half* out, global " + nameOf<T>() + "* in) { out += 5 * get_global_id(0);";
  for (const Rounding& rounding : kRoundings)
    source += std::string("vstore_half") + rounding.suffix + "(in[get_global_id(0)], 0, out++);";
  std::vector<uint16_t> out(expected.size());
  compile(source + "}", chip).run("run", itemsInRow(in.size()), {out, in});
  for (size_t i = 0; i < out.size(); ++i)
    ASSERT_EQ(out[i], expected[i]) << std::hexfloat << in[i / 5] << kRoundings[i % 5].suffix;
}

TEST(Halves, AreRoundedAsAsked) {
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel}) {
    checkRoundingToHalves<float>(chip);
    checkRoundingToHalves<double>(chip);
  }
}

}  // namespace
