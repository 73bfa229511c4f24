/*
 * Checks the conversions between half and single floats and the C99 hexadecimal text of halves,
 * singles and doubles. Results are mostly compared as bit patterns, which bitsOf, single and
 * fromBits64 convert to and from. Tables cover the edges of each format, and two loops take halves
 * through a conversion and back, the first for all 65536 patterns.
 */
#include "hsail_asm/float_text.h"

#include <gtest/gtest.h>

#include <cfenv>

using namespace HSAIL_ASM;

// Bits tell -0 from 0 and let a NaN equal itself, neither of which holds for == on floats.
template <class T>
static uint64_t bitsOf(T value) {
  return kcl::loadAs<typename IEEE754BasicTraits<T>::Bits>(&value);
}
static f32_t single(uint32_t bits) { return kcl::loadAs<f32_t>(&bits); }
static f64_t fromBits64(uint64_t bits) { return kcl::loadAs<f64_t>(&bits); }

// 0x33000000 is 2^-25, halfway between 0 and the smallest half, and goes up to 0x0001. 0x477FF000
// is 65520, halfway past the largest half, and becomes infinity. Both NaN inputs end as 0xFE00,
// whatever their sign.
TEST(Half, NarrowsToTheNearestWithTiesAwayFromZero) {
  const struct {
    uint32_t from;
    uint16_t to;
  } cases[] = {
      {0x3F800000, 0x3C00}, {0x80000000, 0x8000}, {0x477FE000, 0x7BFF}, {0x477FEFFF, 0x7BFF},
      {0x477FF000, 0x7C00}, {0x47800000, 0x7C00}, {0xFF800000, 0xFC00}, {0x7FC00000, 0xFE00},
      {0xFF800001, 0xFE00}, {0x33800000, 0x0001}, {0x33000000, 0x0001}, {0x32FFFFFF, 0x0000},
      {0x38000000, 0x0200}, {0x38800000, 0x0400}, {0x00000001, 0x0000}, {0x3F801000, 0x3C01},
      {0x3F800FFF, 0x3C00}, {0x387FFFFF, 0x0400}, {0xB8000000, 0x8200},
  };
  // The result must not depend on the rounding mode of the floating-point unit.
  for (const int mode : {FE_TONEAREST, FE_UPWARD, FE_TOWARDZERO}) {
    std::fesetround(mode);
    for (const auto& c : cases)
      EXPECT_EQ(f16_t::singles2halfp(single(c.from)).bits, c.to) << std::hex << c.from;
  }
  // The mode outlives the test and would change the arithmetic of later ones.
  std::fesetround(FE_TONEAREST);
}

TEST(Half, WidensExactly) {
  const struct {
    uint16_t from;
    uint32_t to;
  } cases[] = {{0x0001, 0x33800000}, {0x03FF, 0x387FC000}, {0x0400, 0x38800000},
               {0x7BFF, 0x477FE000}, {0x7C00, 0x7F800000}, {0xFC00, 0xFF800000},
               {0x7C01, 0xFFC00000}, {0xFE00, 0xFFC00000}, {0x8000, 0x80000000}};
  for (const auto& c : cases) EXPECT_EQ(bitsOf(f16_t::halfp2singles(c.from)), c.to) << std::hex << c.from;
  for (unsigned bits = 0; bits < 0x10000; ++bits) {
    const bool isNan = (bits & 0x7FFF) > 0x7C00;
    // Widening is exact, so narrowing gives back the same bits, except that each NaN turns into
    // 0xFE00.
    ASSERT_EQ(f16_t::singles2halfp(f16_t::halfp2singles(uint16_t(bits))).bits, isNan ? 0xFE00 : bits);
  }
}

