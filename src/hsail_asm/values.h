#pragma once
#include <array>
#include <cstdint>
#include <stdexcept>
#include <string>

#include "hsail_asm/container.h"

// Values of BRIG's types on the host, the rules by which a literal becomes a value of a type, and the
// immediate operands that hold them.
namespace HSAIL_ASM {

using f32_t = float;
using f64_t = double;

// A half, held as its bit pattern. Conversions work on bits alone, whatever the host's rounding mode.
struct f16_t {
  uint16_t bits = 0;

  static f16_t singles2halfp(f32_t value);
  static f32_t halfp2singles(uint16_t bits);
  f32_t toFloat() const { return halfp2singles(bits); }
  bool operator==(const f16_t& other) const { return bits == other.bits; }
};

struct b128_t {
  uint64_t low = 0;
  uint64_t high = 0;
  bool operator==(const b128_t& other) const { return low == other.low && high == other.high; }
};

// A value that can't become one of the wanted type. The message is the one that users see.
class ConversionError : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};

// The policies of `convert`.
struct ConvertImmediate {};         // fits the width as a signed or unsigned number; exact in a float
struct LosslessConvert {};          // an integer that a half holds exactly
struct ConvertIfNonNegativeInt {};  // 0 and above
struct ConvertIfPositiveInt {};     // 1 and above
struct StaticCastConvert {};        // the low bits of a number that fits the width

// convert<uint16_t, ConvertIfPositiveInt>(literal); throws ConversionError.
template <class To, class Policy, class From>
To convert(From value);

// ---- immediate operands ----
// These store into the last operand of the section, which grows to hold the value.

// The bytes as they are; `type` is stored as given.
void setImmedImpl(const OperandImmed& operand, const void* bytes, size_t count, BrigTypeX type);
// As many bytes as a value of the type has, stored as the bit type of that size.
void setImmed(const OperandImmed& operand, const void* bytes, BrigTypeX type);
// The value converted to a destination type. Defined for signed and unsigned integers of 8 to 64 bits, f16_t,
// f32_t, f64_t, and std::array of them for packed values (element 0 the lowest).
template <class T>
void setImmed(const OperandImmed& operand, const T& value, BrigTypeX type);

// The code of a width that is a power of two, BRIG_WIDTH_NONE for any other number.
BrigWidth toBrigWidth(uint32_t width);

}  // namespace HSAIL_ASM
