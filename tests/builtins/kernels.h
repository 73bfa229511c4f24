// What the tests of the built-in library share: a way to device code, and interesting integers.
#pragma once
#include <gtest/gtest.h>

#include <limits>
#include <set>

#include "clang.h"
#include "runtime.h"

inline wave::Executable compile(const std::string& source, wave::Chip chip = wave::Chip::Sabrel) {
  return {wave::Language::Spir, spirOf(source), {chip}};
}

inline wave::Launch itemsInRow(size_t count) { return {{static_cast<uint32_t>(count)}, {64}}; }

template <class T>
std::string nameOf() {
  if (std::is_floating_point_v<T>) return sizeof(T) == 4 ? "float" : "double";
  return (std::is_signed_v<T> ? "" : "u") + std::string(sizeof(T) == 1   ? "char"
                                                        : sizeof(T) == 2 ? "short"
                                                        : sizeof(T) == 4 ? "int"
                                                                         : "long");
}

// Each of a typed test's types meets one of the chips.
template <class T>
constexpr wave::Chip kChipFor = std::is_signed_v<T> == (sizeof(T) == 4) ? wave::Chip::Sabrel
                                                                        : wave::Chip::Vessa;

// All values of 8 bits; of wider types those around zero, the limits, and where narrower types and floats
// end.
template <class T>
std::vector<T> cornersOf() {
  std::set<T> values{T(0x5a5a5a5a5a5a5a5a), T(0x123456789abcdef1)};
  for (int value = 0; value < (sizeof(T) == 1 ? 256 : 4); ++value) values.insert(value);
  for (int bit : {0, 7, 8, 15, 16, 24, 31, 32, 53, 62, 63})
    for (int step : {-1, 0, 1})
      values.insert({T((uint64_t{1} << bit) + step), T(step - (uint64_t{1} << bit))});
  return {values.begin(), values.end()};
}
