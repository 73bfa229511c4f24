#include "hsail_asm/values.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <limits>

#include "hsail_asm/names.h"

using namespace HSAIL_ASM;

namespace {

std::string textOf(const OperandImmed& operand) {
  std::string text = typeX2str(operand.type());
  for (const char byte : operand.bytes()) {
    char hex[4];
    std::snprintf(hex, sizeof hex, " %02X", uint8_t(byte));
    text += hex;
  }
  return text;
}

// The type and the bytes that an immediate then holds, or the message of the error.
template <class T>
std::string stored(const T& value, BrigTypeX type) {
  BrigContainer brig;
  const auto operand = brig.append<OperandImmed>();
  try {
    setImmed(operand, value, type);
  } catch (const ConversionError& error) {
    EXPECT_EQ(operand.size(), 10);
    return error.what();
  }
  return operand.type() == 0xFFFF ? "nothing" : textOf(operand);
}

template <class To, class Policy, class From>
std::string converted(From value) {
  try {
    return std::to_string(convert<To, Policy>(value));
  } catch (const ConversionError& error) {
    return error.what();
  }
}

constexpr char kTooWide[] = "value doesn't fit into destination";
constexpr char kInexact[] = "conversion loses precision, use float literal";
constexpr char kInvalid[] = "invalid operand type";
constexpr char kOtherLength[] = "value bitlength should match bitlength of destination";
constexpr char kTooShort[] = "value bitlength should match or exceed the bitlength of destination";
constexpr char kOtherLanes[] = "dimensions of packed destination and source should match";
constexpr char kOutOfBounds[] = "value is out of bounds";

template <class T, class... Lanes>
std::array<T, sizeof...(Lanes)> lanes(Lanes... values) {
  return {T(values)...};
}

}  // namespace

TEST(ImmediateStore, IntegersFitTheWidthAsSignedOrUnsigned) {
  EXPECT_EQ(stored<int32_t>(-1, BRIG_TYPE_U8), "b8 FF");
  EXPECT_EQ(stored<int32_t>(-128, BRIG_TYPE_U8), "b8 80");
  EXPECT_EQ(stored<int32_t>(-129, BRIG_TYPE_U8), kTooWide);
  EXPECT_EQ(stored<int32_t>(255, BRIG_TYPE_S8), "b8 FF");
  EXPECT_EQ(stored<int32_t>(256, BRIG_TYPE_B8), kTooWide);
  EXPECT_EQ(stored<int32_t>(40000, BRIG_TYPE_S16), "b16 40 9C");
  EXPECT_EQ(stored<uint32_t>(0xFFFFFFFF, BRIG_TYPE_S32), "b32 FF FF FF FF");
  EXPECT_EQ(stored<int64_t>(-2147483649, BRIG_TYPE_B32), kTooWide);
  EXPECT_EQ(stored<int8_t>(-2, BRIG_TYPE_U64), "b64 FE FF FF FF FF FF FF FF");
  EXPECT_EQ(stored<uint64_t>(~uint64_t(0), BRIG_TYPE_S64), "b64 FF FF FF FF FF FF FF FF");
  EXPECT_EQ(stored<int32_t>(256, BRIG_TYPE_B1), "b1 01");
  EXPECT_EQ(stored<int8_t>(-1, BRIG_TYPE_B128), "b128 FF FF FF FF FF FF FF FF FF FF FF FF FF FF FF FF");
  EXPECT_EQ(stored<uint8_t>(255, BRIG_TYPE_B128), "b128 FF 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00");
}

TEST(ImmediateStore, IntegersGiveTheirBitsToPackedTypes) {
  EXPECT_EQ(stored<int64_t>(0x1122334455667788, BRIG_TYPE_U8X4), "b32 88 77 66 55");
  EXPECT_EQ(stored<uint64_t>(0x0000000100000002, BRIG_TYPE_F32X2), "b64 02 00 00 00 01 00 00 00");
  EXPECT_EQ(stored<int16_t>(1, BRIG_TYPE_U8X4), kTooShort);
  EXPECT_EQ(stored<int64_t>(1, BRIG_TYPE_F64X2), kTooShort);
}

