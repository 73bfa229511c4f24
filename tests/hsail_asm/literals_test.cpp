/*
 * Checks how literals in text become bytes, and which message and column a refused one gives. Most
 * tests are tables that check hands row by row to read, which turns success and failure alike into
 * one string: hex digits in the order of memory, or the column and message of the SyntaxError.
 * Integers of directives, value lists and immediates go through calls of their own but are
 * compared in the same form. Since the lowest byte comes first, 31 in 32 bits reads "1f000000".
 */
#include "hsail_asm/literals.h"

#include <gtest/gtest.h>

using namespace HSAIL_ASM;

namespace {

// Columns count from 0, and a sign is apart from its number: "-129" as S8 is refused at column 1,
// where the digits begin.
std::string complaintOf(const SyntaxError& error) {
  return std::to_string(error.where().column) + " " + error.what();
}

std::string hexOf(const uint8_t* bytes, size_t count) {
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    text += "0123456789abcdef"[bytes[i] >> 4];
    text += "0123456789abcdef"[bytes[i] & 15];
  }
  return text;
}

// The bytes of a literal in the order of memory, or "column message". The literal must be read whole.
std::string read(const std::string& text, BrigTypeX type) {
  Scanner scanner(text);
  try {
    const TypedValue value = readLiteral(scanner, type);
    // Without the suffix, a reader that stopped early would pass on the bytes of the part it took.
    return hexOf(value.bytes.data(), value.size) + (scanner.tokenKind() == EInputEnd ? "" : " and more");
  } catch (const SyntaxError& error) {
    return complaintOf(error);
  }
}

template <class To, class Policy>
std::string readInt(const std::string& text) {
  Scanner scanner(text);
  try {
    return std::to_string(readIntValue<To, Policy>(scanner));
  } catch (const SyntaxError& error) {
    return complaintOf(error);
  }
}

struct Case {
  const char* text;
  BrigTypeX type;
  const char* result;
};

template <size_t N>
void check(const Case (&cases)[N]) {
  // A row that fails doesn't stop the rows after it, so the message has to name the text and type.
  for (const Case& c : cases) EXPECT_EQ(read(c.text, c.type), c.result) << c.text << " as type " << c.type;
}

// The 0 in front is the column, so these fit only errors reported at the start of the text. Rows
// whose error lies further in spell out their own string.
constexpr char kTooLarge[] = "0 value doesn't fit into destination";
constexpr char kInexact[] = "0 conversion loses precision, use float literal";
constexpr char kOtherLength[] = "0 value bitlength should match bitlength of destination";
constexpr char kOtherType[] = "0 invalid operand type";
constexpr char kOtherDimension[] = "0 dimensions of packed destination and source should match";

}  // namespace

// The sign of the destination doesn't matter, only its width: 8 bits take -128 to 255, so "255" as
// S8 gives ff and "-128" as U8 gives 80. A number that 64 bits can't hold is refused as a literal,
// before its fit is judged.
TEST(Literals, IntegersFitTheirTypeAsSignedOrUnsigned) {
  // "0200000" is octal for 65536, one more than 16 bits hold, and "037" is 31. A sign may stand
  // apart from its number but takes decimal digits only, so "- 0x1" fails at column 2. B1 stores
  // whether the value is nonzero, so 7 becomes 01.
  check({
      {"-128", BRIG_TYPE_U8, "80"},
      {"255", BRIG_TYPE_S8, "ff"},
      {"-129", BRIG_TYPE_S8, "1 value doesn't fit into destination"},
      {"256", BRIG_TYPE_B8, kTooLarge},
      {"0xFFFF", BRIG_TYPE_S16, "ffff"},
      {"0200000", BRIG_TYPE_U16, kTooLarge},
      {"037", BRIG_TYPE_B32, "1f000000"},
      {"00", BRIG_TYPE_U32, "00000000"},
      {"+ 4294967295", BRIG_TYPE_S32, "ffffffff"},
      {"0x100000000", BRIG_TYPE_U32, kTooLarge},
      {"-1", BRIG_TYPE_U64, "ffffffffffffffff"},
      {"18446744073709551615", BRIG_TYPE_S64, "ffffffffffffffff"},
      {"18446744073709551616", BRIG_TYPE_U64, "0 invalid literal"},
      {"0x10000000000000000", BRIG_TYPE_U64, "0 invalid literal"},
      {"-9223372036854775808", BRIG_TYPE_S64, "0000000000000080"},
      {"-9223372036854775809", BRIG_TYPE_S64, "1 invalid literal"},
      {"- 0x1", BRIG_TYPE_S32, "2 decimal constant expected"},
      {"7", BRIG_TYPE_B1, "01"},
      {"0", BRIG_TYPE_B1, "00"},
      {",", BRIG_TYPE_U32, "0 constant value literal expected"},
  });
}

