#pragma once
#include <string>
#include <string_view>

namespace kcl {

constexpr bool startsWith(std::string_view text, std::string_view start) {
  return text.substr(0, start.size()) == start;
}
constexpr bool endsWith(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && text.substr(text.size() - end.size()) == end;
}

// Only the letters of ASCII have two cases here.
std::string lowerCase(std::string_view text);
bool equalsIgnoringCase(std::string_view a, std::string_view b);

// Ten significant digits.
std::string ShFloatToString(float value);

}  // namespace kcl
