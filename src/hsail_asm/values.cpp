/*
 * Turns a value of one BRIG type into the bytes of another and stores such bytes in immediate
 * operands. A scalar is first loaded into a Number, its type with 64 bits: integers are extended
 * by their signedness, floats keep their raw bits. The convertNumber overload chosen by the policy
 * tag then checks and converts it, and packed values take the same path lane by lane. Results are
 * written by copying the low bytes of those 64 bits, which relies on a little-endian host. A value
 * that doesn't fit raises ConversionError, and immediates are converted in a local buffer before
 * the section is touched.
 */
#include "hsail_asm/values.h"

#include <cassert>
#include <cstring>
#include <limits>

#include "hsail_asm/names.h"

namespace HSAIL_ASM {

namespace {

using detail::Number;
using kcl::loadAs;

constexpr char kInvalidType[] = "invalid operand type";
constexpr char kInexact[] = "conversion loses precision, use float literal";
constexpr char kOutOfBounds[] = "value is out of bounds";

// ---- numbers ----

uint64_t bitsOf(f16_t value) { return value.bits; }
uint64_t bitsOf(f32_t value) { return loadAs<uint32_t>(&value); }
uint64_t bitsOf(f64_t value) { return loadAs<uint64_t>(&value); }

bool isNegative(const Number& number) {
  // The bits are already extended to 64, so bit 63 is the sign whatever the type's width. The type
  // must be asked too: a large u64 has the same bit set.
  return isSignedType(number.type) && static_cast<int64_t>(number.bits) < 0;
}

// Unsigned negation is defined for every value: the lowest s64 gives 2^63, which a signed negation
// couldn't hold.
uint64_t magnitudeOf(const Number& integer) { return isNegative(integer) ? 0 - integer.bits : integer.bits; }

// True when the integer is a value of `width` bits, be they read as signed or as unsigned.
bool fitsWidth(const Number& integer, unsigned width) {
  // Keeps the shifts below 64, beyond which they are undefined. For width 8 the range is -128 to
  // 255: 128 <= 1 << 7 passes, 256 >> 8 leaves 1 and fails.
  if (width >= 64) return true;
  if (isNegative(integer)) return magnitudeOf(integer) <= uint64_t(1) << (width - 1);
  return integer.bits >> width == 0;
}

uint64_t largestValue(BrigTypeX integerType) {
  // For s16 the shift by 48 leaves 65535, halved to 32767; u16 keeps 65535.
  const uint64_t all = std::numeric_limits<uint64_t>::max() >> (64 - getBitSize(integerType));
  return isSignedType(integerType) ? all >> 1 : all;
}

uint64_t floatToFloat(const Number& number, BrigTypeX to) {
  // Equal types keep their exact bits, NaN payloads included.
  if (number.type == to) return number.bits;
  if (number.type == BRIG_TYPE_F64) {
    const auto single = static_cast<f32_t>(loadAs<f64_t>(&number.bits));
    return to == BRIG_TYPE_F32 ? bitsOf(single) : bitsOf(f16_t::singles2halfp(single));
  }
  const f32_t single = number.type == BRIG_TYPE_F16 ? f16_t::halfp2singles(static_cast<uint16_t>(number.bits))
                                                    : loadAs<f32_t>(&number.bits);
  if (to == BRIG_TYPE_F16) return bitsOf(f16_t::singles2halfp(single));
  return to == BRIG_TYPE_F32 ? bitsOf(single) : bitsOf(static_cast<f64_t>(single));
}

// True when the float type has a mantissa and an exponent that hold the integer exactly.
bool isExactIn(const Number& integer, BrigTypeX floatType) {
  // 2047 * 32, the largest finite half. Only the half needs a range check, since any 64-bit
  // magnitude lies within the range of the other two.
  constexpr uint64_t kLargestHalf = 65504;
  uint64_t digits = magnitudeOf(integer);
  if (floatType == BRIG_TYPE_F16 && digits > kLargestHalf) return false;
  while (digits && digits % 2 == 0) digits /= 2;
  const int mantissa = floatType == BRIG_TYPE_F16   ? 11
                       : floatType == BRIG_TYPE_F32 ? std::numeric_limits<f32_t>::digits
                                                    : std::numeric_limits<f64_t>::digits;
  // Factors of two go into the exponent, so only the odd part must fit the mantissa. For f32,
  // 16777216 reduces to 1 and passes, while 16777217 needs 25 bits and fails. Zero passes as it
  // is.
  return digits >> mantissa == 0;
}

uint64_t integerToFloat(const Number& integer, BrigTypeX to) {
  if (!isExactIn(integer, to)) throw ConversionError(kInexact);
  // What passed the check is exact in a double as well, so neither this cast nor the narrowing
  // after it rounds.
  const auto magnitude = static_cast<f64_t>(magnitudeOf(integer));
  return floatToFloat({BRIG_TYPE_F64, bitsOf(isNegative(integer) ? -magnitude : magnitude)}, to);
}

uint64_t integerAtLeast(uint64_t least, const Number& number, BrigTypeX to, const char* tooSmall) {
  if (isFloatType(number.type)) throw ConversionError(kInvalidType);
  // The sign is tested first, because the bits of a negative number compare as a huge unsigned
  // one.
  if (isNegative(number) || number.bits < least) throw ConversionError(tooSmall);
  // Stricter than fitsWidth: 200 is too large for s8 here, though it fits 8 bits.
  if (number.bits > largestValue(to)) throw ConversionError(kOutOfBounds);
  return number.bits;
}

// ---- values of any type ----

Number loadNumber(const void* bytes, BrigTypeX type) {
  Number number{type, 0};
  const unsigned size = getBitSize(type) / 8;
  assert(size <= sizeof number.bits);
  std::memcpy(&number.bits, bytes, size);
  if (isSignedType(type)) {
    // Moves the value's sign bit up to bit 63 and back, copying it on the way: the s8 byte 0xFF is
    // shifted by 56 and becomes 64 ones, which is -1.
    const unsigned unused = 64 - 8 * size;
    number.bits = static_cast<uint64_t>(static_cast<int64_t>(number.bits << unused) >> unused);
  }
  return number;
}

void integerToBits(const Number& integer, void* result, BrigTypeX to) {
  if (to == BRIG_TYPE_B1) {
    // Compares all 64 bits, so 256 is true although its low byte is 0.
    kcl::storeAs<uint8_t>(result, integer.bits != 0);
  } else if (to == BRIG_TYPE_B128) {
    // The high half repeats the sign: -1 fills all 128 bits.
    kcl::storeAs<b128_t>(result, {integer.bits, isNegative(integer) ? ~uint64_t(0) : 0});
  } else {
    const uint64_t bits = convertNumber(integer, to, ConvertImmediate());
    std::memcpy(result, &bits, getBitSize(to) / 8);
  }
}

void numberToValue(const Number& number, void* result, BrigTypeX to) {
  const unsigned size = getBitSize(to) / 8;
  const unsigned sourceSize = getBitSize(number.type) / 8;
  const bool isFloat = isFloatType(number.type);
  if (isPackedType(to)) {
    if (isFloat) throw ConversionError(kInvalidType);
    // A wider integer is cut to its low bytes without a range check, so a u64 gives a u8x4 its
    // lowest four. Refusing narrower sources also keeps the copy inside number.bits.
    if (sourceSize < size)
      throw ConversionError("value bitlength should match or exceed the bitlength of destination");
    std::memcpy(result, &number.bits, size);
  } else if (isBitType(to) && isFloat) {
    // A float's bits are taken raw, never converted: f32 goes into b32, but f64 doesn't.
    if (sourceSize != size) throw ConversionError("value bitlength should match bitlength of destination");
    std::memcpy(result, &number.bits, size);
  } else if (isBitType(to)) {
    integerToBits(number, result, to);
  } else {
    const uint64_t bits = convertNumber(number, to, ConvertImmediate());
    std::memcpy(result, &bits, size);
  }
}

void packedToValue(const void* value, BrigTypeX from, void* result, BrigTypeX to) {
  if (isBitType(to)) {
    if (getTypeSize(from) != getTypeSize(to))
      throw ConversionError("value bitlength should match bitlength of destination");
    std::memcpy(result, value, getTypeSize(to) / 8);
    return;
  }
  if (!isPackedType(to)) throw ConversionError(kInvalidType);
  const unsigned lanes = getPackedTypeDim(from);
  // Only the lane counts must agree, not the total sizes: u8x4 may become u16x4, 4 bytes growing
  // to 8.
  if (lanes != getPackedTypeDim(to))
    throw ConversionError("dimensions of packed destination and source should match");
  const BrigTypeX fromLane = packedType2elementType(from);
  const BrigTypeX toLane = packedType2elementType(to);
  const unsigned fromSize = getTypeSize(fromLane) / 8;
  const unsigned toSize = getTypeSize(toLane) / 8;
  // A lane that fails throws after the lanes before it have been written, so `result` should be a
  // scratch buffer.
  for (unsigned i = 0; i < lanes; ++i)
    numberToValue(loadNumber(static_cast<const uint8_t*>(value) + i * fromSize, fromLane),
                  static_cast<uint8_t*>(result) + i * toSize, toLane);
}

}  // namespace

namespace detail {

uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertImmediate) {
  if (to == BRIG_TYPE_B1 && !isFloatType(number.type)) return number.bits != 0;
  if (isFloatType(to))
    return isFloatType(number.type) ? floatToFloat(number, to) : integerToFloat(number, to);
  if (isFloatType(number.type)) throw ConversionError(kInvalidType);
  if (!fitsWidth(number, getBitSize(to))) throw ConversionError("value doesn't fit into destination");
  // May carry sign bits above the destination's width: -1 for s16 returns 64 ones, of which
  // callers keep the low two bytes.
  return number.bits;
}

uint64_t convertNumber(const Number& number, BrigTypeX to, LosslessConvert) {
  return convertNumber(number, to, ConvertImmediate());
}

uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertIfNonNegativeInt) {
  return integerAtLeast(0, number, to, "positive value or zero is expected");
}