// Only hexadecimal digits reach the upper 64 bits on their own. Leading zeros don't count against
// the width, but a 1 at bit 128 does. A decimal number is read as 64 bits and then widened: -2
// fills the upper half with ff, while 18446744073709551615 leaves it zero.
TEST(Literals, HexadecimalIntegersFillB128) {
  check({
      {"0X0123456789abcdef0011223344556677", BRIG_TYPE_B128, "7766554433221100efcdab8967452301"},
      {"0x0000000000000000000000000000000000001", BRIG_TYPE_B128, "01000000000000000000000000000000"},
      {"0x100000000000000000000000000000000", BRIG_TYPE_B128, "0 invalid literal"},
      {"-2", BRIG_TYPE_B128, "feffffffffffffffffffffffffffffff"},
      {"18446744073709551615", BRIG_TYPE_B128, "ffffffffffffffff0000000000000000"},
  });
}

// Forms such as 0H3C00 give the bits of a float. A float destination converts the value, so half
// 1.0 becomes 3f800000 as F32, but a bit type copies the bits and needs the same width. A float
// literal may be rounded on the way.
TEST(Literals, FloatsTakeEveryForm) {
  // An integer must convert exactly: 16777217 is 2^24 + 1, one bit more than F32 can hold, and
  // 2049 is 2^11 + 1, too fine for F16. Rounding to zero keeps the sign, so "-1e-60f" gives
  // 80000000. 1e-45 is nearer to the smallest F32 value than to zero, hence 01.
  check({
      {"0H3C00", BRIG_TYPE_F16, "003c"},
      {"0H3C00", BRIG_TYPE_F32, "0000803f"},
      {"0H3C00", BRIG_TYPE_B16, "003c"},
      {"0H3C00", BRIG_TYPE_B32, kOtherLength},
      {"0f3F800000", BRIG_TYPE_B32, "0000803f"},
      {"0D3FF0000000000000", BRIG_TYPE_F32, "0000803f"},
      {"0D3FF0000000000000", BRIG_TYPE_B64, "000000000000f03f"},
      {"-1.5h", BRIG_TYPE_F16, "00be"},
      {"+1.5", BRIG_TYPE_F64, "000000000000f83f"},
      {".1f", BRIG_TYPE_F32, "cdcccc3d"},
      {"-0x1p0", BRIG_TYPE_F64, "000000000000f0bf"},
      {"0x1.8p-2h", BRIG_TYPE_F32, "0000c03e"},
      {"1.0", BRIG_TYPE_U32, kOtherType},
      {"1.0", BRIG_TYPE_B128, kOtherLength},
      {"16777216", BRIG_TYPE_F32, "0000804b"},
      {"16777217", BRIG_TYPE_F32, kInexact},
      {"9007199254740993", BRIG_TYPE_F64, kInexact},
      {"2049", BRIG_TYPE_F16, kInexact},
      // Beyond the range of the format: too large is an error, too small is zero.
      {"1e39f", BRIG_TYPE_F32, "0 invalid literal"},
      {"1e99999999999999999999", BRIG_TYPE_F64, "0 invalid literal"},
      {"1000000000000000000000000000000000000000.f", BRIG_TYPE_F32, "0 invalid literal"},
      {"-1e-60f", BRIG_TYPE_F32, "00000080"},
      {"1e-99999999999999999999", BRIG_TYPE_F64, "0000000000000000"},
      {"0.00000000000000000000000000000000000000000000000000001f", BRIG_TYPE_F32, "00000000"},
      {"1e-45f", BRIG_TYPE_F32, "01000000"},
      {"1e-45", BRIG_TYPE_F32, "01000000"},
  });
}

