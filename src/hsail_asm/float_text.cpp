/*
 * Converts floats to and from hexadecimal text by working on their bits, without floating-point
 * arithmetic. For reading, the text becomes a sign, an integer of up to 16 hexadecimal digits and
 * a power of two, which readC99 packs into the layout that IEEE754BasicTraits describes. For
 * writing, toC99str takes the stored fields apart and prints the fraction digit by digit.
 */
#include "hsail_asm/float_text.h"

namespace HSAIL_ASM {

namespace {
int hexDigit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

int bitLength(uint64_t value) {
  int length = 0;
  for (; value; value >>= 1) ++length;
  return length;
}

bool isSign(char c) { return c == '-' || c == '+'; }

// Stands for any exponent beyond it: far outside every type's range, and small enough for sums with it.
constexpr int64_t kLargestExponent = int64_t(1) << 56;

// Stops at the first character that isn't a digit, such as a type suffix, and gives 0 without
// digits. The cap at each step keeps the next multiplication by 10 within 64 bits.
int64_t readExponent(SRef text) {
  text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t\n\v\f\r")));
  const bool negative = !text.empty() && text[0] == '-';
  if (!text.empty() && isSign(text[0])) text.remove_prefix(1);
  int64_t exponent = 0;
  for (size_t i = 0; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i)
    exponent = std::min(kLargestExponent, exponent * 10 + (text[i] - '0'));
  return negative ? -exponent : exponent;
}

// significand * 2^exponent
struct HexFloat {
  bool negative = false;
  uint64_t significand = 0;
  int64_t exponent = 0;
};

HexFloat readHexFloat(SRef text) {
  HexFloat result;
  if (text.empty()) return result;
  result.negative = text[0] == '-';
  const size_t prefix = isSign(text[0])  ? 3
                        : text[0] == '0' ? 2
                                         : 0;  // with the 0x, which the scanner checked
  text.remove_prefix(std::min(prefix, text.size()));

  bool inFraction = false;
  for (; !text.empty(); text.remove_prefix(1)) {
    if (text[0] == '.') {
      inFraction = true;
      continue;
    }
    const int digit = hexDigit(text[0]);
    if (digit < 0) break;
    // Full after 16 digits, leading zeros not counted. A digit dropped from the integer part still
    // multiplies the value by 16, hence the 4; a stored fraction digit divides it by 16. So
    // 0x1.8p3 gives 0x18 with exponent -4 + 3 = -1, which is 12.
    const bool isFull = result.significand >> 60;
    if (!isFull) result.significand = result.significand << 4 | unsigned(digit);
    if (isFull != inFraction) result.exponent += isFull ? 4 : -4;
  }
  if (!text.empty() && (text[0] | 0x20) == 'p') result.exponent += readExponent(text.substr(1));
  return result;
}
}  // namespace

template <class T>
T readC99(const SRef& text) {
  using Traits = IEEE754BasicTraits<T>;
  using Bits = typename Traits::Bits;
  constexpr int kFraction = Traits::kFractionBits;
  constexpr int kBias = Traits::kExponentBias;

  const HexFloat number = readHexFloat(text);
  const int length = bitLength(number.significand);
  const int64_t exponent = number.exponent + length - 1;  // of the leading bit
  uint64_t bits = 0;
  if (length && exponent > kBias) {
    bits = uint64_t(2 * kBias + 1) << kFraction;
  } else if (length && exponent >= 1 - kBias - kFraction) {
    const int excess = length - (kFraction + 1);
    // Moves the leading bit to position kFraction. For 12 as an f32_t, 0x18 << 19 is 0xC00000, and
    // adding 129 << 23 gives 0x41400000.
    const uint64_t significand = excess > 0 ? number.significand >> excess : number.significand << -excess;
    if (exponent >= 1 - kBias)  // the leading bit isn't stored: it adds the last 1 to the exponent's field
      bits = (uint64_t(exponent + kBias - 1) << kFraction) + significand;
    else
      bits = significand >> (1 - kBias - exponent);
  }
  // Zero and infinity keep their sign too.
  if (number.negative) bits |= uint64_t(1) << (8 * sizeof(Bits) - 1);
  const Bits stored = static_cast<Bits>(bits);
  return kcl::loadAs<T>(&stored);
}

template <class T>
std::string toC99str(T value) {
  using Traits = IEEE754BasicTraits<T>;
  using Bits = typename Traits::Bits;
  constexpr int kFraction = Traits::kFractionBits;
  constexpr int kBias = Traits::kExponentBias;

  const uint64_t bits = kcl::loadAs<Bits>(&value);
  const uint64_t fraction = bits & ((uint64_t(1) << kFraction) - 1);
  const int exponent = int(bits >> kFraction) & (2 * kBias + 1);
  std::string text = bits >> (8 * sizeof(Bits) - 1) ? "-" : "";
  if (!exponent && !fraction) return text + "0.0" + Traits::suffix;

  // A subnormal has no implied leading 1 and the scale of exponent field 1, hence the max below.
  text += exponent ? "0x1." : "0x0.";
  uint64_t left = fraction << (64 - kFraction);  // digits leave at the top
  // Writes at least one digit and no trailing zeros: the fraction of 1.5 is just the top bit, so
  // 8.
  do {
    text += "0123456789ABCDEF"[left >> 60];
    left <<= 4;
  } while (left);
  return text + "p" + std::to_string(std::max(exponent, 1) - kBias) + Traits::suffix;
}

// The templates are defined only here, so other files can use them with just these types.
template f16_t readC99<f16_t>(const SRef&);
template f32_t readC99<f32_t>(const SRef&);
template f64_t readC99<f64_t>(const SRef&);
template std::string toC99str<f16_t>(f16_t);
template std::string toC99str<f32_t>(f32_t);
template std::string toC99str<f64_t>(f64_t);

}  // namespace HSAIL_ASM
