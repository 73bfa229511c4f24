#pragma once
#include <array>
#include <cstdint>
#include <stdexcept>
#include <type_traits>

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

// A packed value; element 0 is lane 0, the lowest.
template <class T, size_t N>
using MySmallArray = std::array<T, N>;

// The BRIG type that a host type stands for: CType2Brig<int16_t>::value is s16, that of MySmallArray<float,
// 2> is f32x2.
template <class T, class = void>
struct CType2Brig;

// A value that can't become one of the wanted type. The message is the one that users see.
class ConversionError : public std::logic_error {
 public:
  using std::logic_error::logic_error;
};

// ---- numbers ----

// The policies of `convert`.
struct ConvertImmediate {};         // fits the width as a signed or unsigned number; exact in a float
struct LosslessConvert {};          // an integer that a half holds exactly
struct ConvertIfNonNegativeInt {};  // 0 and above
struct ConvertIfPositiveInt {};     // 1 and above
struct StaticCastConvert {};        // the low bits of a number that fits the width

// convert<uint16_t, ConvertIfPositiveInt>(literal); throws ConversionError. Floats never become integers.
template <class To, class Policy, class From>
To convert(From value);

// The value of one type as a value of another, as immediates and initializers have it: integers and floats by
// ConvertImmediate, packed values lane by lane, and bit types take the bits of a value of their own size.
// `from` is the type of an integer, a float or a packed value. Writes up to 16 bytes and returns their
// number: 0 for a type that has no values (none, images, samplers). Throws ConversionError.
unsigned convertValue(const void* value, BrigTypeX from, void* result, BrigTypeX to);

// ---- immediate operands ----
// These store into the last operand of the section, which grows to hold the value.

// The bytes as they are; `type` is stored as given.
void setImmedImpl(const OperandImmed& operand, const void* bytes, size_t count, BrigTypeX type);
// As many bytes as a value of the type has, stored as the bit type of that size.
void setImmed(const OperandImmed& operand, const void* bytes, BrigTypeX type);
// The value as it is, stored as the bit type of its size.
template <class T, BrigTypeX Type = CType2Brig<T>::value>
void setImmed(const OperandImmed& operand, const T& value) {
  setImmed(operand, static_cast<const void*>(&value), Type);
}
// The value converted to another type. A failed conversion leaves the operand as it was, and so does a type
// that has no values.
void setImmedConverted(const OperandImmed& operand, const void* value, BrigTypeX from, BrigTypeX type);
template <class T, BrigTypeX From = CType2Brig<T>::value>
void setImmed(const OperandImmed& operand, const T& value, BrigTypeX type) {
  static_assert(From != BRIG_TYPE_B128, "128 bits are stored as they are");
  setImmedConverted(operand, &value, From, type);
}

// The code of a width that is a power of two, BRIG_WIDTH_NONE for any other number.
BrigWidth toBrigWidth(uint32_t width);

// ---- implementation ----

namespace detail {
constexpr unsigned log2OfSize(size_t size) { return size > 1 ? 1 + log2OfSize(size / 2) : 0; }
template <BrigTypeX Type>
using TypeConstant = std::integral_constant<BrigTypeX, Type>;

// An integer extended to 64 bits by its signedness, or the bits of a float.
struct Number {
  BrigTypeX type;
  uint64_t bits;
};
uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertImmediate);
uint64_t convertNumber(const Number& number, BrigTypeX to, LosslessConvert);
uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertIfNonNegativeInt);
uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertIfPositiveInt);
uint64_t convertNumber(const Number& number, BrigTypeX to, StaticCastConvert);

template <class T>
Number numberOf(const T& value) {
  Number number{CType2Brig<T>::value, 0};
  if constexpr (std::is_integral_v<T>) {
    number.bits = static_cast<uint64_t>(value);
  } else {
    kcl::storeAs(&number.bits, value);
  }
  return number;
}
}  // namespace detail

template <>
struct CType2Brig<bool> : detail::TypeConstant<BRIG_TYPE_B1> {};
template <>
struct CType2Brig<f16_t> : detail::TypeConstant<BRIG_TYPE_F16> {};
template <>
struct CType2Brig<f32_t> : detail::TypeConstant<BRIG_TYPE_F32> {};
template <>
struct CType2Brig<f64_t> : detail::TypeConstant<BRIG_TYPE_F64> {};
template <>
struct CType2Brig<b128_t> : detail::TypeConstant<BRIG_TYPE_B128> {};
template <class T>
struct CType2Brig<T, std::enable_if_t<std::is_integral_v<T>>>
    : detail::TypeConstant<BrigTypeX((std::is_signed_v<T> ? BRIG_TYPE_S8 : BRIG_TYPE_U8) +
                                     detail::log2OfSize(sizeof(T)))> {};
template <class T, size_t N>
struct CType2Brig<MySmallArray<T, N>>
    : detail::TypeConstant<BrigTypeX(CType2Brig<T>::value +
                                     BRIG_TYPE_PACK_32 * (detail::log2OfSize(sizeof(T) * N) - 1))> {
  static_assert(sizeof(T) * N == 4 || sizeof(T) * N == 8 || sizeof(T) * N == 16);
};

template <class To, class Policy, class From>
To convert(From value) {
  const uint64_t bits = detail::convertNumber(detail::numberOf(value), CType2Brig<To>::value, Policy());
  return kcl::loadAs<To>(&bits);
}

}  // namespace HSAIL_ASM
