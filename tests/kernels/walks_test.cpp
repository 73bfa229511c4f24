// Loops that take all work-items through an array at one pace, whose offset the wave shares.
#include <gtest/gtest.h>

#include <numeric>

#include "runtime.h"

namespace {

// The same text is compiled for the host. Indices go up and down, and some wrap around on their way.
// clang-format off
#define WALKS                                                                                              \
  for (int i = 0; i < n; i++) x = x * 31 + a[l * 8 + i];                                                   \
  for (int i = 0; i < n; i++) x = x * 31 + a[i * n + l] + a[i + 3];                                        \
  for (int i = 0; i < n; i++) x = x * 31 + a[i * m + l + 64];                                              \
  for (uint i = 1; i < (uint)n; i += 2) x = x * 31 + a[(int)(i * 4294967292u + (uint)l) + 64];             \
  for (uint i = 0; i < (uint)n; i++) x = x * 31 + a[(int)((i + 0x7ffffff0u) * 2 + (uint)l + 64u)];         \
  for (uint i = 0; i < (uint)n * 2; i += 2) x = x * 31 + a[i * ((0u - (uint)n) >> 1) + (uint)l + 64u];     \
  for (uint i = 0; i < (uint)n; i += 2)                                                                    \
    x = x * 31 + (a + 512)[(int)(i * ((((uint)n + 0x1fffff7u) & 0x1ffffffu) << 6) + (uint)(l & 63))];      \
  for (size_t i = 0; i < (size_t)n; i += 2)                                                                \
    x = x * 31 + a[i * (((size_t)n + 0x7fffffffffffffd8) & 0x7fffffffffffffff) + (size_t)l + 512];         \
  for (int i = 0; i < n; i++) x = x * 31 + bytes[l * n + i] + bytes[(int)(uchar)(i * 100 + l)];            \
  for (size_t i = 2; i < (size_t)n; i++) x = x * 31 + a[l * (size_t)n - i + 8];                            \
  for (int i = n - 1; i >= 0; i--) x = x * 31 + a[l + i * 5];                                              \
  for (int i = 0; i < n; i++) { if (i & 1) x = x * 31 + a[i * n + l]; if (x % 61 == 0) break; }            \
  for (int i = 0; i < l; i++) { if (a[i * 3 + l] & 4) continue; x = x * 31 + a[i * n + l]; }               \
  for (int i = l - 1; i < n; i += 3) x = x * 31 + a[i + 1];                                                \
  { char i = (char)(l * 2 + 64); x = x * 31 + a[i + 128]; }                                                \
  { int i = n; do x = x * 31 + a[l + i]; while (++i < 4); }                                                \
  for (int i = 0; i < n; i++) for (int j = 0; j < i; j++) x = x * 31 + a[(i * n + j) * 4 + l];             \
  { global const uint* p = a + l; for (int i = 0; i < n; i++) x = x * 31 + *p++; }                         \
  { global const uint* p = a + l;                                                                          \
    for (int i = 0; i < n; i++, p += 3) { if (*p & 1) continue; x = x * 31 + p[5]; } }                     \
  { global const uint* p = a + l; do x = x * 31 + *p; while (*++p & 3); x += p[-1]; }                      \
  { global const uchar* p = bytes + l; for (int i = 0; i < n; i++) x = x * 31 + *p++; x += *p; }           \
  { global const uint* p = a + l + 99;                                                                     \
    for (int i = 0; i < n; i++) x = x * 31 + p[i * m] + p[i * m + 800]; }                                  \
  { global const uint* p = a + 99;                                                                         \
    for (int i = 0; i < n; i++) x = x * 31 + p[i * m] + p[i * m * 3 / 3 + l]; }                            \
  { int at = a[3] & 7; for (int i = 0; i < n; i++) x = x * 31 + a[at + i * m + 99]; }                      \
  for (int i = 0; i < n; i++) x = x * 31 + a[i * m + group_of(l) + 64];                                    \
  for (long i = 0; i < n; i++) x = x * 31 + a[i * m + l + 64] + a[(i * 2 + 1) * m + l + 128];              \
  for (uint i = 0; i < (uint)n; i++) x = x * 31 + a[i * (uint)m + (uint)l + 64u];                          \
  for (int i = 0; i < n; i++) x = x * 31 + bytes[i * m + l + 64] + (bytes + l)[(long)i * m + 64];          \
  { global const uint* p = a + 99; for (int i = 0; i < n; i++, p += m) x = x * 31 + p[l] + p[l + 800]; }   \
  { global const uint* p = a + 99;                                                                         \
    for (int i = 0; i < n; i++, p += m) { x = x * 31 + p[l] + p[3]; if (x % 61 == 0) break; } x += p[l]; } \
  { int at = l + 99; for (int i = 0; i < n; i++, at += m) x = x * 31 + a[at] + a[at * 2]; x += at; }       \
  { uint at = l - 9u; for (int i = 0; i < n; i++, at += m) x = x * 31 + a[at + 99u] + bytes[at + 99u]; }   \
  { int at = (a[3] & 7) + 99; for (int i = 0; i < n; i++, at += m) x = x * 31 + a[at]; }                   \
  { size_t at = l + 99; for (int i = 0; i < n; i++, at += m) x = x * 31 + a[at] + bytes[at]; }             \
  for (int i = l + m; i <= l + n; i++) x = x * 31 + a[i + 8] * a[i - l + n];                               \
  for (int i = m / 2; i <= n / 2; i++) x = x * 31 + a[l + i + 8] * (a + 8)[i + n / 2];
// clang-format on
#define TEXT_OF(...) #__VA_ARGS__
#define EXPANDED_TEXT_OF(...) TEXT_OF(__VA_ARGS__)

constexpr int kItems = 64, kWords = 1024;

using uchar = uint8_t;

#define global
#define group_of(l) ((l) / kItems)
uint32_t walk(const uint32_t* a, const uchar* bytes, int l, int n, int m) {
  using uint = uint32_t;
  uint x = 0;
  WALKS
  return x;
}
#undef global
#undef group_of

TEST(Walks, ReachTheSameElements) {
  const std::string source = std::string(R"(
#define group_of(l) (int)get_group_id(0)
kernel void walk(global const uint* a, global const uchar* bytes, global uint* results, int n, int m) {
  int l = get_global_id(0);
  uint x = 0;
)") + EXPANDED_TEXT_OF(WALKS) +
                             "\n  results[l] = x;\n}\n";
  std::vector<uint32_t> words(kWords), results(kItems);
  std::iota(words.begin(), words.end(), 1000);
  for (uint32_t& word : words) word *= 2654435761u;
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    wave::Executable program(wave::Language::OpenCl, source, {chip, ""});
    for (const int n : {1, 2, 8}) {
      program.run("walk", {{kItems}, {kItems}}, {words, words, results, n, -n});
      for (int l = 0; l < kItems; ++l)
        ASSERT_EQ(results[l], walk(words.data(), reinterpret_cast<const uchar*>(words.data()), l, n, -n))
            << nameOf(chip) << ", item " << l << ", n = " << n;
    }
  }
}

// The wave counts one offset, and accesses add it for nothing.
TEST(Walks, CostAnAdditionInEachRound) {
  constexpr int kRounds = 64;
  const std::pair<const char*, int> cases[] = {
      {"for (int i = 0; i < n; i++) x += a[i * w + l];", 7},
      {"for (int i = 0; i < n; i++) x += a[l * w + i] * a[i * w + l];", 10},
      {"global const uint* p = a + l; for (int i = 0; i < n; i++) x += p[i * w];", 7},
      {"global const uint* p = a + l; for (int i = 0; i < n; i++) results[l] = x += *p++;", 7},
      {"global const uint* p = a + l; while (n--) x += *p++;", 6},
      {"global const uint* p = a; for (int i = 0; i < n; i++, p += w) x += p[l];", 7},
      {"for (int i = 0, at = l; i < n; i++, at += w) x += a[at];", 7},
      {"for (int i = l; i < l + n; i++) x += a[i];", 6},
      {"for (int i = 0; i < n; i++) x += a[l + i] * c[i + w];", 13},
      {"int r = n / 2; for (int i = -r; i <= r; i++) x += a[l + r + i] * c[i + r];", 14},
      {"for (int i = 0; i < (uint)n; i++) x += a[i + l];", 6},
      {"global const uchar* p = (global const uchar*)a + l; for (int i = 0; i < (size_t)n; i++) x += p[i];",
       7},
  };
  std::vector<uint32_t> words(2 * kRounds + kItems), results(kItems);
  for (const auto& [body, most] : cases) {
    wave::Executable program(wave::Language::OpenCl,
                             "kernel void k(global const uint* a, constant uint* c, global uint* results,"
                             " int n, int w) {"
                             " uint l = get_local_id(0), x = 0; " +
                                 std::string(body) + " results[l] = x; }",
                             {wave::Chip::Sabrel, ""});
    const auto run = [&](int rounds) {
      program.run("k", {{kItems}, {kItems}}, {words, words, results, rounds, 1});
      return program.instructions;
    };
    EXPECT_LE(run(2 * kRounds) - run(kRounds), kRounds * most) << body;
  }
}

TEST(Walks, EndWhereEachWorkItemLeavesThem) {
  constexpr const char* kSource = R"(
kernel void mark(global uint* results) {
  global uint* own = results + get_global_id(0) * 16;
  uint sum = 60;
  int i;
  for (i = 0; i < get_global_id(0) % 11; i++) sum += own[i];
  sum += own[i];
  own[i] = 7;
  own[12] = sum;
})";
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    std::vector<uint32_t> results(kItems * 16);
    wave::Executable program(wave::Language::OpenCl, kSource, {chip, ""});
    program.run("mark", {{kItems}, {kItems}}, {results});
    for (int l = 0; l < kItems; ++l)
      EXPECT_EQ(results[l * 16 + l % 11], 7u) << nameOf(chip) << ", item " << l;
  }
}

