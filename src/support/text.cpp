#include "support/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <iterator>

namespace kcl {
namespace {

char lowerCase(char c) { return 'A' <= c && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

}  // namespace

std::string lowerCase(std::string_view text) {
  std::string result(text);
  for (char& c : result) c = lowerCase(c);
  return result;
}

bool equalsIgnoringCase(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char one, char other) { return lowerCase(one) == lowerCase(other); });
}

std::string ShFloatToString(float value) {
  constexpr int kDigits = 10;
  if (std::isnan(value)) return "nan";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";

  char text[32] = {};  // a digit, a point, the other digits, "e", the exponent
  std::to_chars(text, std::end(text), std::fabs(double{value}), std::chars_format::scientific, kDigits - 1);
  std::string digits = text[0] + std::string(text + 2, kDigits - 1);
  const int exponent = std::atoi(text + kDigits + 2);
  const std::string sign = std::signbit(value) ? "-" : "";

  const int point = exponent + 1;  // digits before it
  if (point < 1 - kDigits || point > kDigits)
    return sign + digits.insert(1, ".") + "e" + std::to_string(exponent);
  if (point == kDigits) return sign + digits;
  std::string fixed = point > 0 ? digits.insert(point, ".") : "0." + std::string(-point, '0') + digits;
  const size_t last = fixed.find_last_not_of('0');
  fixed.resize(last + (fixed[last] == '.' ? 2 : 1));
  return sign + fixed;
}

}  // namespace kcl
