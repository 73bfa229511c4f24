/*
 * Computes on the host what test kernels shall leave in their buffers, from inputs that are the
 * same on every run. Each launch function packs inputs, expected contents and plain values into a
 * KernelLaunch, and the order of its Buffer, Result and Value calls is the order in which
 * ArgumentSegment lays out the arguments. After a run, Differences holds the actual contents
 * against the expected ones. Arithmetic or argument order that changes here must change in the
 * kernel's text too, which CorpusKernel gets from a generator or a file.
 */
#include "kernels/corpus.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <numeric>
#include <random>
#include <sstream>
#include <stdexcept>

#include "kernels/sha256.h"
#include "source_path.h"
#include "support/bytes.h"
#include "wave/half.h"

// ---- comparing ----

namespace {

template <class T>
T Load(const uint8_t* from) {
  T value;
  std::memcpy(&value, from, sizeof(value));
  return value;
}

std::string Show(const KernelArgument& argument, const uint8_t* element) {
  std::ostringstream text;
  if (argument.type == KernelArgument::Float) text << Load<float>(element) << " = ";
  if (argument.type == KernelArgument::Double) text << Load<double>(element) << " = ";
  text << "0x" << std::hex;
  for (size_t i = argument.elementSize; i-- > 0;) text << element[i] / 16 << element[i] % 16;
  return text.str();
}

// Equal bits come first, so an infinity matches itself although inf - inf is NaN. Without a
// tolerance, 0 and -0 differ. The tolerance is relative to `b`, so the expected value has to be
// the second: 1e-3 allows 0.002 around 2.
bool Equal(const KernelArgument& argument, const uint8_t* a, const uint8_t* b) {
  if (std::memcmp(a, b, argument.elementSize) == 0) return true;
  if (argument.type == KernelArgument::Bits) return false;
  const bool isFloat = argument.type == KernelArgument::Float;
  const double x = isFloat ? Load<float>(a) : Load<double>(a);
  const double y = isFloat ? Load<float>(b) : Load<double>(b);
  if (std::isnan(x) && std::isnan(y)) return true;  // nobody promises their bits
  return argument.tolerance != 0 && std::fabs(x - y) <= argument.tolerance * std::fabs(y);
}

}  // namespace

std::string KernelArgument::Differences(const uint8_t* actual) const {
  constexpr int kShown = 8;
  const size_t count = expected.size() / elementSize;
  std::string text;
  int differences = 0;
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* is = actual + i * elementSize;
    const uint8_t* shouldBe = expected.data() + i * elementSize;
    // The counter goes up only for elements that differ, and goes on after the eighth: 10
    // differences give 8 lines and a last one with the total.
    if (Equal(*this, is, shouldBe) || ++differences > kShown) continue;
    text += "[" + std::to_string(i) + "] is " + Show(*this, is) + ", not " + Show(*this, shouldBe) + "\n";
  }
  if (differences > kShown)
    text += std::to_string(differences) + " of " + std::to_string(count) + " differ\n";
  return text;
}

// Places each argument at a multiple of its own size, a buffer counting as its 8-byte address. For
// Saxpy the addresses go to 0 and 8, the float to 16 and the count to 20; these 24 bytes are then
// filled up to 32. Values take up an entry of `addresses` too, which isn't read.
std::vector<uint8_t> KernelLaunch::ArgumentSegment(const std::vector<uint64_t>& addresses) const {
  std::vector<uint8_t> segment;
  for (size_t i = 0; i < arguments.size(); ++i) {
    std::vector<uint8_t> bytes = arguments[i].bytes;
    if (arguments[i].IsBuffer()) {
      bytes.resize(sizeof(uint64_t));
      kcl::storeAs(bytes.data(), addresses[i]);
    }
    segment.resize(kcl::alignUp(segment.size(), bytes.size()));
    segment.insert(segment.end(), bytes.begin(), bytes.end());
  }
  segment.resize(kcl::alignUp(segment.size(), 16));  // small arguments are read as whole words
  return segment;
}

