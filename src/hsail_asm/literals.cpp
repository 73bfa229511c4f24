/*
 * Turns the scanner's number tokens into the bytes of a requested BRIG type. A single literal
 * first becomes 64 bits or fewer with a type of their own, which convertLiteral then fits to the
 * type asked for. A packed literal is read lane by lane in that same way and converted once more
 * as a whole. Errors of conversion should name the literal's own place, so a single value is
 * converted before the scanner moves on, and a packed one uses a place saved at its start.
 */
#include "hsail_asm/literals.h"

#include <algorithm>
#include <charconv>
#include <system_error>

#include "hsail_asm/float_text.h"
#include "hsail_asm/names.h"

namespace HSAIL_ASM {
namespace {

constexpr char kInvalidLiteral[] = "invalid literal";

// ---- the text of a number ----

uint64_t readDigits(const Scanner& scanner, SRef digits, int base) {
  uint64_t value = 0;
  const std::from_chars_result end = std::from_chars(digits.begin(), digits.end(), value, base);
  // Refuses empty text, values beyond 64 bits and stray characters: from_chars stops at the first
  // character that is no digit of the base, and the test of end.ptr notices that.
  if (end.ec != std::errc() || end.ptr != digits.end()) scanner.syntaxError(kInvalidLiteral);
  return value;
}

uint64_t readDecimalAfterSign(Scanner& scanner) {
  scanner.scan();
  if (scanner.tokenKind() != EDecimalInteger) scanner.syntaxError("decimal constant expected");
  return readDigits(scanner, scanner.tokenText(), 10);
}

ValueVariant readNegative(Scanner& scanner) {
  const uint64_t magnitude = readDecimalAfterSign(scanner);
  // The lowest s64 has the magnitude 2^63, one more than the highest, so it must pass. The
  // unsigned subtraction then wraps to two's complement: 5 becomes 0xFFFFFFFFFFFFFFFB.
  if (magnitude > uint64_t(1) << 63) scanner.syntaxError(kInvalidLiteral);
  return {BRIG_TYPE_S64, 0 - magnitude};
}

// Tells a decimal float that is too small for its format from one that is too large.
bool isSmall(SRef number) {
  // Compares the exponent with the distance from the point to the first digit that isn't 0. In
  // 0.001e-50 they stand at 1 and 4, and -50 < 3 means too small; in 123.0e40 they stand at 3 and
  // 0, and 40 < -3 fails, so it is too large. A minus sign shifts both alike.
  const size_t exponentAt = std::min(number.find_first_of("eE"), number.size());
  const SRef mantissa = number.substr(0, exponentAt);
  const auto point = static_cast<int64_t>(std::min(mantissa.find('.'), mantissa.size()));
  const auto firstDigit =
      static_cast<int64_t>(std::min(mantissa.find_first_of("123456789"), mantissa.size()));
  SRef exponent = number.substr(std::min(exponentAt + 1, number.size()));
  if (!exponent.empty() && exponent[0] == '+') exponent.remove_prefix(1);
  int64_t value = 0;
  // An exponent beyond 64 bits leaves value at 0, so its sign alone decides.
  if (std::from_chars(exponent.begin(), exponent.end(), value).ec == std::errc::result_out_of_range) {
    return exponent[0] == '-';
  }
  return value < firstDigit - point;
}

// A decimal float as the nearest value of its format. Its suffix ends the number.
template <class Float>
Float readDecimalFloat(const Scanner& scanner) {
  SRef text = scanner.tokenText();
  if (text[0] == '+') text.remove_prefix(1);
  Float value = 0;
  // Stopping at the suffix is no error. Out of range, from_chars leaves value unchanged, so a
  // number that is too small is set to a zero of its sign.
  if (std::from_chars(text.begin(), text.end(), value).ec != std::errc()) {
    if (!isSmall(text)) scanner.syntaxError(kInvalidLiteral);
    value = text[0] == '-' ? -Float(0) : Float(0);
  }
  return value;
}

ValueVariant variantOf(f16_t value) { return {BRIG_TYPE_F16, value.bits}; }
ValueVariant variantOf(f32_t value) { return {BRIG_TYPE_F32, kcl::loadAs<uint32_t>(&value)}; }
ValueVariant variantOf(f64_t value) { return {BRIG_TYPE_F64, kcl::loadAs<uint64_t>(&value)}; }

// ---- values of a type ----

bool hasLiterals(BrigTypeX type) { return isIntType(type) || isFloatType(type) || isPackedType(type); }

TypedValue convertLiteral(const Scanner& scanner, const void* value, BrigTypeX from, BrigTypeX to,
                          const SrcLoc& where) {
  TypedValue result;
  try {
    result.size = convertValue(value, from, result.bytes.data(), to);
  } catch (const ConversionError& error) {
    scanner.syntaxError(error.what(), where);
  }
  return result;
}

// A hexadecimal integer with up to 32 significant digits, as only values of 128 bits are written.
TypedValue readWideInteger(Scanner& scanner) {
  constexpr size_t kHalf = 16;
  SRef digits = scanner.tokenText().substr(2);
  // Leading zeros don't count towards the 32 digits, but one digit stays: 0x000 is read as 0.
  digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size() - 1));
  // Of 20 digits, the upper 4 go to the high half. Beyond 32 digits the high half gets more than
  // 16, which readDigits refuses.
  const size_t highDigits = digits.size() - std::min(digits.size(), kHalf);
  b128_t value;
  value.low = readDigits(scanner, digits.substr(highDigits), 16);
  if (highDigits) value.high = readDigits(scanner, digits.substr(0, highDigits), 16);
  scanner.scan();
  TypedValue result;
  result.size = sizeof value;
  kcl::storeAs(result.bytes.data(), value);
  return result;
}