TEST(Walks, PassByALimitThatTheyNeverReach) {
  constexpr const char* kSource = R"(
kernel void search(global uint* results, global const uint* a, int most) {
  uint l = get_global_id(0), sum = 0;
  for (int i = 0; i < most; i++) {
    uint found = a[l + i];
    sum += found;
    if (found % 64 == 0) break;
    results[l + 64] += found;
  }
  results[l] = sum;
})";
  std::vector<uint32_t> words(2 * kItems);
  std::iota(words.begin(), words.end(), 1);
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    std::vector<uint32_t> results(2 * kItems);
    wave::Executable program(wave::Language::OpenCl, kSource, {chip, ""});
    program.run("search", {{kItems}, {kItems}}, {results, words, (1 << 30) + 1});
    for (int l = 0; l < kItems; ++l)
      EXPECT_EQ(results[l], (65 + l) * (64 - l) / 2) << nameOf(chip) << ", item " << l;
  }
}

// The first store may lie before the start of the item's words, so that all bases are biased.
TEST(Walks, HandOnTheIndexOfEachWorkItemsLastIteration) {
  constexpr const char* kSource = R"(
kernel void last(global uint* results, global const ushort* a, global const uint* b, int n, long m) {
  uint l = get_local_id(0), sum = 0, last = 0;
  global uint* own = results + l;
  own[64 + (uint)m] ^= 5;
  for (short i = 220; i != n + (int)(l & 3) * -5; i += -5) {
    last = a[(i & 15) * 4];
    sum ^= b[(i & 15) * 4];
  }
  results[l] = last + (sum & 1);
})";
  std::vector<uint32_t> words(kItems);
  std::iota(words.begin(), words.end(), 1000);
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    std::vector<uint32_t> results(2 * kItems);
    wave::Executable program(wave::Language::OpenCl, kSource, {chip, ""});
    program.run("last", {{kItems}, {kItems}}, {results, words, words, 210, uint64_t{0}});
    for (int l = 0; l < kItems; ++l) {
      uint32_t sum = 0, last = 0;
      for (int i = 220; i != 210 - (l & 3) * 5; i -= 5) {
        last = words[(i & 15) * 2] & 0xffff;
        sum ^= words[(i & 15) * 4];
      }
      EXPECT_EQ(results[l], last + (sum & 1)) << nameOf(chip) << ", item " << l;
    }
  }
}