// ---- the kernels ----

namespace {

using Words = std::vector<uint32_t>;
using Longs = std::vector<uint64_t>;
using Floats = std::vector<float>;
using Doubles = std::vector<double>;

// The same on every run.
template <class T>
std::vector<T> Random(size_t count, T below) {
  // The count is the seed, so two calls with the same count draw the same sequence. In
  // SmallMemory, which asks for 128 twice, each byte is therefore the low byte of the short at its
  // index.
  std::mt19937 random(static_cast<uint32_t>(count));
  std::vector<T> numbers(count);
  for (T& number : numbers) {
    if constexpr (std::is_floating_point_v<T>) {
      number = static_cast<T>(random()) * T{0x1p-32} * below;
    } else {
      number = static_cast<T>(random() % below);
    }
  }
  return numbers;
}

// `compute` gets each number with its index, and its return type sets that of the results. The
// call inside decltype isn't evaluated, so an empty vector is fine.
template <class T, class Compute>
auto Map(const std::vector<T>& numbers, Compute&& compute) {
  std::vector<decltype(compute(numbers[0], 0u))> results;
  for (uint32_t i = 0; i < numbers.size(); ++i) results.push_back(compute(numbers[i], i));
  return results;
}

// Both buffers are longer than the count, so elements from 150 on must come back unchanged. There
// is no tolerance: the kernel has to round as the host does.
KernelLaunch Saxpy() {
  constexpr uint32_t kCount = 150;  // the last lanes have nothing to do
  const Floats x = Random(200, 8.0f), before = Random(201, 1.0f);
  Floats after = before;
  for (uint32_t i = 0; i < kCount; ++i) after[i] = 1.7f * x[i] + before[i];
  return KernelLaunch{{192, 1, 1}}.Buffer(x).Buffer(before, after).Value(1.7f).Value(kCount);
}

KernelLaunch Reduction() {
  const Words numbers = Random(768, 1u << 31);
  Words sums(3);
  for (size_t i = 0; i < numbers.size(); ++i) sums[i / 256] += numbers[i];
  return KernelLaunch{{768, 1, 1}, {256, 1, 1}}.Buffer(numbers).Result(sums);
}

KernelLaunch Scan() {
  const Words before = Random(512, 1u << 31);
  Words after(before.size());
  for (size_t i = 0; i < before.size(); ++i) after[i] = before[i] + (i % 256 ? after[i - 1] : 0);
  return KernelLaunch{{512, 1, 1}, {256, 1, 1}}.Buffer(before, after);
}

KernelLaunch Matrix() {
  constexpr uint32_t kSize = 24;
  const Floats a = Random(kSize * kSize, 2.0f), b = Random(kSize * kSize, 3.0f);
  // For at = 50 the row is 50 / 24 = 2 and the column 50 % 24 = 2, so a is read from 48 in steps
  // of 1 and b from 2 in steps of 24.
  const Floats c = Map(a, [&](float, uint32_t at) {
    float sum = 0;
    for (uint32_t k = 0; k < kSize; ++k) sum += a[at / kSize * kSize + k] * b[k * kSize + at % kSize];
    return sum;
  });
  return KernelLaunch{{kSize, kSize, 1}, {8, 8, 1}}.Buffer(a).Buffer(b).Result(c).Value(kSize);
}

KernelLaunch BitonicSort() {
  // As int, numbers from 0x80000000 up are negative and sort to the front. Each group sorts its
  // own 256, so the halves aren't merged.
  const auto before = Map(Random(512, 0xffffffffu), [](uint32_t n, uint32_t) { return static_cast<int>(n); });
  auto after = before;
  std::sort(after.begin(), after.begin() + 256);
  std::sort(after.begin() + 256, after.end());
  return KernelLaunch{{512, 1, 1}, {256, 1, 1}}.Buffer(before, after);
}

// MD5's block function for a single block of 16 words, without the padding and length of a whole
// MD5.
void AddDigest(const uint32_t* message, Words* digests) {
  constexpr uint32_t kStart[] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  constexpr uint32_t kTurns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  uint32_t a = kStart[0], b = kStart[1], c = kStart[2], d = kStart[3];
  for (uint32_t i = 0; i < 64; ++i) {
    const uint32_t mixed[] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
    const uint32_t words[] = {i, 5 * i + 1, 3 * i + 5, 7 * i};
    // The whole part of |sin(i + 1)| * 2^32, with the angle in radians. The sine stays below 1, so
    // the product fits 32 bits.
    const auto sine = static_cast<uint32_t>(std::fabs(std::sin(i + 1.0)) * 0x1p32);
    const uint32_t sum = a + mixed[i / 16] + message[words[i / 16] % 16] + sine;
    const uint32_t turn = kTurns[i / 16][i % 4];
    // The innermost exchange runs first: b takes the new value while its old one moves to c, c's
    // to d and d's to a. Turns lie between 4 and 23, so neither shift reaches 32, which would be
    // undefined.
    a = std::exchange(d, std::exchange(c, std::exchange(b, b + (sum << turn | sum >> (32 - turn)))));
  }
  digests->insert(digests->end(), {a + kStart[0], b + kStart[1], c + kStart[2], d + kStart[3]});
}

KernelLaunch Hash() {
  const Words messages = Random(64 * 16, 0xffffffffu);
  Words digests;
  for (uint32_t i = 0; i < 64; ++i) AddDigest(&messages[16 * i], &digests);
  return KernelLaunch().Buffer(messages).Result(digests);
}

KernelLaunch Mandelbrot() {
  constexpr uint32_t kWidth = 24, kHeight = 16, kLimit = 40;
  // The zeros passed to Map only set the number of points. Point 30 is in column 6 of row 1, so x
  // = -1.25 and y = -0.875. The first test holds for any point, so the count is at least 1.
  const Words steps = Map(Words(kWidth * kHeight), [](uint32_t, uint32_t at) {
    const float x = static_cast<float>(at % kWidth) * 0.125f + -2.0f;
    const float y = static_cast<float>(at / kWidth) * 0.125f + -1.0f;
    uint32_t n = 0;
    for (float a = 0, b = 0; n < kLimit && a * a + b * b <= 4; ++n) {
      // `real` needs the old a and b, and the new b needs the old a, so a is overwritten last.
      const float real = a * a - b * b;
      b = a * b;
      b = b + b + y;
      a = real + x;
    }
    return n;
  });
  return KernelLaunch{{kWidth, kHeight, 1}, {8, 8, 1}}
      .Result(steps)
      .Value(-2.0f)
      .Value(-1.0f)
      .Value(0.125f)
      .Value(kLimit);
}

// A body takes four floats: three coordinates and a factor for its pull. The fourth stays as it
// was in both results, because they start as copies.
KernelLaunch Nbody() {
  constexpr uint32_t kCount = 64;
  constexpr float kTime = 0.05f;
  const Floats bodies = Random(4 * kCount, 4.0f), speeds = Random(4 * kCount, 0.5f);
  Floats moved = bodies, speedsAfter = speeds;
  for (uint32_t i = 0; i < kCount; ++i) {
    double pull[3] = {};
    for (uint32_t other = 0; other < kCount; ++other) {
      // The 0.01 keeps the divisor above zero even for a body paired with itself, which adds no
      // pull.
      double way[3], square = 0.01f;
      for (uint32_t k = 0; k < 3; ++k) {
        way[k] = bodies[4 * other + k] - bodies[4 * i + k];
        square += way[k] * way[k];
      }
      for (uint32_t k = 0; k < 3; ++k) pull[k] += way[k] * bodies[4 * other + 3] / std::pow(square, 1.5);
    }
    for (uint32_t k = 0; k < 3; ++k) {
      // The body moves with its new speed, so the speed must be updated first.
      speedsAfter[4 * i + k] = static_cast<float>(speeds[4 * i + k] + pull[k] * kTime);
      moved[4 * i + k] = static_cast<float>(bodies[4 * i + k] + speedsAfter[4 * i + k] * kTime);
    }
  }
  constexpr double kTolerance = 1e-3;
  return KernelLaunch()
      .Buffer(bodies)
      .Buffer(speeds, speedsAfter, kTolerance)
      .Result(moved, kTolerance)
      .Value(kCount)
      .Value(kTime);
}

// Adds 16 results for a pair, in the order the kernel has to store them. b must not be 0, for the
// divisions and the leading zeros, nor may the most negative number meet -1, as their signed
// quotient overflows.
void AddInt64Results(uint64_t a, uint64_t b, Longs* results) {
  const auto sa = static_cast<int64_t>(a), sb = static_cast<int64_t>(b);
  const auto high = static_cast<uint64_t>(static_cast<unsigned __int128>(a) * b >> 64);
  const auto signedHigh = static_cast<uint64_t>(static_cast<__int128>(sa) * sb >> 64);
  const uint32_t shift = b & 63;
  const auto bits = static_cast<uint64_t>(__builtin_popcountll(a));
  const auto zeros = static_cast<uint64_t>(__builtin_clzll(b));
  for (uint64_t result :
       {a + b, a - b, a * b, high, signedHigh, a / b, a % b, static_cast<uint64_t>(sa / sb),
        static_cast<uint64_t>(sa % sb), a << shift, a >> shift, static_cast<uint64_t>(sa >> shift),
        static_cast<uint64_t>(std::min(sa, sb)), std::max(a, b), bits | zeros << 32, sa < sb ? a : 5})
    results->push_back(result);
}

KernelLaunch Int64() {
  Longs pairs = {7, 3, 0, 1, ~uint64_t{0}, 2, uint64_t{1} << 63, 5, 5, uint64_t{1} << 63, 1, ~uint64_t{0}};
  // The pairs added from here on are odd numbers, so neither 0 nor 2^63, which keeps them within
  // what AddInt64Results can divide.
  std::mt19937_64 random(64);
  while (pairs.size() < 128) pairs.push_back(random() >> (random() % 60) | 1);
  Longs results;
  for (size_t i = 0; i < pairs.size(); i += 2) AddInt64Results(pairs[i], pairs[i + 1], &results);
  return KernelLaunch().Buffer(pairs).Result(results);
}

KernelLaunch Histogram() {
  const std::vector<uint8_t> bytes = Random(512, uint8_t{250});
  const Words before = Random(16, 100u);
  Words after = before;
  // The low four bits pick the counter: 200 counts for 8. All four groups add to the same 16
  // counters, on top of what they held.
  for (uint8_t byte : bytes) ++after[byte & 15];
  return KernelLaunch{{512, 1, 1}, {128, 1, 1}}.Buffer(bytes).Buffer(before, after);
}

KernelLaunch Calls() {
  const Words before = Random(128, 200u);
  const Words after = Map(before, [](uint32_t n, uint32_t i) {
    if (n >= 100) return n + n * n;
    for (int k = 0; k < 3; ++k) n = n % 2 ? i : n * n + i;
    return n;
  });
  return KernelLaunch{{128, 1, 1}}.Buffer(before, after);
}

// Each work-item fills its own array, then reads and overwrites it at places that depend on its
// number. At index 0 the same element is hit three times: with n = 5 and length 8, own[5] = 30
// gives the sums 30, 60 and 120.
template <uint32_t kLength>
KernelLaunch PrivateArray() {
  const Words before = Random(128, 1000u);
  const Words after = Map(before, [](uint32_t n, uint32_t i) {
    uint32_t own[kLength], sum = 0;
    for (uint32_t k = 0; k < kLength; ++k) own[k] = n * (k + 1);
    for (uint32_t k = 0; k < 3; ++k) {
      n += i;
      sum += own[n % kLength];
      own[n % kLength] = sum;
    }
    return sum;
  });
  return KernelLaunch{{128, 1, 1}}.Buffer(before, after);
}

KernelLaunch SmallMemory() {
  constexpr uint8_t kOffset = 77;
  const auto bytes = Map(Random(128, 256u), [](uint32_t n, uint32_t) { return static_cast<int8_t>(n); });
  const auto shorts = Map(Random(128, 65536u), [](uint32_t n, uint32_t) { return static_cast<int16_t>(n); });
  Words products;
  for (uint32_t i = 0; i < 128; ++i) {
    products.push_back(static_cast<uint32_t>(bytes[i] * shorts[i]));
    products.push_back(static_cast<uint8_t>(bytes[i]) * uint32_t{static_cast<uint16_t>(shorts[i])} + kOffset);
    // The neighbour's values are those from before the launch. As both buffers change in place,
    // the kernel has to read them before the neighbour writes.
    products.push_back(static_cast<uint32_t>(bytes[i ^ 1] * shorts[i ^ 1]));
  }
  const auto bytesAfter = Map(bytes, [](int8_t n, uint32_t) { return static_cast<int8_t>(n + kOffset); });
  const auto shortsAfter =
      Map(shorts, [&](int16_t n, uint32_t i) { return static_cast<int16_t>(n - bytes[i]); });
  return KernelLaunch{{128, 1, 1}}
      .Buffer(bytes, bytesAfter)
      .Buffer(shorts, shortsAfter)
      .Result(products)
      .Value(kOffset);
}

uint32_t BitsOf(float value) { return Load<uint32_t>(reinterpret_cast<const uint8_t*>(&value)); }

KernelLaunch Double() {
  // Pairs of a and b. The halves show how ties are rounded: 2.5, -2.5 and 3.5 become 2, -2 and 4
  // to nearest even, but 2, -2 and 3 when cut.
  Doubles numbers = {2.5, 4, -2.5, 3, 3.5, -7, 1e-3, 1e9, 65504, 1, 0, 0.1};
  for (double number : Random(128 - numbers.size(), 2e4)) numbers.push_back(number - 1e4);
  Doubles doubles;
  Words words;
  for (size_t i = 0; i < numbers.size(); i += 2) {
    const double a = numbers[i], b = numbers[i + 1];
    for (double result : {a + b, a - b, a * b, a / b, std::fma(a, b, a / b), std::sqrt(std::fabs(a)),
                          std::floor(a), std::min(a, b)})
      doubles.push_back(result);
    const auto single = static_cast<float>(a);
    const auto cut = static_cast<int32_t>(a), nearest = static_cast<int32_t>(std::nearbyint(a));
    // Outgrows 32 bits for large a: 65504 gives 65504196512. The results take its low word and its
    // conversion to float.
    const int64_t wide = int64_t{cut} * 1000003;
    const wave::Half half = wave::toHalf(single, wave::Rounding::NearestEven, true);
    for (uint32_t result :
         {BitsOf(single), static_cast<uint32_t>(cut), static_cast<uint32_t>(nearest),
          BitsOf(static_cast<float>(toDouble(half))), BitsOf(static_cast<float>(cut)),
          BitsOf(static_cast<float>(nearest)), static_cast<uint32_t>(wide), BitsOf(static_cast<float>(wide))})
      words.push_back(result);
  }
  return KernelLaunch().Buffer(numbers).Result(doubles).Result(words);
}

KernelLaunch TwoBreaks() {
  constexpr uint32_t kLimit = 9, kMark = 0xffffffff;
  Words chain = Random(128, 128u);
  for (size_t i = 0; i < chain.size(); i += 10) chain[i] = kMark;
  const Words ends = Map(chain, [&](uint32_t, uint32_t at) {
    for (uint32_t steps = 0;;) {
      at = chain[at];
      // The mark is tested before `at` serves as an index again. Here steps is at most 8, so this
      // way out gives 1000 to 1008 and the other a place below 128. The limit also ends chains
      // that run in circles.
      if (at == kMark) return steps + 1000;
      if (++steps == kLimit) return at;
    }
  });
  return KernelLaunch{{128, 1, 1}}.Buffer(chain).Result(ends).Value(kLimit);
}

KernelLaunch NestedLoops() {
  const Words before = Random(64, 50u);
  const Words after = Map(before, [](uint32_t n, uint32_t) {
    uint32_t sum = 0;
    for (uint32_t k = 1; k < n; ++k) {
      sum += std::gcd(n, k);
      if (sum % 4 == 0) sum += 100;
    }
    return sum;
  });
  return KernelLaunch().Buffer(before, after);
}

KernelLaunch Irreducible() {
  const Words before = Random(128, 1000u);
  // The body runs at least once, so 0 gives 1. From 1 the number goes to 2 and back to 1, which
  // makes 102.
  const Words after = Map(before, [](uint32_t n, uint32_t) {
    uint32_t steps = 0;
    do {
      if (n % 2) {
        steps += 100;
        n = 3 * n + 1;
      }
      ++steps;
      n /= 2;
    } while (n > 1);
    return steps;
  });
  return KernelLaunch{{128, 1, 1}}.Buffer(before, after);
}

KernelLaunch ReleaseAcquire() {
  const Words before = Random(64, 1000u);
  const Words seen = Map(before, [](uint32_t n, uint32_t) { return (n + 1) * 10 + 1; });
  const Words flags = Map(seen, [](uint32_t n, uint32_t) { return n + 1; });
  return KernelLaunch().Buffer(before, Words(64, 1)).Result(flags).Result(seen);
}

KernelLaunch HandOver() {
  const Words before = Random(64, 1000u);
  const Words after = Map(before, [](uint32_t n, uint32_t) { return n + 1; });
  return KernelLaunch{{128, 1, 1}, {128, 1, 1}}.Buffer(before, after).Result(Words(64, 1));
}

// A loop with a part that some lanes jump over, longer than a branch can reach.
constexpr uint32_t kFarSteps = 9000;

// Must compute what FarBranches computes, with the same factors in the same order. Numbers from
// 1000 up skip all 9000 steps of a round.
std::string FarBranchesText() {
  std::string text = R"(version 0:95:$full:$large;
kernel &far_branches(kernarg_u64 %numbers) {
  workitemabsid_u32 $s0, 0;
  shl_u32 $s0, $s0, 2;
  cvt_u64_u32 $d0, $s0;
  ld_kernarg_u64 $d1, [%numbers];
  add_u64 $d0, $d1, $d0;
  ld_global_u32 $s1, [$d0];
  mov_b32 $s2, 0;
@again:
  cmp_ge_b1_u32 $c0, $s1, 1000;
  cbr $c0, @next;
)";
  for (uint32_t i = 1; i <= kFarSteps; ++i)
    text += "  xor_b32 $s1, $s1, " + std::to_string(i * 0x1234567u) + ";\n  add_u32 $s1, $s1, " +
            std::to_string(i * 0x7654321u) + ";\n";
  return text + R"(@next:
  shr_u32 $s1, $s1, 1;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 3;
  cbr $c0, @again;
  st_global_u32 $s1, [$d0];
  ret;
};
)";
}