TEST(FloatText, Writes) {
  // Subnormals keep the smallest exponent and a leading 0: 0x0001 is 0x0.004p-14, or 2^-10 * 2^-14
  // = 2^-24. Infinity and NaN are written with exponent 16, one above the largest finite one.
  const struct {
    uint16_t bits;
    const char* text;
  } halves[] = {{0x3C00, "0x1.0p0h"},    {0x3C01, "0x1.004p0h"},   {0xC000, "-0x1.0p1h"},
                {0x7BFF, "0x1.FFCp15h"}, {0x0001, "0x0.004p-14h"}, {0x0200, "0x0.8p-14h"},
                {0x0000, "0.0h"},        {0x8000, "-0.0h"},        {0x7C00, "0x1.0p16h"},
                {0x7E00, "0x1.8p16h"}};
  for (const auto& c : halves) EXPECT_EQ(toC99str(f16_t{c.bits}), c.text);
  EXPECT_EQ(toC99str(0.1f), "0x1.99999Ap-4f");
  EXPECT_EQ(toC99str(single(1)), "0x0.000002p-126f");
  EXPECT_EQ(toC99str(0.1), "0x1.999999999999Ap-4");
  EXPECT_EQ(toC99str(fromBits64(1)), "0x0.0000000000001p-1022");
}

TEST(FloatText, ReadsWithoutRounding) {
  // Extra digits are cut off: 0x1p-25 gives 0 and 0x1.ffep15 stays at the largest half. An
  // exponent of 4294967296 would wrap to 0 in 32 bits and read as 1; it has to give infinity.
  const struct {
    const char* text;
    uint16_t bits;
  } halves[] = {{"0x1p-24", 0x0001},
                {"0x1p-25", 0x0000},
                {"0X1P-15h", 0x0200},
                {"0x1.8p1", 0x4200},
                {"0x.8p0", 0x3800},
                {"0x10p0", 0x4C00},
                {"+0x1p3", 0x4800},
                {"-0x0p0", 0x8000},
                {"0x0.0008p-10", 2},
                {"0x1p16", 0x7C00},
                {"0x123456p0", 0x7C00},
                {"0x1.ffep15", 0x7BFF},
                {"0x00f.fp0h", 0x4BF8},
                {"-0x1p-9999", 0x8000},
                // exponents beyond every integer's range
                {"-0x1p99999999999999999999999", 0xFC00},
                {"0x1p-99999999999999999999999", 0},
                {"0x0p4294967297", 0},
                {"0x1p4294967296", 0x7C00},
                // significands longer than every integer
                {"0x1.00000000000000000000000000000000000001p0", 0x3C00},
                {"0x100000000000000000000000000000000p-128", 0x3C00},
                {"0x0.00000000000000000000000000000001p128", 0x3C00}};
  for (const auto& c : halves) EXPECT_EQ(readC99<f16_t>(SRef(c.text)).bits, c.bits) << c.text;
  // Rounding would carry this into infinity.
  EXPECT_EQ(readC99<f64_t>(SRef("0x1.FFFFFFFFFFFFFFFFp1023")), std::numeric_limits<f64_t>::max());
  EXPECT_EQ(readC99<f32_t>(SRef("0x1.fffffffp-127f")), single(0x007FFFFF));
}

TEST(FloatText, DamagedTextIsReadToItsEndOnly) {
  for (const SRef text : {"", "-", "0", "0x", "0x.", "0x1", "0x1p", "0x1p-", "-0x1.p+", "p", "0xzp1"}) {
    const std::vector<char> copy(text.begin(), text.end());  // on the heap, where a sanitizer sees its end
    // The value is of no interest; the test is that reading stops at the end of text with no
    // terminator behind it.
    readC99<f64_t>(SRef(copy.data(), copy.size()));
  }
}

TEST(FloatText, AllHalvesSurviveText) {
  for (unsigned bits = 0; bits < 0x10000; ++bits) {
    // Zeros are left out, as they are written without the hexadecimal form, and NaNs, as their
    // text is a number beyond the range. Infinity stays in: 0x1.0p16 reads back as 0x7C00.
    if ((bits & 0x7FFF) == 0 || (bits & 0x7FFF) > 0x7C00) continue;
    ASSERT_EQ(readC99<f16_t>(toC99str(f16_t{uint16_t(bits)})).bits, bits);
  }
  EXPECT_EQ(testFloatRelatedCode(), 0);
}
