/*
 * Checks the text of floats at ten significant digits, including signed zero, the largest and
 * smallest values, infinity and NaN.
 */
#include "support/text.h"

#include <gtest/gtest.h>

#include <cmath>

using kcl::ShFloatToString;

TEST(ShFloatToString, WritesTenDigits) {
  // Floats near 1234567890 lie 128 apart, so that value is held, and written, as 1234567936.
  const struct {
    float value;
    const char* text;
  } cases[] = {{0.0f, "0.0"},
               {-0.0f, "-0.0"},
               {0.1f, "0.1000000015"},
               {100.0f, "100.0"},
               {-1234567890.0f, "-1234567936"},
               {12345678901.0f, "1.234567885e10"},
               {1e-10f, "0.0000000001000000013"},
               {3.402823466e38f, "3.402823466e38"},
               {1.401298464e-45f, "1.401298464e-45"},
               {-INFINITY, "-inf"},
               {NAN, "nan"}};
  for (const auto& c : cases) EXPECT_EQ(ShFloatToString(c.value), c.text);
}