TEST(ImmediateStore, IntegersBecomeFloatsOnlyExactly) {
  EXPECT_EQ(stored<int32_t>(16777216, BRIG_TYPE_F32), "b32 00 00 80 4B");
  EXPECT_EQ(stored<int32_t>(16777217, BRIG_TYPE_F32), kInexact);
  EXPECT_EQ(stored<int32_t>(std::numeric_limits<int32_t>::max(), BRIG_TYPE_F32), kInexact);
  EXPECT_EQ(stored<int32_t>(std::numeric_limits<int32_t>::min(), BRIG_TYPE_F32), "b32 00 00 00 CF");
  EXPECT_EQ(stored<int64_t>(std::numeric_limits<int64_t>::min(), BRIG_TYPE_F64),
            "b64 00 00 00 00 00 00 E0 C3");
  EXPECT_EQ(stored<int64_t>(std::numeric_limits<int64_t>::max(), BRIG_TYPE_F64), kInexact);
  EXPECT_EQ(stored<uint64_t>(uint64_t(1) << 63, BRIG_TYPE_F32), "b32 00 00 00 5F");
  EXPECT_EQ(stored<uint64_t>(~uint64_t(0), BRIG_TYPE_F64), kInexact);
  EXPECT_EQ(stored<int64_t>(9007199254740993, BRIG_TYPE_F64), kInexact);
  EXPECT_EQ(stored<int32_t>(2048, BRIG_TYPE_F16), "b16 00 68");
  EXPECT_EQ(stored<int32_t>(-2049, BRIG_TYPE_F16), kInexact);
  EXPECT_EQ(stored<int32_t>(65504, BRIG_TYPE_F16), "b16 FF 7B");
  EXPECT_EQ(stored<int32_t>(65536, BRIG_TYPE_F16), kInexact);
  EXPECT_EQ(stored<uint8_t>(0, BRIG_TYPE_F16), "b16 00 00");
}

TEST(ImmediateStore, FloatsRoundOrGiveTheirBits) {
  EXPECT_EQ(stored(1e300, BRIG_TYPE_F32), "b32 00 00 80 7F");
  EXPECT_EQ(stored(1.0, BRIG_TYPE_F16), "b16 00 3C");
  EXPECT_EQ(stored(1.0f, BRIG_TYPE_F64), "b64 00 00 00 00 00 00 F0 3F");
  EXPECT_EQ(stored(f16_t{0x3C00}, BRIG_TYPE_F32), "b32 00 00 80 3F");
  EXPECT_EQ(stored(f16_t{0x3C00}, BRIG_TYPE_F64), "b64 00 00 00 00 00 00 F0 3F");
  EXPECT_EQ(stored(1.0f, BRIG_TYPE_B32), "b32 00 00 80 3F");
  EXPECT_EQ(stored(1.0f, BRIG_TYPE_B64), kOtherLength);
  EXPECT_EQ(stored(1.0f, BRIG_TYPE_B1), kOtherLength);
  EXPECT_EQ(stored(0.0f, BRIG_TYPE_U32), kInvalid);
  EXPECT_EQ(stored(1.0, BRIG_TYPE_F32X2), kInvalid);
}

TEST(ImmediateStore, PackedValuesConvertLaneByLane) {
  EXPECT_EQ(stored(lanes<int32_t>(1, -1, 255, -128), BRIG_TYPE_U8X4), "b32 01 FF FF 80");
  EXPECT_EQ(stored(lanes<int32_t>(0, 0, 256, 0), BRIG_TYPE_U8X4), kTooWide);
  EXPECT_EQ(stored(lanes<uint32_t>(65535, 65536), BRIG_TYPE_S16X2), kTooWide);
  EXPECT_EQ(stored(lanes<int16_t>(-1, 2), BRIG_TYPE_U64X2),
            "b128 FF FF FF FF FF FF FF FF 02 00 00 00 00 00 00 00");
  EXPECT_EQ(stored(lanes<uint16_t>(65535, 2), BRIG_TYPE_S32X2), "b64 FF FF 00 00 02 00 00 00");
  EXPECT_EQ(stored(lanes<int32_t>(2048, 2049), BRIG_TYPE_F16X2), kInexact);
  EXPECT_EQ(stored(lanes<double>(1e300, 0.1), BRIG_TYPE_F32X2), "b64 00 00 80 7F CD CC CC 3D");
  EXPECT_EQ(stored(lanes<float>(1, 2), BRIG_TYPE_U32X2), kInvalid);
  EXPECT_EQ(stored(lanes<int8_t>(1, 2, 3, 4), BRIG_TYPE_B32), "b32 01 02 03 04");
  EXPECT_EQ(stored(lanes<int8_t>(1, 2, 3, 4), BRIG_TYPE_B64), kOtherLength);
  EXPECT_EQ(stored(lanes<int8_t>(1, 2, 3, 4), BRIG_TYPE_B1), kOtherLength);
  EXPECT_EQ(stored(lanes<int8_t>(1, 2, 3, 4), BRIG_TYPE_U32), kInvalid);
  EXPECT_EQ(stored(lanes<int8_t>(1, 2, 3, 4), BRIG_TYPE_U16X2), kOtherLanes);
}

