// The integer and media functions equal the host's exact arithmetic.
#include <algorithm>

#include "kernels.h"

namespace {

using Wide = __int128;

// Pairs device expressions with host formulas for one integer type. The formulas compute in 128
// bits, where sums and signed products of 64-bit operands cannot overflow, and the test cuts their
// results down to T.
template <class T>
struct Functions {
  using U = std::make_unsigned_t<T>;
  static constexpr int kBits = 8 * sizeof(T);
  static constexpr Wide kLowest = std::numeric_limits<T>::min(), kHighest = std::numeric_limits<T>::max();

  static Wide saturated(Wide x) { return std::clamp(x, kLowest, kHighest); }
  // The product of two large uint64_t values exceeds a signed Wide, so it is taken unsigned. For
  // negative operands the bits above the result are wrong, but the conversion to T or U drops
  // them.
  static Wide high(Wide a, Wide b) { return static_cast<unsigned __int128>(a) * b >> kBits; }
  // For 32 bits this equals a >> 8, the operand passed to mad24. The condition keeps the shift
  // from going negative for narrower types, whose formulas are compiled even though their row is
  // switched off.
  static Wide in24Bits(Wide x) { return T(x) >> (kBits > 24 ? kBits - 24 : 0); }

  struct Row {
    const char* call;
    Wide (*expected)(Wide a, Wide b, Wide c);
    // False where T lacks the function; the row then keeps its place in the output but is not
    // checked.
    bool exists = true;
  };
// The lambda captures nothing, so it converts to the function pointer in Row. An optional third
// argument sets exists; without it the list ends in a comma and the default stays.
#define ROW(call, expected, ...)                                                                \
  Row {                                                                                         \
    call,                                                                                       \
        []([[maybe_unused]] Wide a, [[maybe_unused]] Wide b, [[maybe_unused]] Wide c) -> Wide { \
          return expected;                                                                      \
        },                                                                                      \
        __VA_ARGS__                                                                             \
  }
  // The order of rows is the order of results in the output. clz treats 0 apart because the host
  // builtin is undefined there; for uint8_t 1 it takes 63 - 56 = 7. rotate by 0 shifts right by
  // kBits, which for 64 bits is valid only in Wide. mad_sat looks at the high half first for
  // unsigned types, since a * b might not fit Wide.
  static inline const Row kRows[] = {
      ROW("abs(a)", a < 0 ? -a : a),
      ROW("abs_diff(a, b)", a < b ? b - a : a - b),
      ROW("add_sat(a, b)", saturated(a + b)),
      ROW("sub_sat(a, b)", saturated(a - b)),
      ROW("hadd(a, b)", (a + b) >> 1),
      ROW("rhadd(a, b)", (a + b + 1) >> 1),
      ROW("max(a, b)", std::max(a, b)),
      ROW("min(a, b)", std::min(a, b)),
      ROW("clamp(a, min(b, c), max(b, c))", std::clamp(a, std::min(b, c), std::max(b, c))),
      ROW("clz(a)", a == 0 ? kBits : __builtin_clzl(U(a)) - (64 - kBits)),
      ROW("popcount(a)", __builtin_popcountl(U(a))),
      ROW("rotate(a, b)", uint64_t(U(a)) << U(b) % kBits | Wide(U(a)) >> (kBits - U(b) % kBits)),
      ROW("mul_hi(a, b)", high(a, b)),
      ROW("mad_hi(a, b, c)", high(a, b) + c),
      ROW("mad_sat(a, b, c)", kLowest == 0 && U(high(a, b)) != 0 ? kHighest : saturated(a * b + c)),
      ROW("bitselect(a, b, c)", (a & ~c) | (b & c)),
      ROW("select(a, b, c)", c ? b : a),
      ROW("any(a) + 2 * all((V)(a, b, c)) + 4 * any((V)(a, b, c))",
          (a < 0) + 2 * ((a & b & c) < 0) + 4 * ((a | b | c) < 0), kLowest < 0),
      ROW("upsample(a, (U)b) >> 4", (a * (Wide{1} << kBits) + U(b)) >> 4, kBits < 64),
      ROW("mad24(a >> 8, b >> 8, c) + mul24(a >> 8, c >> 8)", in24Bits(a) * (in24Bits(b) + in24Bits(c)) + c,
          kBits == 32),
  };
#undef ROW
};

template <class T>
class Integers : public testing::Test {};
using IntegerTypes = testing::Types<int8_t, uint8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, uint64_t>;
TYPED_TEST_SUITE(Integers, IntegerTypes);

TYPED_TEST(Integers, EqualTheHost) {
  using T = TypeParam;
  const std::vector<T> corners = cornersOf<T>();
  std::vector<T> a, b, c;
  // Each corner meets each other one as a and b, while c is scattered over them. With 256 corners,
  // i = 300 takes corner 1 for a, 44 for b and 90000 / 7 % 256 = 57 for c.
  for (size_t i = 0; i < corners.size() * corners.size(); ++i) {
    a.push_back(corners[i / corners.size()]);
    b.push_back(corners[i % corners.size()]);
    c.push_back(corners[i * i / 7 % corners.size()]);
  }
  std::string source = "typedef " + nameOf<T>() + " T; typedef " + nameOf<T>() + "3 V; typedef " +
                       nameOf<std::make_unsigned_t<T>>() + R"( U;
    kernel void run(global T* out, global T* as, global T* bs, global T* cs) {
      const size_t id = get_global_id(0);
      const T a = as[id], b = bs[id], c = cs[id];
      out += id;)";
  // Results lie row after row, one element per item: row r of item i is at r * n + i for n items.
  // An absent function writes 0, so its call is never compiled and later rows do not move.
  for (const auto& row : Functions<T>::kRows)
    source += std::string("*out = ") + (row.exists ? row.call : "0") + "; out += get_global_size(0);\n";
  std::vector<T> out(a.size() * std::size(Functions<T>::kRows));
  compile(source + "}", kChipFor<T>).run("run", itemsInRow(a.size()), {out, a, b, c});

  const T* results = out.data();
  // The pointer advances for absent rows too, in step with the kernel. The unary plus prints 8-bit
  // values as numbers instead of characters.
  for (const auto& row : Functions<T>::kRows) {
    for (size_t i = 0; row.exists && i < a.size(); ++i)
      ASSERT_EQ(results[i], T(row.expected(a[i], b[i], c[i])))
          << row.call << ' ' << +a[i] << ' ' << +b[i] << ' ' << +c[i];
    results += a.size();
  }
}

TEST(Media, WorksOnBytesAndFields) {
  // With a = 0x10203040 and b = 0x0400f0ff, the byte differences are 0c, 20, c0 and bf; msad
  // leaves out 20 because that byte of b is zero. Shift counts and field widths wrap at 32:
  // bitalign by 36 shifts by 4, and bfe of width 32 yields 0. qsad slides over the bytes of a,
  // giving a0, 60, 30 and 10 before the accumulators 1 to 4 are added.
  const std::pair<const char*, uint64_t> rows[] = {
      {"__kiv_bitalign_u32(a, b, 36)", 0x00400f0f},
      {"__kiv_bytealign_u32(a, b, 1)", 0x400400f0},
      {"__kiv_lerp_u32(a, b, 0x01010101)", 0x0a1090a0},
      {"__kiv_sad_u32(a, b, 1)", 0x0c + 0x20 + 0xc0 + 0xbf + 1},
      {"__kiv_sadhi_u32(a, b, 1)", (0x0c + 0x20 + 0xc0 + 0xbf) << 16 | 1},
      {"__kiv_msad_u32(a, b, 1)", 0x0c + 0xc0 + 0xbf + 1},
      {"__kiv_sadw_u32(a, b, 1)", 0x0c20 + 0xc0bf + 1},
      {"__kiv_sadd_u32(b, a, 1)", 0x10203040 - 0x0400f0ff + 1},
      {"__kiv_qsad_u64(a, 0, 0x0004000300020001)", 0x0014'0033'0062'00a1},
      {"__kiv_mqsad_u64(a, 1, 0)", 0x000f'001f'002f'003f},
      {"__kiv_bfm_u32(a + 4, 40)", 0xf00},
      {"__kiv_bfe_u32(b, 12, 4) + __kiv_bfe_u32(b, 4, 32)", 0xf},
      {"__kiv_bfe_i32(b, 8, 8)", uint64_t(-16)},
      {"__kiv_median3_i32(a, -1, b)", 0x0400f0ff},
      {"kiv_pack((float4)(__kiv_unpack3_u32(a), __kiv_unpack0_u32(a), -1, 300))", 0xff004010},
      {"kiv_sad4((uint4)a, (uint4)(a, a, a, 0), 1)", 0xa1},
  };
  std::string source = R"(
    #define THREE(name) uint __kiv_##name##_u32(uint, uint, uint);
    THREE(bitalign) THREE(bytealign) THREE(lerp) THREE(sad) THREE(sadhi) THREE(msad) THREE(sadw) THREE(sadd) THREE(bfe)
    ulong __kiv_qsad_u64(ulong, uint, ulong), __kiv_mqsad_u64(ulong, uint, ulong);
    uint __kiv_bfm_u32(uint, uint), kiv_pack(float4), kiv_sad4(uint4, uint4, uint);
    int __kiv_bfe_i32(int, uint, uint), __kiv_median3_i32(int, int, int);
    float __kiv_unpack0_u32(uint), __kiv_unpack3_u32(uint);
    kernel void run(global ulong* out, uint a, uint b) {)";
  // Assigning to a ulong extends the signed results by their sign, hence uint64_t(-16) among the
  // expected values.
  for (const auto& row : rows) source += std::string("*out++ = ") + row.first + ";\n";
  std::vector<uint64_t> out(std::size(rows));
  // The u suffixes give the arguments the four bytes of the kernel's uint parameters.
  compile(source + "}").run("run", itemsInRow(1), {out, 0x10203040u, 0x0400f0ffu});
  for (size_t i = 0; i < out.size(); ++i) EXPECT_EQ(out[i], rows[i].second) << rows[i].first;
}

TEST(Runtime, DividesAndConvertsWithoutInstructionsForIt) {
  std::vector<int64_t> a = cornersOf<int64_t>(), out(5 * a.size());
  // Five results per item start at addresses aligned to 8 bytes only, which vstore4 permits and a
  // long4 pointer would not. The factor 0.75 keeps the float in range: 2^64 - 1 rounds to 2^64,
  // which no ulong holds.
  wave::Executable program = compile(R"(
    long __kivrt_div_i64(long, long), __kivrt_mod_i64(long, long);
    ulong __kivrt_div_u64(ulong, ulong), __kivrt_mod_u64(ulong, ulong), __kivrt_cvt_f32_to_u64(float);
    kernel void run(global long* out, global long* as, long b) {
      const long a = as[get_global_id(0)];
      vstore4((long4)(__kivrt_div_i64(a, b), __kivrt_mod_i64(a, b), __kivrt_div_u64(a, b), __kivrt_mod_u64(a, b)),
              0, out + 5 * get_global_id(0));
      out[5 * get_global_id(0) + 4] = __kivrt_cvt_f32_to_u64((ulong)a * 0.75f);
    })");
  // Neither 0 nor -1 may be added: the host's division by 0 is undefined, as is that of the lowest
  // int64_t by -1.
  for (const int64_t b : {7l, -3l, 0x123456789l}) {
    program.run("run", itemsInRow(a.size()), {out, a, b});
    for (size_t i = 0; i < a.size(); ++i) {
      const uint64_t u = a[i];
      // In the unsigned divisions -3 counts as 2^64 - 3. For a = -1 the signed results are 0 and
      // -1, the unsigned ones 1 and 2.
      const std::vector<int64_t> expected{a[i] / b, a[i] % b, int64_t(u / b), int64_t(u % b),
                                          int64_t(uint64_t(u * 0.75f))};
      // Parentheses make a vector of the five values; braces would make one of two pointers.
      ASSERT_EQ(std::vector(&out[5 * i], &out[5 * i] + 5), expected) << a[i] << ' ' << b;
    }
  }
}

}  // namespace
