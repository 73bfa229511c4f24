/*
 * Compares integer instructions with the same calculation on the host. Each case pairs the text of
 * an instruction with a function that computes its result in 128 bits, and CheckOperation gets
 * every case together with one shared list of values. The wide type keeps the upper bits of sums
 * and products, from which high halves and carries are then shifted down. A last test looks at the
 * generated text instead of results, to see that simple factors are handled without a
 * multiplication.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "sc/brig/operation_cases.h"

using namespace sc;

namespace {

using In = OperationInputs;
using Signed128 = __int128;

// The signed views keep the bits and change only their meaning: 0xffffffff becomes -1. Without
// them, comparisons, divisions and right shifts would treat negative operands as large numbers.
int32_t S32(uint32_t value) { return static_cast<int32_t>(value); }
int64_t S64(uint64_t value) { return static_cast<int64_t>(value); }
// Moves bit 23 into the sign's place and back, so that it fills the upper byte: 0x800000 becomes
// 0x80000000 and then -8388608. What the operand had in its upper byte is lost, as it is in U24.
int32_t S24(uint32_t value) { return S32(value << 8) >> 8; }
uint32_t U24(uint32_t value) { return value & 0xffffff; }

// Divisions by zero have no result that a program may count on.
template <class T>
T Divide(T a, T b) {
  // The host can't divide by zero, so the expected value is fixed here: all bits set, which is
  // 0xffffffff for uint32_t and -1 for signed types.
  if (b == 0) return static_cast<T>(-1);
  // Dividing in 128 bits avoids an overflow on the host. The lowest int32_t divided by -1 is
  // 2147483648, which doesn't fit into 32 bits; here it is computed exactly, and the cast wraps it
  // back to the lowest value. Unsigned 64-bit operands fit as well and stay positive.
  return static_cast<T>(static_cast<Signed128>(a) / b);
}
template <class T>
T Remainder(T a, T b) {
  // A remainder by zero is expected to be the dividend. The wide type serves the same purpose as
  // in Divide: the lowest value % -1 becomes 0 instead of an overflow.
  return b == 0 ? a : static_cast<T>(static_cast<Signed128>(a) % b);
}

// The functions may return more bits than the destination has: for 0xffffffff + 1 add_u32 returns
// 0x100000000, of which the register keeps 0. They also count on operands of 32 bits that arrive
// without upper bits, since carry_u32 takes bit 32 of the same sum as its result, 1. Signed high
// halves need the signed views before they multiply, because the upper half of a product depends
// on the signs, unlike the lower one. Cases with a constant operand cover factors such as 0, 1 and
// powers of two beside the general form.
constexpr OperationCase kCases[] = {
    {"add_u32 $s0, $s1, $s2;", [](const In& x) { return x.a + x.b; }},
    {"add_s32 $s0, $s1, $s1;", [](const In& x) { return x.a + x.a; }},
    {"add_u64 $d0, $d1, $d2;", [](const In& x) { return x.a + x.b; }},
    {"add_s64 $d0, $d1, -2;", [](const In& x) { return x.a - 2; }},
    {"sub_u32 $s0, $s1, $s2;", [](const In& x) { return x.a - x.b; }},
    {"sub_s64 $d0, $d1, $d2;", [](const In& x) { return x.a - x.b; }},
    {"sub_u64 $d0, 1, $d1;", [](const In& x) { return 1 - x.a; }},
    {"mul_u32 $s0, $s1, $s2;", [](const In& x) { return x.a * x.b; }},
    {"mul_s32 $s0, $s1, $s2;", [](const In& x) { return x.a * x.b; }},
    {"mul_u64 $d0, $d1, $d2;", [](const In& x) { return x.a * x.b; }},
    {"mul_s64 $d0, $d1, $d2;", [](const In& x) { return x.a * x.b; }},
    {"mul_u64 $d0, $d1, 0;", [](const In&) { return Bits128{0}; }},
    {"mul_u64 $d0, 1, $d1;", [](const In& x) { return x.a; }},
    {"mul_u64 $d0, $d1, 0x100000001;", [](const In& x) { return x.a * 0x100000001; }},
    {"mul_u64 $d0, $d1, 0x8000000000000008;", [](const In& x) { return x.a * 0x8000000000000008; }},
    {"mul_s64 $d0, -10, $d1;", [](const In& x) { return x.a * static_cast<Bits128>(-10); }},
    {"mulhi_u32 $s0, $s1, $s2;", [](const In& x) { return x.a * x.b >> 32; }},
    {"mulhi_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(int64_t{S32(x.a32())} * S32(x.b32()) >> 32); }},
    {"mulhi_u64 $d0, $d1, $d2;", [](const In& x) { return x.a * x.b >> 64; }},
    {"mulhi_s64 $d0, $d1, $d2;",
     [](const In& x) { return static_cast<Bits128>(Signed128{S64(x.a64())} * S64(x.b64()) >> 64); }},
    {"mulhi_u64 $d0, $d1, 0;", [](const In&) { return Bits128{0}; }},
    {"mulhi_u64 $d0, $d1, 1;", [](const In&) { return Bits128{0}; }},
    {"mulhi_u64 $d0, 16, $d1;", [](const In& x) { return x.a >> 60; }},
    {"mulhi_u64 $d0, $d1, 0x8000000000000000;", [](const In& x) { return x.a >> 1; }},
    {"mulhi_s64 $d0, $d1, 1;", [](const In& x) { return static_cast<Bits128>(S64(x.a64()) >> 63); }},
    {"mulhi_s64 $d0, 16, $d1;", [](const In& x) { return static_cast<Bits128>(S64(x.a64()) >> 60); }},
    {"mad_u32 $s0, $s1, $s2, $s3;", [](const In& x) { return x.a * x.b + x.c; }},
    {"mad_s32 $s0, $s1, $s2, $s3;", [](const In& x) { return x.a * x.b + x.c; }},
    {"mad_u64 $d0, $d1, $d2, $d3;", [](const In& x) { return x.a * x.b + x.c; }},
    {"mad_s64 $d0, $d1, 4, $d3;", [](const In& x) { return x.a * 4 + x.c; }},
    {"mad_u64 $d0, $d1, $d2, 0;", [](const In& x) { return x.a * x.b; }},
    {"div_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{Divide(x.a32(), x.b32())}; }},
    {"div_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(Divide(S32(x.a32()), S32(x.b32()))); }},
    {"div_u64 $d0, $d1, $d2;", [](const In& x) { return Bits128{Divide(x.a64(), x.b64())}; }},
    {"div_s64 $d0, $d1, $d2;",
     [](const In& x) { return static_cast<Bits128>(Divide(S64(x.a64()), S64(x.b64()))); }},
    {"rem_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{Remainder(x.a32(), x.b32())}; }},
    {"rem_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(Remainder(S32(x.a32()), S32(x.b32()))); }},
    {"rem_u64 $d0, $d1, $d2;", [](const In& x) { return Bits128{Remainder(x.a64(), x.b64())}; }},
    {"rem_s64 $d0, $d1, $d2;",
     [](const In& x) { return static_cast<Bits128>(Remainder(S64(x.a64()), S64(x.b64()))); }},
    {"abs_s32 $s0, $s1;", [](const In& x) { return S32(x.a32()) < 0 ? -x.a : x.a; }},
    {"abs_s32 $s0, -2147483648;", [](const In&) { return Bits128{0x80000000}; }},
    {"abs_s64 $d0, $d1;", [](const In& x) { return S64(x.a64()) < 0 ? -x.a : x.a; }},
    {"abs_s64 $d0, -5;", [](const In&) { return Bits128{5}; }},
    {"neg_s32 $s0, $s1;", [](const In& x) { return -x.a; }},
    {"neg_s32 $s0, 5;", [](const In&) { return static_cast<Bits128>(-5); }},
    {"neg_s64 $d0, $d1;", [](const In& x) { return -x.a; }},
    {"neg_s64 $d0, 5;", [](const In&) { return static_cast<Bits128>(-5); }},
    {"max_u32 $s0, $s1, $s2;", [](const In& x) { return std::max(x.a, x.b); }},
    {"max_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(std::max(S32(x.a32()), S32(x.b32()))); }},
    {"max_u64 $d0, $d1, $d2;", [](const In& x) { return std::max(x.a, x.b); }},
    {"max_s64 $d0, $d1, $d2;",
     [](const In& x) { return static_cast<Bits128>(std::max(S64(x.a64()), S64(x.b64()))); }},
    {"min_u32 $s0, $s1, $s2;", [](const In& x) { return std::min(x.a, x.b); }},
    {"min_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(std::min(S32(x.a32()), S32(x.b32()))); }},
    {"min_u64 $d0, $d1, $d2;", [](const In& x) { return std::min(x.a, x.b); }},
    {"min_s64 $d0, $d1, $d2;",
     [](const In& x) { return static_cast<Bits128>(std::min(S64(x.a64()), S64(x.b64()))); }},
    {"carry_u32 $s0, $s1, $s2;", [](const In& x) { return (x.a + x.b) >> 32; }},
    {"carry_s32 $s0, $s1, $s2;", [](const In& x) { return (x.a + x.b) >> 32; }},
    {"carry_u64 $d0, $d1, $d2;", [](const In& x) { return (x.a + x.b) >> 64; }},
    {"borrow_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{x.a < x.b}; }},
    {"borrow_u64 $d0, $d1, $d2;", [](const In& x) { return Bits128{x.a < x.b}; }},
    {"borrow_s64 $d0, $d1, $d2;", [](const In& x) { return Bits128{x.a < x.b}; }},
    {"mul24_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{U24(x.a32())} * U24(x.b32()); }},
    {"mul24_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(Signed128{S24(x.a32())} * S24(x.b32())); }},
    {"mul24hi_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{U24(x.a32())} * U24(x.b32()) >> 32; }},
    {"mul24hi_s32 $s0, $s1, $s2;",
     [](const In& x) { return static_cast<Bits128>(Signed128{S24(x.a32())} * S24(x.b32()) >> 32); }},
    {"mad24_u32 $s0, $s1, $s2, $s3;", [](const In& x) { return Bits128{U24(x.a32())} * U24(x.b32()) + x.c; }},
    {"mad24_s32 $s0, $s1, $s2, $s3;",
     [](const In& x) { return static_cast<Bits128>(Signed128{S24(x.a32())} * S24(x.b32())) + x.c; }},
    {"mad24hi_u32 $s0, $s1, $s2, $s3;",
     [](const In& x) { return (Bits128{U24(x.a32())} * U24(x.b32()) >> 32) + x.c; }},
    {"mad24hi_s32 $s0, $s1, $s2, $s3;",
     [](const In& x) { return static_cast<Bits128>(Signed128{S24(x.a32())} * S24(x.b32()) >> 32) + x.c; }},
};

TEST(IntegerArithmetic, EqualsTheHosts) {
  // The values lie around the places where sign and width change, for 32 and for 64 bits.
  // 0xffffffff00000001 has a small low half under a full high half, so mixed-up halves show. The
  // zero also reaches the divisors, which is why Divide and Remainder need an answer for it.
  const std::vector<Bits128> values = {0,
                                       1,
                                       5,
                                       0x7fffffff,
                                       0x80000000,
                                       0xffffffff,
                                       0x123456789abcdef0,
                                       0x7fffffffffffffff,
                                       0x8000000000000000,
                                       0xffffffff00000001,
                                       0xffffffffffffffff};
  for (const OperationCase& test : kCases) CheckOperation(test, values, {});
}

TEST(IntegerArithmetic, SimpleFactorsNeedNoMultiplication) {
  // The first product is $d1 + ($d1 << 32), so an addition to the high half is enough. The second
  // is $d1 >> 60, since 16 is 2 to the power of 4 and the high half drops 64 bits.
  for (const char* text : {"mul_u64 $d0, $d1, 0x100000001;", "mulhi_u64 $d0, 16, $d1;"}) {
    // Nothing is run, and HsailOps doesn't call BuildGraph, so the text shows what the translation
    // itself emits.
    const HsailOps ops(text);
    // Finds every mnemonic that starts with v_mul, whatever its width or sign.
    EXPECT_EQ(ops.Text().find("v_mul"), std::string::npos) << ops.Text();
  }
}

}  // namespace
