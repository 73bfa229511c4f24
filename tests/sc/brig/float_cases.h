/*
 * Supplies test values for float types and moves numbers in and out of the registers of an
 * HsailOps. The type of a number decides the register: 8 bytes use $d, anything smaller $s.
 * SetNumber and GetNumber must agree on this with the program's text, which callers write
 * themselves.
 */
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <type_traits>

#include "sc/brig/hsail.h"
#include "wave/half.h"

using namespace sc;

using wave::Half;

// Every kind of number that a float type has.
template <class T>
std::vector<T> FloatValues() {
  using L = std::numeric_limits<T>;
  std::vector<T> values = {0,        1,      T(0.5),    T(1.5),        T(2.5),
                           T(0.1),   3,      T(1234.5), L::min(),      L::denorm_min(),
                           L::max(), T(3e9), T(5e18),   L::infinity(), T{1} + L::epsilon()};
  const size_t count = values.size();
  // The count is taken beforehand because the vector grows in the loop. Negating the leading 0
  // yields -0.
  for (size_t i = 0; i < count; ++i) values.push_back(-values[i]);
  values.push_back(L::quiet_NaN());
  return values;
}
template <>
inline std::vector<Half> FloatValues<Half>() {
  // Given as bits, with both sides of the denormal border: 0x03ff is the largest denormal, 0x0400
  // the smallest normal number.
  return {{0x0000}, {0x8000}, {0x3c00}, {0xbc00}, {0x3c01}, {0x3e00}, {0x4100}, {0xc100}, {0x2e66}, {0x4d6b},
          {0x0400}, {0x8400}, {0x0001}, {0x8001}, {0x03ff}, {0x7bff}, {0xfbff}, {0x7c00}, {0xfc00}, {0x7e00}};
}

inline bool SameValue(Half a, Half b) {
  return a.bits == b.bits || (std::isnan(wave::toDouble(a)) && std::isnan(wave::toDouble(b)));
}
template <class T>
bool SameValue(T a, T b) {
  if constexpr (std::is_floating_point_v<T>)
    if (std::isnan(a) && std::isnan(b)) return true;
  // Compares bytes, since == would take -0 for +0.
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

// Registers number 1 to 3 are set, number 0 is read. Half floats and narrow integers fill 32 bits.
template <class T>
void SetNumber(HsailOps& ops, int number, const T& value) {
  // Half floats leave the upper 16 bits zero, while narrow integers are extended according to
  // their sign.
  const std::string reg = (sizeof(T) == 8 ? "$d" : "$s") + std::to_string(number);
  if constexpr (std::is_same_v<T, Half>)
    ops.Set(reg.c_str(), uint32_t{value.bits});
  else if constexpr (sizeof(T) < 4)
    ops.Set(reg.c_str(), static_cast<int32_t>(value));
  else
    ops.Set(reg.c_str(), value);
}
template <class T>
T GetNumber(HsailOps& ops) {
  const char* reg = sizeof(T) == 8 ? "$d0" : "$s0";
  if constexpr (std::is_same_v<T, Half>)
    return {static_cast<uint16_t>(ops.Get<uint32_t>(reg))};
  else if constexpr (sizeof(T) < 4)
    return static_cast<T>(ops.Get<int32_t>(reg));
  else
    return ops.Get<T>(reg);
}

template <class T>
std::string NumberText(const T& value) {
  if constexpr (std::is_same_v<T, Half>)
    return NumberText(wave::toDouble(value));
  else
    return testing::PrintToString(value);
}