// ---- as a front end leaves them ----

KernelLaunch Stencil() {
  // The work-items are as many as the 16 by 8 inner cells; the border of the result stays 0.
  // Leaving it out also keeps the neighbours within the array: the first inner cell, 19, reads 18,
  // 20, 1 and 37.
  constexpr uint32_t kWidth = 18, kHeight = 10;
  const Words in = Random<uint32_t>(kWidth * kHeight, 1000);
  const Words out = Map(in, [&](uint32_t centre, uint32_t i) {
    const uint32_t x = i % kWidth, y = i / kWidth;
    if (x == 0 || y == 0 || x == kWidth - 1 || y == kHeight - 1) return 0u;
    return 4 * centre + in[i - 1] + in[i + 1] + in[i - kWidth] + in[i + kWidth];
  });
  return KernelLaunch{{kWidth - 2, kHeight - 2, 1}, {8, 8, 1}}.Buffer(in).Result(out).Value(kWidth);
}

KernelLaunch Filter() {
  constexpr uint32_t kTaps = 10;
  const Words in = Random<uint32_t>(64 + kTaps, 1000);
  const Words out = Map(Words(64), [&](uint32_t sum, uint32_t i) {
    for (uint32_t k = 0; k < kTaps; ++k) sum += in[i + k] * (3 * k + 1);
    return sum;
  });
  return KernelLaunch().Buffer(in).Result(out);
}

