/*
 * Integer and float arithmetic on packed elements is checked against the same arithmetic done on
 * the host. Each table row pairs an instruction with a lambda that computes register 0. The
 * lambdas go through Packed or EachFloat, which cut the 128-bit sources into elements, compute on
 * them and set the results back in place. The tests pass each row to CheckOperation with a list of
 * register values. Half floats have no row: their test sets the registers itself and compares with
 * a constant.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "sc/brig/operation_cases.h"

using namespace sc;

namespace {

using In = OperationInputs;
using Signed128 = __int128;

// kWrap has to stay the zero value, because Fit uses the enum directly as a condition.
enum Saturate { kWrap, kSaturate };

// Which element of a source takes part: each in its place, or the lowest for all.
enum Use { kEach, kLowest };

// Copies the low bytes after a shift, so it serves integers and floats alike and depends on a
// little-endian host. With T = uint8_t, 0x0403 at bit 8 gives 4. `bit` has to be below 128.
template <class T>
T ElementAt(Bits128 packed, uint32_t bit) {
  const Bits128 shifted = packed >> bit;
  T element;
  std::memcpy(&element, &shifted, sizeof(T));
  return element;
}
// The inverse of ElementAt. The bits above the element are zero even for negative numbers: an
// int8_t of -1 becomes 0xff, not 128 ones, so it can be or-ed in without spoiling its neighbours.
template <class T>
Bits128 Placed(T element, uint32_t bit) {
  Bits128 bits = 0;
  std::memcpy(&bits, &element, sizeof(T));
  return bits << bit;
}

// The clamp has to come before the cast, which keeps only the low bits. As uint8_t, 300 wraps to
// 44 but saturates to 255, and -5 wraps to 251 but saturates to 0.
template <class T>
T Fit(Signed128 exact, Saturate saturate) {
  using L = std::numeric_limits<T>;
  if (saturate) exact = std::clamp<Signed128>(exact, L::min(), L::max());
  return static_cast<T>(exact);
}

// `compute` gives the exact result for two elements.
template <class T, class Compute>
Bits128 Packed(const In& x, Use a, Use b, Saturate saturate, Compute&& compute) {
  Bits128 result = 0;
  // The loop covers 128 bits for narrow registers too, so the result can have bits above the
  // destination. With b = 5, add_ps_u16x2 gives 5 in elements 2 to 7 as well.
  for (uint32_t bit = 0; bit < 128; bit += 8 * sizeof(T)) {
    // Widened to 128 bits, sums and differences of elements up to 64 bits are exact, and unsigned
    // elements stay positive.
    const Signed128 left = ElementAt<T>(x.a, a == kEach ? bit : 0);
    const Signed128 right = ElementAt<T>(x.b, b == kEach ? bit : 0);
    result |= Placed(Fit<T>(compute(left, right), saturate), bit);
    // With both sources at their lowest element there is one result, and the elements above it
    // stay zero.
    if (a == kLowest && b == kLowest) break;
  }
  return result;
}

template <class T>
Bits128 Sum(const In& x, Use a, Use b, Saturate saturate) {
  return Packed<T>(x, a, b, saturate, [](Signed128 l, Signed128 r) { return l + r; });
}
template <class T>
Bits128 Difference(const In& x, Use a, Use b, Saturate saturate) {
  return Packed<T>(x, a, b, saturate, [](Signed128 l, Signed128 r) { return l - r; });
}
template <class T>
Bits128 Product(const In& x, Use a, Use b, Saturate saturate) {
  return Packed<T>(x, a, b, saturate, [](Signed128 l, Signed128 r) {
    // Two large uint64_t elements have a product beyond Signed128, where signed overflow would be
    // undefined. Unsigned multiplication wraps and keeps the low bits right. The rows that
    // saturate use at most u32 or s64, whose products fit, so Fit clamps a true value.
    return static_cast<Signed128>(static_cast<Bits128>(l) * static_cast<Bits128>(r));
  });
}
template <class T>
Bits128 HighProduct(const In& x) {
  // The product is taken before the shift. For uint8_t, 200 * 200 = 40000 gives 156. For int16_t,
  // -1 * 1 stays -1 after the shift, which is 0xffff.
  return Packed<T>(x, kEach, kEach, kWrap, [](Signed128 l, Signed128 r) { return l * r >> 8 * sizeof(T); });
}

// Computes in the element's own type, so the result is rounded as T. Functions of one operand
// ignore the second argument.
template <class T, class Compute>
Bits128 EachFloat(const In& x, Compute&& compute) {
  Bits128 result = 0;
  for (uint32_t bit = 0; bit < 128; bit += 8 * sizeof(T))
    result |= Placed<T>(compute(ElementAt<T>(x.a, bit), ElementAt<T>(x.b, bit)), bit);
  return result;
}

// The letters after the operation choose the Use values in order: p is kEach and s is kLowest, so
// ps adds the lowest element of b to each element of a.
constexpr OperationCase kCases[] = {
    {"add_pp_u8x4 $s0, $s1, $s2;", [](const In& x) { return Sum<uint8_t>(x, kEach, kEach, kWrap); }},
    {"add_ps_u16x2 $s0, $s1, $s2;", [](const In& x) { return Sum<uint16_t>(x, kEach, kLowest, kWrap); }},
    {"add_sp_s16x4 $d0, $d1, $d2;", [](const In& x) { return Sum<int16_t>(x, kLowest, kEach, kWrap); }},
    {"add_ss_u8x8 $d0, $d1, $d2;", [](const In& x) { return Sum<uint8_t>(x, kLowest, kLowest, kWrap); }},
    {"add_pp_u32x4 $q0, $q1, $q2;", [](const In& x) { return Sum<uint32_t>(x, kEach, kEach, kWrap); }},
    {"add_pp_sat_s8x4 $s0, $s1, $s2;", [](const In& x) { return Sum<int8_t>(x, kEach, kEach, kSaturate); }},
    {"add_pp_sat_u16x2 $s0, $s1, $s2;",
     [](const In& x) { return Sum<uint16_t>(x, kEach, kEach, kSaturate); }},
    {"add_pp_sat_u32x2 $d0, $d1, $d2;",
     [](const In& x) { return Sum<uint32_t>(x, kEach, kEach, kSaturate); }},
    {"add_ps_sat_s32x2 $d0, $d1, $d2;",
     [](const In& x) { return Sum<int32_t>(x, kEach, kLowest, kSaturate); }},
    {"add_pp_sat_s64x2 $q0, $q1, $q2;", [](const In& x) { return Sum<int64_t>(x, kEach, kEach, kSaturate); }},
    {"add_pp_sat_u64x2 $q0, $q1, $q2;",
     [](const In& x) { return Sum<uint64_t>(x, kEach, kEach, kSaturate); }},
    {"sub_pp_u8x16 $q0, $q1, $q2;", [](const In& x) { return Difference<uint8_t>(x, kEach, kEach, kWrap); }},
    {"sub_pp_sat_u8x4 $s0, $s1, $s2;",
     [](const In& x) { return Difference<uint8_t>(x, kEach, kEach, kSaturate); }},
    {"sub_pp_sat_s32x4 $q0, $q1, $q2;",
     [](const In& x) { return Difference<int32_t>(x, kEach, kEach, kSaturate); }},
    {"sub_pp_sat_u32x4 $q0, $q1, $q2;",
     [](const In& x) { return Difference<uint32_t>(x, kEach, kEach, kSaturate); }},
    {"sub_pp_sat_s64x2 $q0, $q1, $q2;",
     [](const In& x) { return Difference<int64_t>(x, kEach, kEach, kSaturate); }},
    {"sub_pp_sat_u64x2 $q0, $q1, $q2;",
     [](const In& x) { return Difference<uint64_t>(x, kEach, kEach, kSaturate); }},
    {"mul_pp_s16x2 $s0, $s1, $s2;", [](const In& x) { return Product<int16_t>(x, kEach, kEach, kWrap); }},
    {"mul_pp_u64x2 $q0, $q1, $q2;", [](const In& x) { return Product<uint64_t>(x, kEach, kEach, kWrap); }},
    {"mul_pp_sat_u16x2 $s0, $s1, $s2;",
     [](const In& x) { return Product<uint16_t>(x, kEach, kEach, kSaturate); }},
    {"mul_pp_sat_s8x4 $s0, $s1, $s2;",
     [](const In& x) { return Product<int8_t>(x, kEach, kEach, kSaturate); }},
    {"mul_pp_sat_u32x2 $d0, $d1, $d2;",
     [](const In& x) { return Product<uint32_t>(x, kEach, kEach, kSaturate); }},
    {"mul_pp_sat_s32x2 $d0, $d1, $d2;",
     [](const In& x) { return Product<int32_t>(x, kEach, kEach, kSaturate); }},
    {"mul_pp_sat_s64x2 $q0, $q1, $q2;",
     [](const In& x) { return Product<int64_t>(x, kEach, kEach, kSaturate); }},
    {"mulhi_pp_u8x4 $s0, $s1, $s2;", [](const In& x) { return HighProduct<uint8_t>(x); }},
    {"mulhi_pp_s16x2 $s0, $s1, $s2;", [](const In& x) { return HighProduct<int16_t>(x); }},
    {"mulhi_pp_s32x2 $d0, $d1, $d2;", [](const In& x) { return HighProduct<int32_t>(x); }},
    {"max_pp_s8x4 $s0, $s1, $s2;",
     [](const In& x) {
       // A maximum is one of its operands and fits the type, so wrapping changes nothing.
       return Packed<int8_t>(x, kEach, kEach, kWrap, [](Signed128 l, Signed128 r) { return std::max(l, r); });
     }},
    {"min_pp_u16x4 $d0, $d1, $d2;",
     [](const In& x) {
       return Packed<uint16_t>(x, kEach, kEach, kWrap,
                               [](Signed128 l, Signed128 r) { return std::min(l, r); });
     }},
    {"abs_p_s8x4 $s0, $s1;",
     [](const In& x) {
       // With kWrap, the absolute value of -128 is 128, which becomes 0x80 again.
       return Packed<int8_t>(x, kEach, kEach, kWrap, [](Signed128 l, Signed128) { return l < 0 ? -l : l; });
     }},
    {"neg_s_s16x2 $s0, $s1;",
     [](const In& x) {
       // Both uses are kLowest although b is not read. With kEach for b the loop would go on and
       // repeat the negated element.
       return Packed<int16_t>(x, kLowest, kLowest, kWrap, [](Signed128 l, Signed128) { return -l; });
     }},
};

constexpr OperationCase kFloatCases[] = {
    {"add_pp_f32x2 $d0, $d1, $d2;",
     [](const In& x) { return EachFloat<float>(x, [](float a, float b) { return a + b; }); }},
    {"mul_pp_f64x2 $q0, $q1, $q2;",
     [](const In& x) { return EachFloat<double>(x, [](double a, double b) { return a * b; }); }},
    {"floor_p_f32x4 $q0, $q1;",
     [](const In& x) { return EachFloat<float>(x, [](float a, float) { return std::floor(a); }); }},
};

TEST(PackedArithmetic, EqualsTheHosts) {
  const auto wide = [](uint64_t high, uint64_t low) { return Bits128{high} << 64 | low; };
  // The halves of the second value are the largest and the smallest int64_t. Added to itself with
  // saturation, each half stays as it is, while wrapping would give -2 and 0.
  const std::vector<Bits128> values = {
      0,
      wide(0x7fffffffffffffff, 0x8000000000000000),
      wide(0x8000000000000001, 0x7fffffff7fffffff),
      wide(0x0102807fff00fe01, 0x40490fdb3f800000),
      wide(0x0000000000000003, 0x0000000200000003),
      wide(0x00000000fffffffe, 0xfffffffffffffffd),
  };
  for (const OperationCase& test : kCases) CheckOperation(test, values, {});

  // The largest finite float is among these, so adding it to itself gives infinity. No element is
  // a NaN.
  const std::vector<Bits128> floats = {
      0,
      wide(0x3ff0000000000000, 0x40490fdb3f800000),  // 1.0 as a double; pi and 1.0f
      wide(0xc002666640200000, 0xbfc000007f7fffff),
  };
  for (const OperationCase& test : kFloatCases) CheckOperation(test, floats, {});
}

TEST(PackedArithmetic, AddsBothHalfFloats) {
  HsailOps ops("add_pp_f16x2 $s0, $s1, $s2;");
  ops.Set("$s1", 0x3c00c000u);  // 1 and -2
  ops.Set("$s2", 0x38004200u);  // 0.5 and 3
  ops.Run();
  // The high halves give 1 + 0.5 = 1.5, which is 0x3e00, and the low halves -2 + 3 = 1, which is
  // 0x3c00.
  EXPECT_EQ(ops.Get<uint32_t>("$s0"), 0x3e003c00u);
}

}  // namespace
