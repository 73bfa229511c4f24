/*
 * Checks compare and conditional move instructions against the host's own comparisons. Scalar
 * compares go through CheckCompare, which runs one program for each pair of values and predicts
 * the answer in two steps: OrderOf finds how the numbers relate, and Holds decides from the name
 * of the compare whether that relation satisfies it. Results other than b1, conditional moves and
 * packed compares are tables of instructions with host functions, which go to CheckOperation.
 * EachElement computes the expected masks of the packed ones.
 */
#include "sc/brig/float_cases.h"
#include "sc/brig/operation_cases.h"

using namespace sc;

namespace {

// ---- scalar compares ----

enum Order { Less, Equal, Greater, Unordered };

// By the name of the compare, without the `s` of the signalling ones.
bool Holds(const std::string& compare, Order order) {
  // These two have to come first, because they also have three letters and would be taken for
  // compares with a u at the end.
  if (compare == "num") return order != Unordered;
  if (compare == "nan") return order == Unordered;
  // A third letter is the u of names like ltu, which also hold if an operand is a NaN. The plain
  // lt doesn't.
  const bool unorderedCounts = compare.size() == 3;
  if (order == Unordered) return unorderedCounts;
  const std::string relation = compare.substr(0, 2);
  if (relation == "eq") return order == Equal;
  if (relation == "ne") return order != Equal;
  if (relation == "lt") return order == Less;
  if (relation == "le") return order != Greater;
  if (relation == "gt") return order == Greater;
  // Only ge is left here, so a misspelt name would be treated as ge.
  return order != Less;
}

// A NaN makes all three comparisons false, which leaves Unordered. Integers never get there.
template <class T>
Order OrderOf(T a, T b) {
  return a < b ? Less : a > b ? Greater : a == b ? Equal : Unordered;
}
// Half goes through double, where the host can compare it. This overload wins over the template
// for two Half arguments.
Order OrderOf(Half a, Half b) { return OrderOf(wave::toDouble(a), wave::toDouble(b)); }

template <class T>
void CheckCompare(const std::string& compare, const std::string& type, const std::vector<T>& values) {
  const std::string sources = sizeof(T) == 8 ? " $d1, $d2;" : " $s1, $s2;";
  // The program is made once and run again for each pair, with new numbers in registers 1 and 2.
  // Half has two bytes and so uses the $s registers.
  HsailOps ops("cmp_" + compare + "_b1_" + type + " $c0," + sources);
  // No other compare starts with an s. As an index into the name, the flag is 0 or 1, so slt is
  // looked up as lt.
  const bool signals = compare[0] == 's';
  for (const T& a : values)
    for (const T& b : values) {
      SetNumber(ops, 1, a);
      SetNumber(ops, 2, b);
      ops.Run();
      // Only the lowest bit of $c0 counts as the result.
      ASSERT_EQ(ops.Get<uint64_t>("$c0") & 1, Holds(compare.substr(signals), OrderOf(a, b)))
          << compare << " " << NumberText(a) << ", " << NumberText(b) << "\n"
          << ops.Text();
    }
}

TEST(Compares, OfFloatsEqualTheHosts) {
  for (const std::string compare :
       {"eq",   "ne",   "lt",   "le",   "gt",   "ge",   "equ",  "neu", "ltu", "leu",
        "gtu",  "geu",  "num",  "nan",  "seq",  "sne",  "slt",  "sle", "sgt", "sge",
        "sequ", "sneu", "sltu", "sleu", "sgtu", "sgeu", "snum", "snan"}) {
    CheckCompare(compare, "f32", FloatValues<float>());
    CheckCompare(compare, "f64", FloatValues<double>());
    CheckCompare(compare, "f16", FloatValues<Half>());
  }
}

// The values tell signed from unsigned compares: 0x80000000 is above 1 as u32, but the same bits
// are the smallest s32. In the 64-bit lists, 0 and 1 << 32 differ only above the low word.
TEST(Compares, OfIntegersEqualTheHosts) {
  for (const std::string compare : {"eq", "ne", "lt", "le", "gt", "ge"}) {
    CheckCompare<uint32_t>(compare, "u32", {0, 1, 0x7fffffff, 0x80000000, ~0u});
    CheckCompare<int32_t>(compare, "s32", {0, 1, INT32_MAX, INT32_MIN, -1});
    CheckCompare<uint64_t>(compare, "u64", {0, 1, uint64_t{1} << 32, uint64_t{1} << 63, ~uint64_t{0}});
    CheckCompare<int64_t>(compare, "s64", {0, 1, int64_t{1} << 32, INT64_MIN, -1});
  }
}

using In = OperationInputs;
Bits128 B1(bool value) { return value; }

// True depends on the type of the result: all ones for integers, and the encoding of 1.0 for
// floats. The conditional moves look at bit 0 of the condition alone, so 0x80000000 selects the
// last operand although it isn't zero.
constexpr OperationCase kCases[] = {
    {"cmp_eq_b1_b1 $c0, $c1, $c2;", [](const In& x) { return B1(x.a == x.b); }},
    {"cmp_ne_b1_b1 $c0, $c1, $c2;", [](const In& x) { return B1(x.a != x.b); }},
    {"cmp_eq_b1_b64 $c0, $d1, $d2;", [](const In& x) { return B1(x.a == x.b); }},
    // Results that aren't b1
    {"cmp_lt_u32_u32 $s0, $s1, $s2;", [](const In& x) { return x.a < x.b ? Bits128{~0u} : 0; }},
    {"cmp_lt_s64_u32 $d0, $s1, $s2;", [](const In& x) { return x.a < x.b ? ~Bits128{0} : 0; }},
    {"cmp_lt_f16_u32 $s0, $s1, $s2;", [](const In& x) { return Bits128{x.a < x.b ? 0x3c00u : 0}; }},
    {"cmp_lt_f32_u64 $s0, $d1, $d2;", [](const In& x) { return Bits128{x.a < x.b ? 0x3f800000u : 0}; }},
    {"cmp_lt_f64_u64 $d0, $d1, $d2;",
     [](const In& x) { return x.a < x.b ? Bits128{0x3ff0000000000000} : 0; }},

    {"cmov_b1 $c0, $c1, $c2, $c3;", [](const In& x) { return x.a & 1 ? x.b : x.c; }},
    {"cmov_b32 $s0, $c1, $s2, $s3;", [](const In& x) { return x.a & 1 ? x.b : x.c; }},
    {"cmov_b64 $d0, $c1, $d2, 7;", [](const In& x) { return x.a & 1 ? x.b : 7; }},
};

TEST(Compares, OtherResultsAndConditionalMoves) {
  for (const OperationCase& test : kCases)
    CheckOperation(test, {0, 1, 0x80000000, 0x8000000000000000, 0x8000000000000001, 0xffffffffffffffff}, {});
}

// ---- elements ----

template <class T, class Compare>
Bits128 EachElement(const In& x, Compare&& compare) {
  Bits128 result = 0;
  // This covers 128 bits whatever the instruction's registers hold, so rows with $s or $d
  // registers get results for the elements above them too.
  for (uint32_t i = 0; i < 128; i += 8 * sizeof(T)) {
    const auto element = [i](Bits128 value) {
      const Bits128 shifted = value >> i;
      T number;
      // Copying the bytes keeps the bits as they are, which a conversion to float wouldn't. It
      // takes the low bytes, as the host is little-endian.
      std::memcpy(&number, &shifted, sizeof(T));
      return number;
    };
    // Two shifts by half the size stay defined even for an element of 16 bytes, where one shift by
    // 128 wouldn't be. For two bytes this is (1 << 8 << 8) - 1 = 0xffff.
    const Bits128 ones = (Bits128{1} << 4 * sizeof(T) << 4 * sizeof(T)) - 1;
    if (compare(element(x.a), element(x.b))) result |= ones << i;
  }
  return result;
}

constexpr OperationCase kPackedCases[] = {
    {"cmp_eq_pp_u8x4_u8x4 $s0, $s1, $s2;",
     [](const In& x) { return EachElement<uint8_t>(x, std::equal_to<>()); }},
    {"cmp_lt_pp_u16x2_s16x2 $s0, $s1, $s2;",
     [](const In& x) { return EachElement<int16_t>(x, std::less<>()); }},
    {"cmp_gt_pp_u8x8_s8x8 $d0, $d1, $d2;",
     [](const In& x) { return EachElement<int8_t>(x, std::greater<>()); }},
    {"cmp_le_pp_u32x4_f32x4 $q0, $q1, $q2;",
     [](const In& x) { return EachElement<float>(x, std::less_equal<>()); }},
    {"cmp_ge_pp_u64x2_u64x2 $q0, $q1, $q2;",
     [](const In& x) { return EachElement<uint64_t>(x, std::greater_equal<>()); }},
    {"cmp_lt_pp_u16x4_f16x4 $d0, $d1, $d2;",
     [](const In& x) {
       // The elements are fetched as plain 16-bit patterns, which the host would compare as
       // integers. Wrapping them in Half makes OrderOf compare them as floats.
       return EachElement<uint16_t>(x,
                                    [](uint16_t a, uint16_t b) { return OrderOf(Half{a}, Half{b}) == Less; });
     }},
};

// Elements like 0xfffe are negative for signed rows and large for unsigned ones. All ones is a NaN
// as a float, so it isn't even less than or equal to itself.
TEST(Compares, OfPackedValuesLookAtEachElement) {
  const std::vector<Bits128> values = {0, Bits128{0x0102fffe80007f01} << 64 | 0x3c00bc007e000001,
                                       Bits128{0x0203fffe7fff8001} << 64 | 0x3c01bc003c000100, ~Bits128{0}};
  for (const OperationCase& test : kPackedCases) CheckOperation(test, values, {});
}

}  // namespace