KernelLaunch PrivateStruct() {
  const Words before = Random<uint32_t>(64, 1000);
  return KernelLaunch().Buffer(before, Map(before, [](uint32_t n, uint32_t i) {
                                 const uint32_t low = std::min(n, 10 * i), high = std::max(n, 10 * i);
                                 return (high - low) * 3 + low;
                               }));
}

KernelLaunch ConstantBranch() {
  const Words before = Random<uint32_t>(64, 1000);
  return KernelLaunch().Buffer(before, Map(before, [](uint32_t n, uint32_t) { return n * 12 + 7; }));
}

KernelLaunch FarBranches() {
  // These take the long part in different rounds: 999 from the first on, 1999 once it is halved to
  // 999, 2000 not before the third, and 4000 never, so it ends as 500.
  const Words before = {5, 1000, 2000, 999, 1u << 31, 1999, 0, 4000};
  const Words after = Map(before, [](uint32_t n, uint32_t) {
    for (int round = 0; round < 3; ++round) {
      // n is tested only at i = 1, as the kernel branches once a round. After that all steps run,
      // even if n passes 1000 on the way.
      for (uint32_t i = 1; n < 1000 || i > 1; ++i) {
        if (i > kFarSteps) break;
        n = (n ^ i * 0x1234567u) + i * 0x7654321u;
      }
      n /= 2;
    }
    return n;
  });
  return KernelLaunch{{8, 1, 1}, {8, 1, 1}}.Buffer(before, after);
}

}  // namespace

