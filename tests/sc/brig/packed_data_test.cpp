/*
 * Instructions that move, combine, pack, unpack and shuffle data, and some for multimedia, are
 * compared with bit operations on the host. Element, Extended and Replaced read, sign-extend and
 * overwrite one element, and the rows build their expected values from these and from helpers on
 * top of them. One test sends the three tables through CheckOperation, and another checks the
 * conversion of floats to bytes. The last one counts the instructions that the translation of a
 * kernel adds.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "sc/brig/operation_cases.h"

using namespace sc;

namespace {

using In = OperationInputs;

// ---- what the host computes ----

Bits128 Element(Bits128 packed, uint32_t bits, uint32_t i) {
  // Element 0 is the lowest. The mask clears all above it, so the result is zero-extended: element
  // 2 of 0x8091a2b3 with 8 bits is 0x91. `bits` has to be below 128, or the shift in the mask is
  // undefined.
  return packed >> bits * i & ((Bits128{1} << bits) - 1);
}

// Sign-extends to all 128 bits. For 8 bits, 0x80 turns to 0 and then to -128, while 0x7f turns to
// 0xff and back to 0x7f. The element must have no bits above its width, which Element ensures.
Bits128 Extended(Bits128 element, uint32_t bits) {
  const Bits128 sign = Bits128{1} << (bits - 1);
  return (element ^ sign) - sign;
}

// The mask cuts the shifted element too, so the high bits of a wider source don't reach the
// neighbours. Packing 0x1ab into a byte stores 0xab.
Bits128 Replaced(Bits128 packed, Bits128 element, uint32_t bits, uint32_t i) {
  const Bits128 mask = ((Bits128{1} << bits) - 1) << bits * i;
  return (packed & ~mask) | (element << bits * i & mask);
}

// Even places come from a and odd ones from b. With four elements and `first` = 2, the result is
// a2, b2, a3, b3 from the lowest up. `first` is 0 for unpacklo and half the count for unpackhi.
Bits128 Interleaved(const In& x, uint32_t bits, uint32_t count, uint32_t first) {
  Bits128 result = 0;
  for (uint32_t i = 0; i < count; ++i) result |= Element(i % 2 ? x.b : x.a, bits, first + i / 2) << bits * i;
  return result;
}

// Lists the source elements from the lowest place of the result up. The first half is taken from a
// and the second from b.
Bits128 Shuffled(const In& x, uint32_t bits, std::initializer_list<uint32_t> elements) {
  Bits128 result = 0;
  uint32_t i = 0;
  for (uint32_t element : elements) {
    result |= Element(i < elements.size() / 2 ? x.a : x.b, bits, element) << bits * i;
    ++i;
  }
  return result;
}

// The smaller element is subtracted from the larger, since the unsigned difference would otherwise
// wrap. The sum has 128 bits and isn't cut to the destination here.
Bits128 Differences(const In& x, uint32_t bits, uint32_t count) {
  Bits128 sum = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const Bits128 a = Element(x.a, bits, i), b = Element(x.b, bits, i);
    sum += a > b ? a - b : b - a;
  }
  return sum;
}

// The lowest bit of each byte of c decides how a half is rounded: 1 and 2 give 1 when it is 0 and
// 2 when it is 1. The sum is wider than a byte, so 255 + 255 + 1 loses no carry and gives 255.
Bits128 Means(const In& x) {
  Bits128 result = 0;
  for (uint32_t i = 0; i < 4; ++i)
    result |= (Element(x.a, 8, i) + Element(x.b, 8, i) + (Element(x.c, 8, i) & 1)) / 2 << 8 * i;
  return result;
}

// Gives the pattern of the float. Converting 1.0f itself to Bits128 would give 1 instead of
// 0x3f800000.
uint32_t BitsOf(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

// ---- cases ----

constexpr OperationCase kMoves[] = {
    {"mov_b1 $c0, $c1;", [](const In& x) { return x.a; }},
    {"mov_b32 $s0, $s1;", [](const In& x) { return x.a; }},
    {"mov_f64 $d0, $d1;", [](const In& x) { return x.a; }},
    {"mov_b128 $q0, $q1;", [](const In& x) { return x.a; }},
    {"mov_roimg $d0, $d1;", [](const In& x) { return x.a; }},
    {"combine_v2_b64_b32 $d0, ($s1, $s2);", [](const In& x) { return x.a | x.b << 32; }},
    {"combine_v2_b128_b64 $q0, ($d1, $d2);", [](const In& x) { return x.a | x.b << 64; }},
    {"combine_v4_b128_b32 $q0, ($s1, $s2, $s3, $s1);",
     [](const In& x) { return x.a | x.b << 32 | x.c << 64 | x.a << 96; }},
    {"expand_v2_b32_b64 ($s4, $s0), $d1;", [](const In& x) { return x.a >> 32; }},
    {"expand_v2_b64_b128 ($d4, $d0), $q1;", [](const In& x) { return x.a >> 64; }},
    {"expand_v4_b32_b128 ($s4, $s7, $s0, $s8), $q1;", [](const In& x) { return x.a >> 64; }},
    {"expand_v2_b32_b64 ($s4, $s0), 0x500000003;", [](const In&) -> Bits128 { return 5; }},
};

// An index from $s5 is taken modulo the number of elements, so 5 picks element 1 of four. Signed
// unpacks extend the sign; unsigned and float ones leave zeros above the element.
constexpr OperationCase kPacked[] = {
    {"unpacklo_u8x4 $s0, $s1, $s2;", [](const In& x) { return Interleaved(x, 8, 4, 0); }},
    {"unpackhi_s8x4 $s0, $s1, $s2;", [](const In& x) { return Interleaved(x, 8, 4, 2); }},
    {"unpackhi_f16x2 $s0, $s1, $s2;", [](const In& x) { return Interleaved(x, 16, 2, 1); }},
    {"unpacklo_u8x8 $d0, $d1, $d2;", [](const In& x) { return Interleaved(x, 8, 8, 0); }},
    {"unpackhi_u16x4 $d0, $d1, $d2;", [](const In& x) { return Interleaved(x, 16, 4, 2); }},
    {"unpackhi_u32x2 $d0, $d1, $d2;", [](const In& x) { return Interleaved(x, 32, 2, 1); }},
    {"unpacklo_u8x8 $d0, $d1, 0x0102030405060708;",
     [](const In& x) {
       // The literal takes the place of b, and the remaining inputs are zero.
       return Interleaved({x.a, 0x0102030405060708}, 8, 8, 0);
     }},
    {"shuffle_u8x4 $s0, $s1, $s2, 0x1b;",
     [](const In& x) {
       // Each place has two bits of the immediate, lowest first. 0x1b is 00 01 10 11 in binary,
       // which reads 3, 2, 1, 0 from the low end.
       return Shuffled(x, 8, {3, 2, 1, 0});
     }},
    {"shuffle_s16x2 $s0, $s1, $s2, 1;",
     [](const In& x) {
       return Shuffled(x, 16, {1, 0});
     }},
    {"shuffle_u16x4 $d0, $d1, $d2, 0x72;",
     [](const In& x) {
       return Shuffled(x, 16, {2, 0, 3, 1});
     }},
    {"shuffle_f32x2 $d0, $d1, $d2, 2;",
     [](const In& x) {
       return Shuffled(x, 32, {0, 1});
     }},
    {"shuffle_u8x8 $d0, $d1, $d2, 0xfac688;",
     [](const In& x) {
       // Eight elements need three bits each. In octal 0xfac688 is 76543210, so each element keeps
       // its place: the low four come from a and the high four from b.
       return Shuffled(x, 8, {0, 1, 2, 3, 4, 5, 6, 7});
     }},
    {"shuffle_u8x4 $s0, 0x04030201, 0x40302010, 0x1b;",
     [](const In&) {
       // Elements 3 and 2 of the first literal, then 1 and 0 of the second, give 0x10200304.
       return Shuffled({0x04030201, 0x40302010}, 8, {3, 2, 1, 0});
     }},

    {"pack_u8x4_u32 $s0, $s1, $s2, 2;", [](const In& x) { return Replaced(x.a, x.b, 8, 2); }},
    {"pack_s8x4_s64 $s0, $s1, $d2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 8, x.i % 4); }},
    {"pack_f16x2_f16 $s0, $s1, $s2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 16, x.i % 2); }},
    {"pack_u8x8_u32 $d0, $d1, $s2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 8, x.i % 8); }},
    {"pack_u8x8_u32 $d0, $d1, 0x1ab, 5;", [](const In& x) { return Replaced(x.a, 0xab, 8, 5); }},
    {"pack_u32x2_u32 $d0, $d1, $s2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 32, x.i % 2); }},
    {"pack_s16x8_s32 $q0, $q1, $s2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 16, x.i % 8); }},
    {"pack_u8x16_u64 $q0, $q1, $d2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 8, x.i % 16); }},
    {"pack_f32x4_f32 $q0, $q1, $s2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 32, x.i % 4); }},
    {"pack_u64x2_u64 $q0, $q1, $d2, $s5;", [](const In& x) { return Replaced(x.a, x.b, 64, x.i % 2); }},
    {"pack_f64x2_f64 $q0, $q1, $d2, 1;", [](const In& x) { return Replaced(x.a, x.b, 64, 1); }},

    {"unpack_s64_s8x4 $d0, $s1, 3;", [](const In& x) { return Extended(Element(x.a, 8, 3), 8); }},
    {"unpack_u32_u8x4 $s0, $s1, $s5;", [](const In& x) { return Element(x.a, 8, x.i % 4); }},
    {"unpack_f16_f16x2 $s0, $s1, $s5;", [](const In& x) { return Element(x.a, 16, x.i % 2); }},
    {"unpack_s32_s16x4 $s0, $d1, $s5;", [](const In& x) { return Extended(Element(x.a, 16, x.i % 4), 16); }},
    {"unpack_s64_s32x2 $d0, $d1, $s5;", [](const In& x) { return Extended(Element(x.a, 32, x.i % 2), 32); }},
    {"unpack_u64_u8x16 $d0, $q1, $s5;", [](const In& x) { return Element(x.a, 8, x.i % 16); }},
    {"unpack_s32_s8x16 $s0, $q1, 13;", [](const In& x) { return Extended(Element(x.a, 8, 13), 8); }},
    {"unpack_f32_f32x4 $s0, $q1, $s5;", [](const In& x) { return Element(x.a, 32, x.i % 4); }},
    {"unpack_u64_u64x2 $d0, $q1, $s5;", [](const In& x) { return Element(x.a, 64, x.i % 2); }},
    {"unpack_f64_f64x2 $d0, $q1, 1;", [](const In& x) { return Element(x.a, 64, 1); }},
};

// For the two aligns, b stands above a in a 64-bit number that is shifted right: an index of 33
// shifts by 1 bit in bitalign and by one byte in bytealign. In sadhi the sum is at most 4 * 255 =
// 1020, so it fits the upper 16 bits before c is added.
constexpr OperationCase kMultimedia[] = {
    {"bitalign_b32 $s0, $s1, $s2, $s5;", [](const In& x) { return (x.a | x.b << 32) >> x.i % 32; }},
    {"bytealign_b32 $s0, $s1, $s2, $s5;", [](const In& x) { return (x.a | x.b << 32) >> 8 * (x.i % 4); }},
    {"lerp_u8x4 $s0, $s1, $s2, $s3;", Means},
    {"sad_u32_u32 $s0, $s1, $s2, $s3;", [](const In& x) { return Differences(x, 32, 1) + x.c; }},
    {"sad_u32_u16x2 $s0, $s1, $s2, $s3;", [](const In& x) { return Differences(x, 16, 2) + x.c; }},
    {"sad_u32_u8x4 $s0, $s1, $s2, $s3;", [](const In& x) { return Differences(x, 8, 4) + x.c; }},
    {"sadhi_u16x2_u8x4 $s0, $s1, $s2, $s3;", [](const In& x) { return (Differences(x, 8, 4) << 16) + x.c; }},
    {"unpackcvt_f32_u8x4 $s0, $s1, 2;",
     [](const In& x) -> Bits128 { return BitsOf(static_cast<float>(Element(x.a, 8, 2))); }},
};

// The bytes within each of the last three values differ, so a wrong index shows. 0x8091a2b3 has
// the top bit of each byte set, which tells sign extension from zero extension.
const std::vector<Bits128> kValues = {0, 0xffffffff, 0x8091a2b3,
                                      Bits128{0x0123456789abcdef} << 64 | 0xfedcba9876543210,
                                      Bits128{0x8070605040302010} << 64 | 0x7f6f5f4f3f2f1f0f};

TEST(BrigPackedData, EqualsWhatTheHostComputes) {
  for (const OperationCase& test : kMoves) CheckOperation(test, kValues, {});
  // Some numbers go beyond the element counts: 30 means element 14 of sixteen, 6 of eight and 2 of
  // four.
  for (const OperationCase& test : kPacked)
    CheckOperation(test, kValues, {0, 1, 2, 3, 5, 6, 7, 8, 11, 13, 15, 16, 30});
  for (const OperationCase& test : kMultimedia) CheckOperation(test, kValues, {0, 1, 3, 8, 31, 33});
}

TEST(BrigPackedData, FloatsBecomeBytes) {
  HsailOps ops("packcvt_u8x4_f32 $s0, $s1, $s2, $s3, $s4;");
  ops.Set("$s1", 2.5f);
  ops.Set("$s2", -7.0f);
  ops.Set("$s3", 1000.0f);
  ops.Set("$s4", 16.75f);
  ops.Run();
  // From the lowest byte up: 2.5 gives 2, -7 is clamped to 0, 1000 to 255, and 16.75 gives 17. So
  // numbers are rounded to the nearest, with a tie going to the even one, and not cut off.
  EXPECT_EQ(ops.Get<uint32_t>("$s0"), 0x11ff0002u);
}

// Where the chip has an instruction, or an immediate tells enough, nothing else is emitted.
TEST(BrigPackedData, TakesNoMoreThanNecessary) {
  const struct {
    const char* instruction;
    int count;
  } kCases[] = {
      {"shuffle_u8x4 $s0, 0x04030201, 0x40302010, 0x1b;", 1},
      {"unpacklo_u32x2 $d0, $d1, $d2;", 1},
      {"pack_u8x4_u32 $s0, $s1, $s2, 2;", 3},
      {"pack_u32x2_u32 $d0, $d1, $s2, $s5;", 5},
      {"unpack_s64_s8x4 $d0, $s1, 3;", 3},
  };
  // Counts the instructions in the translated kernel's body; BuildGraph isn't called here.
  const auto countOf = [](const std::string& text) {
    HsailProgram program("kernel &k() {" + text + "};");
    return program.translator().kernel->body->insts.TraverseAllToCount();
  };
  // What an empty kernel contains is subtracted, so the numbers in the table are for the
  // instruction alone.
  const auto empty = countOf("");
  for (const auto& test : kCases)
    EXPECT_EQ(static_cast<int>(countOf(test.instruction) - empty), test.count) << test.instruction;
}

}  // namespace