// The integer supplies 64 bits and a narrower destination keeps the lowest of them: U8X4 drops the
// upper 1 of 0x0000000100000002. A 128-bit destination is refused rather than padded, and a float
// is refused even when the elements are floats.
TEST(Literals, PackedTypesTakeTheBitsOfAnInteger) {
  check({
      {"0x0000000100000002", BRIG_TYPE_U32X2, "0200000001000000"},
      {"0x0000000100000002", BRIG_TYPE_U8X4, "02000000"},
      {"1", BRIG_TYPE_U8X16, "0 value bitlength should match or exceed the bitlength of destination"},
      {"1.0", BRIG_TYPE_F32X2, kOtherType},
  });
}

// _u8x4(1, 2, 3, 4) is the word 0x01020304, so memory begins with 04. A bit type takes these bytes
// if the width is the same. A packed destination needs the same number of elements and converts
// each: _f64x2(0.1, 1.0) as F16X2 puts 3c00 for 1.0 first, then 2e66 for 0.1.
TEST(Literals, PackedLiteralsPutTheLastValueLowest) {
  // An element outside its own type fails at its own column, as 300 does at 15, and before the
  // destination U32 is refused. An element that doesn't fit the destination fails at column 0, the
  // start of the whole literal. Here too the range is that of either sign, so -128 and 255 both go
  // into S8X4.
  check({
      {"_u8x4(1, 2, 3, 4)", BRIG_TYPE_B32, "04030201"},
      {"_u8x4(1, 2, 3, 4)", BRIG_TYPE_U8X4, "04030201"},
      {"_f32x2(1.0, 2.0)", BRIG_TYPE_B64, "000000400000803f"},
      {"_s64x2(-1, 1)", BRIG_TYPE_B128, "0100000000000000ffffffffffffffff"},
      {"_u8x4(1, 2, 3, 4)", BRIG_TYPE_B16, kOtherLength},
      {"_u8x8(1, 2, 3, 4, 5, 6, 7, 8)", BRIG_TYPE_B32, kOtherLength},
      {"_u8x4(1, 2, 3, 4)", BRIG_TYPE_U32, kOtherType},
      {"_u8x4(1, 2, 3, 300)", BRIG_TYPE_U32, "15 value doesn't fit into destination"},
      {"_u16x2(1, 2)", BRIG_TYPE_U8X4, kOtherDimension},
      {"_u32x4(1, 2, 3, 4)", BRIG_TYPE_S8X4, "04030201"},
      {"_s16x4(-128, 255, 0, 1)", BRIG_TYPE_S8X4, "0100ff80"},
      {"_s16x4(-129, 0, 0, 0)", BRIG_TYPE_U8X4, kTooLarge},
      {"_s8x4(-1, -1, -1, -1)", BRIG_TYPE_U16X4, "ffffffffffffffff"},
      {"_f16x4(1.0, 0, 0, 0)", BRIG_TYPE_S32X4, kOtherType},
      {"_u32x2(16777217, 0)", BRIG_TYPE_F32X2, kInexact},
      {"_f64x2(0.1, 1.0)", BRIG_TYPE_F16X2, "003c662e"},
      {"_u8x4(1, 2, 3)", BRIG_TYPE_U8X4, "13 ',' expected"},
      {"_u8x4(1, 2, 3, 4, 5)", BRIG_TYPE_U8X4, "16 ')' expected"},
      {"_u8x4 1", BRIG_TYPE_U8X4, "6 '(' expected"},
      {"_u8x4(_u8x4(1, 2, 3, 4), 0, 0, 0)", BRIG_TYPE_U8X4, "6 constant value literal expected"},
  });
}