// The numbers are the limits for vector and scalar registers, in this order. Launches are kept as
// functions, so inputs are computed only when one is called.
const std::vector<CorpusKernel> kCorpus = {
    {"saxpy", Saxpy},
    {"reduction", Reduction},
    {"scan", Scan},
    {"matrix", Matrix},
    {"bitonic_sort", BitonicSort},
    {"hash", Hash},
    {"sha256", Sha256, Sha256Text},
    {"mandelbrot", Mandelbrot},
    {"nbody", Nbody},
    {"int64", Int64},
    {"histogram", Histogram},
    {"calls", Calls, nullptr, 16},
    {"private8", PrivateArray<8>, nullptr, 12, 24},
    {"private40", PrivateArray<40>, nullptr, 12, 24},
    {"small_memory", SmallMemory},
    {"double", Double},
    {"two_breaks", TwoBreaks},
    {"nested_loops", NestedLoops},
    {"irreducible", Irreducible, nullptr, 12, 40},  // lanes that part at will wait in 24 scalar registers
    {"release_acquire", ReleaseAcquire},
    {"hand_over", HandOver},
    {"stencil", Stencil},
    {"filter", Filter},
    {"private_struct", PrivateStruct, nullptr, 12, 24},
    {"constant_branch", ConstantBranch},
    {"far_branches", FarBranches, FarBranchesText},
};

// `ending` includes the dot. A file that can't be opened throws, so it isn't taken for an empty
// text.
std::string CorpusKernel::File(const char* ending) const {
  const std::string path = sourcePath("tests/kernels/") + name + ending;
  std::ifstream file(path);
  if (!file) throw std::runtime_error("can't read " + path);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::string CorpusKernel::Text() const { return text ? text() : File(".hsail"); }
