#pragma once
#include <cstdint>

// What passes ask about the constants that they multiply and divide by.
namespace sc {

inline constexpr uint32_t kSmallestInt = 0x80000000;
inline constexpr uint32_t kLargestInt = 0x7fffffff;

inline bool IsPowerOf2(uint64_t value) { return value != 0 && (value & (value - 1)) == 0; }
inline int Log2(uint64_t value) { return 63 - __builtin_clzll(value); }

}  // namespace sc