// The policy decides about signs: "-0" passes as non-negative but not as positive.
// StaticCastConvert lets the sign bit change meaning, so sixteen F digits become -1, yet it
// doesn't cut bits off: 4294967297 is refused for uint32_t and doesn't turn into 1.
TEST(Literals, DirectivesTakeIntegersOfTheirRange) {
  // The extra parentheses keep the comma between the template arguments from splitting the
  // arguments of the macro.
  EXPECT_EQ((readInt<uint16_t, ConvertIfNonNegativeInt>("-0")), "0");
  EXPECT_EQ((readInt<uint16_t, ConvertIfNonNegativeInt>("-1")), "1 positive value or zero is expected");
  EXPECT_EQ((readInt<uint16_t, ConvertIfNonNegativeInt>("65536")), "0 value is out of bounds");
  EXPECT_EQ((readInt<uint32_t, ConvertIfPositiveInt>("0xFFFFFFFF")), "4294967295");
  EXPECT_EQ((readInt<uint32_t, ConvertIfPositiveInt>("-0")), "1 positive value is expected");
  EXPECT_EQ((readInt<uint32_t, ConvertIfPositiveInt>("4294967296")), "0 value is out of bounds");
  EXPECT_EQ((readInt<uint32_t, StaticCastConvert>("4294967297")), "0 value is out of bounds");
  EXPECT_EQ((readInt<int64_t, StaticCastConvert>("0xFFFFFFFFFFFFFFFF")), "-1");
  EXPECT_EQ((readInt<uint64_t, StaticCastConvert>("1.0")), "0 integer constant expected");
}

// An expected count of 0 accepts a list of any length. With 2 expected, "1, 2, 3}" fails at column
// 6, where the third value begins. An empty list gives a count of 0 even for ROIMG, since no value
// has to be read.
TEST(Literals, ListsHoldTheBytesOfTheirValues) {
  const struct {
    const char* text;
    BrigTypeX type;
    uint32_t expected;
    const char* result;
  } cases[] = {
      {"1, 2, 3}", BRIG_TYPE_U16, 0, "3: 010002000300"},
      {"1, 2, 3}", BRIG_TYPE_U16, 3, "3: 010002000300"},
      {"1, 2, 3}", BRIG_TYPE_U16, 2, "6 elements more than expected"},
      {"0x3C003C00, _f16x2(1.0, 2.0)}", BRIG_TYPE_F16X2, 0, "2: 003c003c0040003c"},
      {"0, 5}", BRIG_TYPE_B1, 0, "2: 0001"},
      {"1,}", BRIG_TYPE_U16, 0, "2 constant value literal expected"},
      {"}", BRIG_TYPE_ROIMG, 0, "0: "},
  };
  for (const auto& c : cases) {
    Scanner scanner(c.text);
    ArbitraryData data;
    std::string result;
    try {
      // The bytes are added in a statement of their own, so that data is filled before it is read.
      // Inside one expression the order of the two wouldn't be certain.
      result = std::to_string(parseValueList(scanner, c.type, data, c.expected)) + ": ";
      result += hexOf(data.data(), data.size());
      // The closing brace is left as the current token for the caller to take.
      EXPECT_EQ(scanner.tokenKind(), ECloseBrace);
    } catch (const SyntaxError& error) {
      result = complaintOf(error);
    }
    EXPECT_EQ(result, c.result) << c.text;
  }
}

// The operand stores a bit type of the same width in place of the type asked for: U32 and U16X2
// both become B32, while B1 and B128 stay.
TEST(Literals, ImmediatesRecordTheirBitType) {
  const struct {
    const char* text;
    BrigTypeX type, stored;
    const char* bytes;
  } cases[] = {
      {"-1", BRIG_TYPE_U32, BRIG_TYPE_B32, "ffffffff"},
      {"7", BRIG_TYPE_B1, BRIG_TYPE_B1, "01"},
      {"_u16x2(1, 2)", BRIG_TYPE_U16X2, BRIG_TYPE_B32, "02000100"},
      {"0X10000000000000000", BRIG_TYPE_B128, BRIG_TYPE_B128, "00000000000000000100000000000000"},
  };
  for (const auto& c : cases) {
    BrigContainer brig;
    const auto operand = brig.append<OperandImmed>();
    Scanner scanner(c.text);
    ReadAndSetImmediate(scanner, operand, c.type);
    EXPECT_EQ(operand.type(), c.stored) << c.text;
    // The bytes are taken straight from the section, 8 bytes into the item, so this also fixes the
    // layout of the operand.
    EXPECT_EQ(hexOf(brig.operands().data() + operand.brigOffset() + 8, operand.byteCount()), c.bytes)
        << c.text;
  }
  BrigContainer brig;
  Scanner scanner("1");
  // The text is a good literal, so it is the type that makes this throw.
  EXPECT_THROW(ReadAndSetImmediate(scanner, brig.append<OperandImmed>(), BRIG_TYPE_ROIMG), SyntaxError);
}
