// Addresses that lie before their pointer, far from it, or in a loop whose counter wraps around.
#include <gtest/gtest.h>

#include "runtime.h"

namespace {

constexpr int kLanes = 64, kCases = 7;

// Each writes the number of the element that it should find.
constexpr const char* kSource = R"(
kernel void find(global const int* p, global const long* far, global int* found, int step, long away) {
  int i = get_global_id(0);
  global const int* middle = p + 256;
  global int* out = found + i * 7;
  out[0] = middle[-i - 1];
  out[1] = middle[i - step * 2];
  int sum = 0;
  for (int k = 3; k >= -3; k--) sum += middle[k * step + i] - 256;
  out[2] = sum;
  global const int* before = p - away;
  out[3] = before[far[i]];
  int last = 0;
  for (uchar k = 250; k != 4; k++) last = middle[k - i];
  out[4] = last;
  uint wrapped = i - 5u;
  int rounds = 0;
  for (int k = 0; k < 3; k++) rounds += p[wrapped + 5u + k];
  out[5] = rounds;
  out[6] = p[511 - i];
}

// Only the lanes have pointers; what they share is a distance.
kernel void choose(global const uchar* a, global const uchar* b, global int* found, long bytes) {
  int i = get_global_id(0);
  global const uchar* from = i & 1 ? a + 1024 : b + 512;
  found[i] = from[bytes];
}
)";

struct Addresses : testing::TestWithParam<wave::Chip> {};
INSTANTIATE_TEST_SUITE_P(Chips, Addresses,
                         testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel),
                         [](const auto& info) { return nameOf(info.param); });

TEST_P(Addresses, ReachWhatTheProgramMeans) {
  constexpr int kStep = 37;
  constexpr int64_t kAway = int64_t{3} << 31;
  std::vector<int> elements(512), found(kLanes * kCases);
  std::vector<int64_t> far(kLanes);
  for (size_t i = 0; i < elements.size(); ++i) elements[i] = static_cast<int>(i);
  for (int i = 0; i < kLanes; ++i) far[i] = kAway + 3 * i;
  for (const char* options : {"", "-O0"}) {
    wave::Executable program(wave::Language::OpenCl, kSource, {GetParam(), options});
    program.run("find", {{kLanes}, {kLanes}}, {elements, far, found, kStep, kAway});
    for (int i = 0; i < kLanes; ++i) {
      const std::vector<int> expected = {255 - i,     256 + i - 2 * kStep, 7 * i,  3 * i,
                                         256 + 3 - i, 3 * i + 3,           511 - i};
      EXPECT_EQ(std::vector<int>(&found[i * kCases], &found[i * kCases] + kCases), expected) << i << options;
    }
    program.run("choose", {{kLanes}, {kLanes}}, {elements, elements, found, int64_t{-4 * kStep}});
    for (int i = 0; i < kLanes; ++i) EXPECT_EQ(found[i], (i % 2 ? 256 : 128) - kStep) << i << options;
  }
}

}  // namespace
