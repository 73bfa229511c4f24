#pragma once
#include <string>

#include "hsail_asm/values.h"

// Floats as HSAIL writes them in hexadecimal: 0x1.8p3f, a significand and a power of two as in C99. Defined
// for f16_t, f32_t and f64_t.
namespace HSAIL_ASM {

template <class T>
struct IEEE754BasicTraits;

template <>
struct IEEE754BasicTraits<f16_t> {
  using Bits = uint16_t;
  static constexpr int kFractionBits = 10, kExponentBias = 15;
  static constexpr const char* suffix = "h";
  static constexpr const char* hexPrefix = "0H";  // before the bits themselves
};

template <>
struct IEEE754BasicTraits<f32_t> {
  using Bits = uint32_t;
  static constexpr int kFractionBits = 23, kExponentBias = 127;
  static constexpr const char* suffix = "f";
  static constexpr const char* hexPrefix = "0F";
};

template <>
struct IEEE754BasicTraits<f64_t> {
  using Bits = uint64_t;
  static constexpr int kFractionBits = 52, kExponentBias = 1023;
  static constexpr const char* suffix = "";
  static constexpr const char* hexPrefix = "0D";
};

// The value of a literal that the scanner has accepted. What exceeds the type's precision is cut off, not
// rounded; what exceeds its range becomes infinity or zero.
template <class T>
T readC99(const SRef& text);

// Text that readC99 reads back as the same value, NaNs apart.
template <class T>
std::string toC99str(T value);

// ---- self-tests ----
// Each gives the number of failures and writes a line to the standard error stream for every one.
template <class T>
int testc99();               // through text and back, over the whole range of exponents
int testf16vsf32();          // to a half and back
int testFloatRelatedCode();  // all of them

}  // namespace HSAIL_ASM