uint64_t convertNumber(const Number& number, BrigTypeX to, ConvertIfPositiveInt) {
  return integerAtLeast(1, number, to, "positive value is expected");
}

uint64_t convertNumber(const Number& number, BrigTypeX to, StaticCastConvert) {
  if (isFloatType(number.type)) throw ConversionError(kInvalidType);
  if (!fitsWidth(number, getBitSize(to))) throw ConversionError(kOutOfBounds);
  return number.bits;
}

}  // namespace detail

unsigned convertValue(const void* value, BrigTypeX from, void* result, BrigTypeX to) {
  // Types without values leave `result` untouched.
  if (!isIntType(to) && !isFloatType(to) && !isPackedType(to)) return 0;
  if (isPackedType(from)) {
    packedToValue(value, from, result, to);
  } else {
    numberToValue(loadNumber(value, from), result, to);
  }
  return getBitSize(to) / 8;
}

// ---- immediate operands ----

void setImmedImpl(const OperandImmed& operand, const void* bytes, size_t count, BrigTypeX type) {
  constexpr unsigned kBytesAt = 8;
  // Subtracting from the limit, not adding to `count`, means that a huge count can't wrap around.
  // The check also comes before the casts to narrower types.
  if (count > BrigSectionImpl::kLargestItem - kBytesAt)
    throw std::length_error("immediate value is too long");
  BrigSectionImpl* const section = operand.section();
  section->growItem(operand.brigOffset(), kBytesAt + static_cast<uint32_t>(count));
  // The address is asked for after growItem, so that it points into the section as it is after
  // growing.
  std::memcpy(section->writableBytes(operand.brigOffset() + kBytesAt), bytes, count);
  operand.byteCount(static_cast<uint16_t>(count));
  operand.type(type);
}

void setImmed(const OperandImmed& operand, const void* bytes, BrigTypeX type) {
  setImmedImpl(operand, bytes, getBitSize(type) / 8, convType2BitType(type));
}

void setImmedConverted(const OperandImmed& operand, const void* value, BrigTypeX from, BrigTypeX type) {
  // Room for the largest value, 128 bits.
  uint8_t bytes[16];
  const unsigned count = convertValue(value, from, bytes, type);
  if (count) setImmedImpl(operand, bytes, count, convType2BitType(type));
}

BrigWidth toBrigWidth(uint32_t width) {
  // Zero needs its own test, as it would pass the second one. A power of two has a single bit,
  // which the mask clears: 12 & 11 leaves 8, so 12 is refused.
  if (width == 0 || (width & (width - 1)) != 0) return BRIG_WIDTH_NONE;
  unsigned code = BRIG_WIDTH_1;
  while (width >>= 1) ++code;
  // Relies on consecutive codes: 8 is halved three times and gives BRIG_WIDTH_1 + 3.
  return static_cast<BrigWidth>(code);
}

}  // namespace HSAIL_ASM