// The wave has one number for all, and goes on after some have left.
TEST(Walks, HandOnTheAddressOfEachWorkItemsLastIteration) {
  const struct {
    const char *next, *behind;
    int64_t (*toNext)(int64_t);
    int (*toRead)(int);
  } cases[] = {
      {"s + m * 2", "l & 1", [](int64_t s) { return s + 2; }, [](int l) { return l & 1; }},
      {"s * 2 + 1 & 31", "2", [](int64_t s) { return (s * 2 + 1) & 31; }, [](int) { return 2; }},
  };
  std::vector<uint32_t> words(kItems);
  std::iota(words.begin(), words.end(), 1000);
  for (const auto& each : cases) {
    const std::string source = std::string(R"(
kernel void last(global uint* results, global const uint* a, long m) {
  uint l = get_local_id(0), sum = 0;
  global const uint* at = a;
  long s = 0;
  for (uint i = 0; i <= (l & 7); i++) {
    at = a + s;
    sum += *at;
    s = )") + each.next + ";\n  }\n  results[l] = sum + at[" +
                               each.behind + "];\n}\n";
    for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
      std::vector<uint32_t> results(kItems);
      wave::Executable program(wave::Language::OpenCl, source, {chip, ""});
      program.run("last", {{kItems}, {kItems}}, {results, words, uint64_t{1}});
      for (int l = 0; l < kItems; ++l) {
        uint32_t sum = 0;
        int64_t s = 0, at = 0;
        for (int i = 0; i <= (l & 7); ++i, s = each.toNext(s)) sum += words[at = s];
        EXPECT_EQ(results[l], sum + words[at + each.toRead(l)])
            << nameOf(chip) << ", " << each.next << ", item " << l;
      }
    }
  }
}

// A grid's last group may be smaller than the size that a kernel requires, and so may those of another kernel
// that calls this one.
TEST(Walks, GoRoundAsOftenAsTheirGroupIsLarge) {
  constexpr const char* kSource = R"(
kernel __attribute__((reqd_work_group_size(64, 1, 1))) void strides(global uint* results) {
  int l = get_local_id(0);
  uint exact = 0, all = 0, some = 0, down = 0;
  for (int i = l; i < 256; i += 64) exact = exact * 5 + i;
  for (int i = l; i < 256; i += get_local_size(0)) all = all * 5 + i;
  for (uint i = l; i < 250; i += 64) some = some * 5 + i;
  for (int i = 255 - l; i >= 0; i -= 64) down = down * 5 + i;
  results[get_global_id(0)] = exact + all * 3 + some * 7 + down * 11;
}
kernel void caller(global uint* results) { strides(results); }
)";
  const auto walk = [](int first, int end, int step) {
    uint32_t sum = 0;
    for (int i = first; step > 0 ? i < end : i >= end; i += step) sum = sum * 5 + i;
    return sum;
  };
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel}) {
    wave::Executable program(wave::Language::OpenCl, kSource, {chip, ""});
    for (const auto& [kernel, size] : {std::pair{"strides", 64u}, {"caller", 100u}}) {
      constexpr uint32_t kGrid = 140;
      std::vector<uint32_t> results(kGrid);
      program.run(kernel, {{kGrid}, {size}}, {results});
      for (uint32_t i = 0; i < kGrid; ++i) {
        const uint32_t l = i % size, items = std::min(size, kGrid - i / size * size);
        EXPECT_EQ(results[i], walk(l, 256, 64) + walk(l, 256, items) * 3 + walk(l, 250, 64) * 7 +
                                  walk(255 - l, 0, -64) * 11)
            << nameOf(chip) << ", " << kernel << ", item " << i;
      }
    }
  }
}

}  // namespace
