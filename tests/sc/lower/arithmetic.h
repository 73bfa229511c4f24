/*
 * Gives tests the operands for divisions and roots, and the results to expect. Numbers and Floats
 * list the edge cases, which Pairs and FloatPairs combine with each other before they add random
 * ones. The random engines start from a fixed seed, so a failure comes back in the next run.
 */
#pragma once
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <vector>

// What divisions and roots shall give, and numbers at which they go wrong most easily.

// As the IR's text has it.
template <class T>
std::string Immediate(T value) {
  // Four bytes land in the lower half of a zeroed word, so an int32_t of -1 becomes #4294967295
  // and 1.0f becomes #1065353216.
  uint64_t bits = 0;
  std::memcpy(&bits, &value, sizeof(T));
  return "#" + std::to_string(static_cast<int64_t>(bits)) + (sizeof(T) == 8 ? ":8" : "");
}

// ---- integers ----

template <class T>
constexpr T kLeast = std::numeric_limits<T>::min();
template <class T>
constexpr T kMost = std::numeric_limits<T>::max();

// What divisions by zero give: the largest number or, signed, the one that is farthest from zero on the
// dividend's side.
template <class T>
T Divide(T n, T d) {
  if (d == 0) return n < 0 ? kLeast<T> : kMost<T>;
  // This quotient doesn't fit, and C++ leaves the division undefined, so it must be caught before
  // the last line. Four bytes saturate to 2147483647, eight bytes wrap to the least number.
  if (std::is_signed_v<T> && n == kLeast<T> && d == static_cast<T>(-1))
    return sizeof(T) == 4 ? kMost<T> : kLeast<T>;
  return n / d;
}
template <class T>
T Remainder(T n, T d) {
  if (d == 0) return n < 0 ? kLeast<T> : kMost<T>;
  // Dividing by -1 leaves nothing over, but the least number % -1 is undefined in C++.
  return std::is_signed_v<T> && d == static_cast<T>(-1) ? 0 : n % d;
}
// The scalar unit negates the largest number.
inline int32_t ScalarRemainder(int32_t n, int32_t d) {
  // This gives -2147483647, where Remainder gives -2147483648.
  return d == 0 && n < 0 ? -kMost<int32_t> : Remainder(n, d);
}

template <class T>
std::vector<T> Numbers() {
  std::vector<T> numbers = {0,         1,
                            2,         3,
                            6,         7,
                            8,         10,
                            14,        100,
                            641,       0x10000,
                            0x10001,   0x7fffffff,
                            kMost<T>,  kMost<T> - 1,
                            kLeast<T>, kLeast<T> + 1};
  for (T n : {1, 2, 7, 8, 100}) numbers.push_back(0 - n);
  if (sizeof(T) == 8)
    for (uint64_t n :
         {uint64_t{1} << 32, (uint64_t{1} << 32) + 1, (uint64_t{1} << 63) + 5, uint64_t{0xffffffff}})
      numbers.push_back(static_cast<T>(n));
  return numbers;
}

// All pairs of the numbers above, and random ones of all lengths.
template <class T>
std::vector<std::pair<T, T>> Pairs() {
  std::vector<std::pair<T, T>> pairs;
  for (T a : Numbers<T>())
    for (T b : Numbers<T>()) pairs.emplace_back(a, b);
  std::mt19937_64 random(1);
  const auto next = [&] {
    // The first shift keeps as many bits as T has, the second drops a random number of them, so
    // short numbers come up as often as long ones.
    return static_cast<T>(random() >> (64 - 8 * sizeof(T)) >> random() % (8 * sizeof(T)));
  };
  for (int i = 0; i < 100; ++i) {
    // Drawn on its own, because the order in which arguments are evaluated is open and the pairs
    // could differ between compilers.
    const T a = next();
    pairs.emplace_back(a, next());
  }
  return pairs;
}

// ---- floats ----

template <class T>
using BitsOf = std::conditional_t<sizeof(T) == 8, uint64_t, uint32_t>;

template <class T>
BitsOf<T> ToBits(T value) {
  BitsOf<T> bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}
template <class T>
T FromBits(BitsOf<T> bits) {
  T value;
  std::memcpy(&value, &bits, sizeof(bits));
  return value;
}

template <class T>
std::vector<T> Floats() {
  using Limits = std::numeric_limits<T>;
  std::vector<T> floats;
  for (T value : {T{0}, Limits::denorm_min(), 3 * Limits::denorm_min(), Limits::min() - Limits::denorm_min(),
                  Limits::min(), Limits::min() * 3, T{0.5}, T{1}, T{3}, T{10}, T{1.1}, Limits::max() / 4,
                  Limits::max() / 3, Limits::max(), Limits::infinity(), Limits::quiet_NaN()}) {
    floats.push_back(value);
    floats.push_back(-value);
  }
  return floats;
}

template <class T>
std::vector<std::pair<T, T>> FloatPairs() {
  std::vector<std::pair<T, T>> pairs;
  for (T a : Floats<T>())
    for (T b : Floats<T>()) pairs.emplace_back(a, b);
  std::mt19937_64 random(1);
  // Random bits rather than random values, so that exponents of all sizes occur, and NaNs as well.
  const auto next = [&] { return FromBits<T>(static_cast<BitsOf<T>>(random())); };
  for (int i = 0; i < 800; ++i) {
    const T a = next();
    pairs.emplace_back(a, next());
  }
  return pairs;
}

template <class T>
T Flush(T value) {
  // The sign survives: the negative of denorm_min() becomes -0.0.
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(T{0}, value) : value;
}