TEST(ImmediateStore, TypesWithoutValuesStoreNothing) {
  for (const int type : {0, 18, 19, 20, 21, 35, 72, 96, 108, 200, 0xFFFF}) {
    EXPECT_EQ(stored(5, BrigTypeX(type)), "nothing") << type;
    EXPECT_EQ(stored(1.0f, BrigTypeX(type)), "nothing") << type;
    EXPECT_EQ(stored(lanes<float>(1, 2), BrigTypeX(type)), "nothing") << type;
  }
}

TEST(ImmediateStore, StoresValuesAsTheyAre) {
  BrigContainer brig;
  const auto operand = brig.append<OperandImmed>();
  setImmed(operand, true);
  EXPECT_EQ(textOf(operand), "b1 01");
  EXPECT_EQ(operand.size(), 12);
  setImmed(operand, b128_t{1, 2});
  EXPECT_EQ(textOf(operand), "b128 01 00 00 00 00 00 00 00 02 00 00 00 00 00 00 00");
  EXPECT_EQ(operand.size(), 24);
  setImmed(operand, int16_t(-2));
  EXPECT_EQ(textOf(operand), "b16 FE FF");
  EXPECT_EQ(operand.size(), 24);
  const uint32_t words[] = {7, 8};
  setImmed(operand, words, BRIG_TYPE_U32);
  EXPECT_EQ(textOf(operand), "b32 07 00 00 00");
  EXPECT_THROW(setImmedImpl(operand, words, 65524, BRIG_TYPE_B8), std::length_error);
  EXPECT_TRUE(brig.operands().isWellFormed());
}

TEST(Convert, IntegersOfDirectivesHaveBounds) {
  using Least0 = ConvertIfNonNegativeInt;
  using Least1 = ConvertIfPositiveInt;
  EXPECT_EQ((converted<uint32_t, Least0>(int64_t(0))), "0");
  EXPECT_EQ((converted<uint32_t, Least0>(int64_t(-1))), "positive value or zero is expected");
  EXPECT_EQ((converted<uint32_t, Least0>(int64_t(4294967296))), kOutOfBounds);
  EXPECT_EQ((converted<uint16_t, Least0>(uint64_t(65535))), "65535");
  EXPECT_EQ((converted<uint64_t, Least0>(~uint64_t(0))), "18446744073709551615");
  EXPECT_EQ((converted<uint32_t, Least1>(uint64_t(0))), "positive value is expected");
  EXPECT_EQ((converted<uint32_t, Least1>(int64_t(-5))), "positive value is expected");
  EXPECT_EQ((converted<uint16_t, Least1>(uint64_t(65536))), kOutOfBounds);
  EXPECT_EQ((converted<uint32_t, Least1>(1.0f)), kInvalid);
}

TEST(Convert, CastsKeepNumbersThatFit) {
  EXPECT_EQ((converted<uint32_t, StaticCastConvert>(int64_t(-1))), "4294967295");
  EXPECT_EQ((converted<uint32_t, StaticCastConvert>(uint64_t(4294967297))), kOutOfBounds);
  EXPECT_EQ((converted<int64_t, StaticCastConvert>(~uint64_t(0))), "-1");
  EXPECT_EQ((converted<int16_t, ConvertImmediate>(int64_t(65535))), "-1");
  EXPECT_EQ((converted<int16_t, ConvertImmediate>(int64_t(-32769))), kTooWide);
  EXPECT_EQ((convert<f16_t, LosslessConvert>(int64_t(-2048)).bits), 0xE800);
}

TEST(Width, CodesArePowersOfTwo) {
  for (unsigned bit = 0; bit < 32; ++bit) EXPECT_EQ(toBrigWidth(1u << bit), bit + 1);
  for (const uint32_t width : {0u, 3u, 96u, ~0u}) EXPECT_EQ(toBrigWidth(width), BRIG_WIDTH_NONE);
}