// Lanes are written from the highest to the lowest.
TypedValue readPackedLiteralInsideParens(Scanner& scanner, BrigTypeX type) {
  const BrigTypeX lane = packedType2elementType(type);
  TypedValue result;
  result.size = getTypeSize(type) / 8;
  // Fills the bytes from the top down: in _u8x4(1, 2, 3, 4) the 1 goes to byte 3 and the 4 to byte
  // 0. A missing lane fails at the comma, a surplus one at the parenthesis that the caller
  // expects.
  for (unsigned left = result.size; left;) {
    const TypedValue value = readValue(scanner, lane);
    left -= value.size;
    std::copy_n(value.bytes.begin(), value.size, result.bytes.begin() + left);
    if (left) scanner.expect(EComma);
  }
  return result;
}

}  // namespace

ValueVariant readValueVariant(Scanner& scanner) {
  const SRef text = scanner.tokenText();
  const auto digitsFrom = [&](size_t at, int base) { return readDigits(scanner, text.substr(at), base); };
  switch (scanner.tokenKind()) {
    case EPlusSign:
      return {BRIG_TYPE_U64, readDecimalAfterSign(scanner)};
    case EMinusSign:
      return readNegative(scanner);
    case EDecimalInteger:
      return {BRIG_TYPE_U64, digitsFrom(0, 10)};
    case EOctalInteger:
      return {BRIG_TYPE_U64, digitsFrom(1, 8)};
    case EHexInteger:
      return {BRIG_TYPE_U64, digitsFrom(2, 16)};
    case EHalfBits:
      return {BRIG_TYPE_F16, digitsFrom(2, 16)};
    case ESingleBits:
      return {BRIG_TYPE_F32, digitsFrom(2, 16)};
    case EDoubleBits:
      return {BRIG_TYPE_F64, digitsFrom(2, 16)};
    case EHalfDecimalFloat:
      return variantOf(f16_t::singles2halfp(readDecimalFloat<f32_t>(scanner)));
    case ESingleDecimalFloat:
      return variantOf(readDecimalFloat<f32_t>(scanner));
    case EDoubleDecimalFloat:
      return variantOf(readDecimalFloat<f64_t>(scanner));
    case EHalfHexFloat:
      return variantOf(readC99<f16_t>(text));
    case ESingleHexFloat:
      return variantOf(readC99<f32_t>(text));
    case EDoubleHexFloat:
      return variantOf(readC99<f64_t>(text));
    default:
      scanner.syntaxError("constant value literal expected");
  }
}

TypedValue readValue(Scanner& scanner, BrigTypeX type) {
  // A ValueVariant has room for 64 bits only, so a hexadecimal b128 must go around it.
  if (type == BRIG_TYPE_B128 && scanner.tokenKind() == EHexInteger) return readWideInteger(scanner);
  const ValueVariant number = readValueVariant(scanner);
  const TypedValue value = convertLiteral(scanner, &number.bits, number.type, type, scanner.tokenLoc());
  scanner.scan();
  return value;
}

TypedValue readPackedLiteral(Scanner& scanner, BrigTypeX type) {
  const SrcLoc where = scanner.tokenLoc();
  // The literal's own type must be taken before expect moves past the prefix.
  const auto literalType = static_cast<BrigTypeX>(scanner.tokenValue());
  scanner.expect(EPackedPrefix);
  scanner.expect(EOpenParen);
  const TypedValue lanes = readPackedLiteralInsideParens(scanner, literalType);
  const TypedValue value = convertLiteral(scanner, lanes.bytes.data(), literalType, type, where);
  scanner.expect(ECloseParen);
  return value;
}

TypedValue readLiteral(Scanner& scanner, BrigTypeX type) {
  return scanner.tokenKind() == EPackedPrefix ? readPackedLiteral(scanner, type) : readValue(scanner, type);
}

uint32_t parseValueList(Scanner& scanner, BrigTypeX type, ArbitraryData& data, uint32_t expectedCount) {
  if (!hasLiterals(type)) return 0;
  for (uint32_t count = 0;;) {
    // Tested before reading, so the error points at the first surplus value. Too few values are no
    // error here; the returned count is what tells the caller.
    if (expectedCount && count == expectedCount) scanner.syntaxError("elements more than expected");
    const TypedValue value = readLiteral(scanner, type);
    data.insert(data.end(), value.bytes.begin(), value.bytes.begin() + value.size);
    ++count;
    if (!scanner.accept(EComma)) return count;
  }
}

void ReadAndSetImmediate(Scanner& scanner, const OperandImmed& operand, BrigTypeX type) {
  if (!hasLiterals(type)) scanner.syntaxError("unexpected type");
  // setImmed gets no size and must go by the type. The bytes belong to a temporary that lives
  // until the call returns.
  setImmed(operand, readLiteral(scanner, type).bytes.data(), type);
}

}  // namespace HSAIL_ASM
