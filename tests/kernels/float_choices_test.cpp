// Choices between floats give the very value that the program names: a NaN, or a zero with its sign.
#include <gtest/gtest.h>

#include <cmath>

#include "runtime.h"

namespace {

// The same text is compiled for the host.
// clang-format off
#define CHOICES                                                                                 \
  x < 0 ? x : 0, x < 0 ? 0 : x, x > 0 ? x : 0, x > 0 ? 0 : x, x <= 0 ? x : 0, x >= 0 ? x : 0,   \
  x < y ? x : y, x <= y ? x : y, x > y ? x : y, x >= y ? y : x,                                 \
  x < 1 ? x : 1, x > 1 ? 1 : x, x < -1 ? -1 : x, !(x > -1) ? -1 : !(x < 2) ? 2 : x,             \
  (x >= 0 ? x : 0) > 1 ? 1 : (x >= 0 ? x : 0), (x < 0 ? 0 : x) > 1 ? 1 : (x < 0 ? 0 : x),       \
  x > 0 ? -0.0F : x, x < 0 ? -0.0F : x, (float)(d > 0 ? 0 : d), (float)(d < 0 ? 0 : d),         \
  x > 0 ? y : -y, x > y ? (float)-fabs(y) : x, x < 1 ? (float)fabs(x) : -y, (float)(d < 1 ? -d : d)
// clang-format on
#define TEXT_OF(...) #__VA_ARGS__
#define EXPANDED_TEXT_OF(...) TEXT_OF(__VA_ARGS__)

constexpr int kChoices = 24;
constexpr float kValues[] = {0.0F, -0.0F, 1.0F, -1.0F, INFINITY, -INFINITY, NAN, 1.5F};

class FloatChoices : public testing::TestWithParam<wave::Chip> {};
INSTANTIATE_TEST_SUITE_P(Chips, FloatChoices,
                         testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel),
                         [](const auto& info) { return nameOf(info.param); });

TEST_P(FloatChoices, KeepNansAndTheSignsOfZeros) {
  const std::string source = std::string(R"(
kernel void choose(global const float* values, global float* chosen) {
  int i = get_global_id(0);
  float x = values[i % 8], y = values[i / 8];
  double d = x;
  float all[] = {)") + EXPANDED_TEXT_OF(CHOICES) +
                             R"(};
  for (int k = 0; k < 24; k++) chosen[i * 24 + k] = all[k];
})";
  std::vector<float> values(std::begin(kValues), std::end(kValues)), chosen(64 * kChoices);
  for (const char* options : {"", "-O0"}) {
    wave::Executable program(wave::Language::OpenCl, source, {GetParam(), options});
    program.run("choose", {{64}, {64}}, {values, chosen});
    for (int i = 0; i < 64; ++i) {
      const float x = kValues[i % 8], y = kValues[i / 8];
      const double d = x;
      const float expected[] = {CHOICES};
      for (int k = 0; k < kChoices; ++k) {
        const float found = chosen[i * kChoices + k];
        const bool isSame = std::isnan(expected[k])
                                ? std::isnan(found)
                                : found == expected[k] && std::signbit(found) == std::signbit(expected[k]);
        EXPECT_TRUE(isSame) << "choice " << k << " of " << x << " and " << y << " is " << found << options;
      }
    }
  }
}

}  // namespace
