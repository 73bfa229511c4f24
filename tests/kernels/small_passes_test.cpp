/*
 * Compiles short HSAIL kernels for three chips, runs them and compares the word stored by each
 * work-item with a number computed in C++. Each test writes the middle of a kernel, and
 * ExpectResults puts the shared beginning and end around it. The middle receives the item's
 * number, its byte offset and the input's address in fixed registers and hands its result back in
 * $s9. The expected numbers follow the same arithmetic as the kernel text, so the two must be
 * changed together.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "kernels/compile.h"

// Kernels whose code changes most on its way through the passes that read past copies, pair accesses and
// flatten ifs.

namespace {

// Copies the bytes, since reading a float through a pointer to an integer would be undefined
// behaviour. The sizes must match, or memcpy would read past the value or leave it incomplete.
template <class To, class From>
To BitsOf(From value) {
  static_assert(sizeof(To) == sizeof(From));
  To bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

constexpr uint32_t kItems = 64;

// `code` leaves in $s9 what the work-item $s0 stores; $d1 has the address of the input.
void ExpectResults(const std::string& code, const std::vector<uint32_t>& input,
                   const std::vector<uint32_t>& expected) {
  // `code` finds 4 * item in $s1 and, widened, in $d0. It may change $d1, which is loaded anew
  // behind it, but must leave $d0 alone, because the result's address is made from it.
  const std::string text = R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %out, kernarg_u64 %in) {
  group_u32 %f[4096];
  group_u64 %g[512];
  workitemid_u32 $s0, 0;
  shl_u32 $s1, $s0, 2;
  cvt_u64_u32 $d0, $s1;
  ld_kernarg_u64 $d1, [%in];)" +
                           code + R"(
  ld_kernarg_u64 $d1, [%out];
  add_u64 $d0, $d1, $d0;
  st_global_u32 $s9, [$d0];
  ret;
};
)";
  // A failed compilation ends this function, so the chips after it aren't tried.
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
    const CompiledKernel kernel = CompileKernel(text, chip);
    ASSERT_EQ(kernel.code, E_SC_OK);
    EXPECT_EQ(RunKernel(kernel.object, chip, KernelLaunch().Result(expected).Buffer(input)), "") << chip;
  }
}

// The table's entry is one value for the wave, but each lane keeps that of the round in which it leaves.
TEST(SmallPasses, KeepValuesOfLanesThatLeftALoop) {
  // Item 10 looks for entry 10 % 8 = 2 and leaves with 100 + 2 * 2 = 104, while other lanes go on
  // loading into the same register. The eight entries differ, so a lane that took a later one
  // would be noticed.
  std::vector<uint32_t> table(8), expected(kItems);
  for (uint32_t i = 0; i < table.size(); ++i) table[i] = 100 + i * i;
  for (uint32_t i = 0; i < kItems; ++i) expected[i] = table[i % 8];
  ExpectResults(R"(
  and_b32 $s4, $s0, 7;
  mov_b32 $s5, 0;
@again:
  ld_width(all)_readonly_u32 $s9, [$d1];
  cmp_eq_b1_u32 $c0, $s5, $s4;
  cbr $c0, @done;
  add_u64 $d1, $d1, 4;
  add_u32 $s5, $s5, 1;
  brn @again;
@done:)",
                table, expected);
}

TEST(SmallPasses, ChangeSignsOfFloatsOnly) {
  std::vector<uint32_t> input(kItems), expected(kItems);
  for (uint32_t i = 0; i < kItems; ++i) {
    // Every third item is negative. For those -|x| - x is +0, and negating the product gives
    // 0x80000000, so a lost sign of zero shows up too.
    const float x = (i % 3 ? 1.5f : -2.25f) * static_cast<float>(i + 1);
    input[i] = BitsOf<uint32_t>(x);
    const float sum = -std::abs(x) - x;
    // Integer operations read the bits of the negated float here. For x = 3 this is 0xc0000000 +
    // 0x40400000, which wraps to 0x00400000, as add_u32 does.
    expected[i] = (BitsOf<uint32_t>(-x) & 0xf0000000) + BitsOf<uint32_t>(std::abs(x));
    expected[i] ^= BitsOf<uint32_t>(-(sum * std::abs(x)));
    expected[i] ^= static_cast<uint32_t>(BitsOf<uint64_t>(-static_cast<double>(x)) >> 40);
    expected[i] += BitsOf<uint32_t>(static_cast<float>(-static_cast<double>(x) * 3));
  }
  ExpectResults(R"(
  add_u64 $d1, $d1, $d0;
  ld_global_u32 $s2, [$d1];
  neg_f32 $s3, $s2;
  abs_f32 $s4, $s2;
  and_b32 $s9, $s3, 0xf0000000;
  add_u32 $s9, $s9, $s4;
  neg_f32 $s5, $s4;
  add_f32 $s5, $s5, $s3;
  mul_f32 $s5, $s5, $s4;
  neg_f32 $s5, $s5;
  xor_b32 $s9, $s9, $s5;
  cvt_f64_f32 $d2, $s2;
  neg_f64 $d2, $d2;
  shr_u64 $d3, $d2, 40;
  cvt_u32_u64 $s5, $d3;
  xor_b32 $s9, $s9, $s5;
  mul_f64 $d2, $d2, 0D4008000000000000;
  cvt_f32_f64 $s5, $d2;
  add_u32 $s9, $s9, $s5;)",
                input, expected);
}

// Each item stores at its own places and reads those of its neighbour, item ^ 1. Multiplying by 3
// before each addition makes the order of the loaded values count. Item 0 reads 1, 1001, 2001,
// 3001, 4001 and 7, which gives 174370, and then 174370 * 3 + 2 * 4001 + 5 = 531117.
TEST(SmallPasses, PairAccessesToGroupMemory) {
  std::vector<uint32_t> expected(kItems);
  for (uint32_t i = 0; i < kItems; ++i) {
    const uint32_t other = i ^ 1;
    for (uint32_t stored : {other, other + 1000, other + 2000, other + 3000, other + 4000, 7u})
      expected[i] = expected[i] * 3 + stored;
    expected[i] = expected[i] * 3 + 2 * (other + 4000) + 5;
  }
  std::string code = "add_u32 $s2, $s0, 0;\n";
  // The 64 items' words fill 256 bytes, so offsets that are multiples of 256 keep the rows apart.
  // The value grows by 1000 after each store, once too often for the 64-bit stores that follow,
  // hence the subtraction there.
  for (const char* offset : {"", "+256", "+4096", "+8192", "+8448"})
    code += std::string("st_group_u32 $s2, [%f][$s1") + offset + "];\nadd_u32 $s2, $s2, 1000;\n";
  code += R"(
  st_group_u32 7, [%f][$s1+9216];
  sub_u32 $s2, $s2, 1000;
  shl_u32 $s4, $s0, 3;
  cvt_u64_u32 $d3, $s2;
  st_group_u64 $d3, [%g][$s4];
  add_u64 $d3, $d3, 5;
  st_group_u64 $d3, [%g][$s4+512];
  barrier_width(all);
  xor_b32 $s3, $s0, 1;
  shl_u32 $s4, $s3, 3;
  shl_u32 $s3, $s3, 2;
  mov_b32 $s9, 0;
)";
  for (const char* offset : {"", "+256", "+4096", "+8192", "+8448", "+9216"})
    code += std::string("ld_group_u32 $s5, [%f][$s3") + offset + "];\nmad_u32 $s9, $s9, 3, $s5;\n";
  // Without the barrier before these loads the neighbour's stores might not be there yet.
  code += R"(
  ld_group_u64 $d2, [%g][$s4];
  ld_group_u64 $d3, [%g][$s4+512];
  add_u64 $d2, $d2, $d3;
  cvt_u32_u64 $s5, $d2;
  mad_u32 $s9, $s9, 3, $s5;)";
  ExpectResults(code, {0}, expected);
}

TEST(SmallPasses, SelectWhereIfsAreEmpty) {
  std::vector<uint32_t> expected(kItems);
  // Item 6 skips the first move and takes the even way, 5 + 9 = 14. Item 21 takes both moves, 84 +
  // 21 = 105.
  for (uint32_t i = 0; i < kItems; ++i) expected[i] = (i < 20 ? 5 : 4 * i) + (i % 2 ? i : 9);
  ExpectResults(R"(
  cmp_lt_b1_u32 $c0, $s0, 20;
  mov_b32 $s9, 5;
  cbr $c0, @small;
  mov_b32 $s9, $s1;
@small:
  and_b32 $s2, $s0, 1;
  cmp_eq_b1_u32 $c0, $s2, 0;
  cbr $c0, @even;
  mov_b32 $s3, $s0;
  brn @both;
@even:
  mov_b32 $s3, 9;
@both:
  add_u32 $s9, $s9, $s3;)",
                {0}, expected);
}

}  // namespace
