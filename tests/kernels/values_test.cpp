// Kernels in which values look equal or constant, and some are not.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "kernels/compile.h"

namespace {

constexpr uint32_t kItems = 128;  // two waves in one group

// One kernel body with what it leaves in $s1. The item's number is in $s0 when the body starts.
struct Case {
  const char* name;
  const char* body;
  // Gets the item's number, which is also what the item's word in the buffer holds at first. Being
  // a plain function pointer, it takes lambdas without captures only.
  uint32_t (*expected)(uint32_t item);
};
// PrintToStringParamName makes the tests' names from this output, so it must be nothing but
// letters, digits and underscores, and differ from case to case.
std::ostream& operator<<(std::ostream& out, const Case& c) { return out << c.name; }

// Given to each case, whether it uses them or not.
constexpr char kDeclarations[] = R"(
group_u32 &flag;
group_u32 &table[128];
function &count()() { atomicnoret_add_group_u32 [&flag], 1; };
)";

// The results' buffer holds the work-items' numbers at first.
const Case kCases[] = {
    {"SpinOnAnAtomicLoad", R"(
  st_group_u32 0, [&flag];
  barrier;
  cmp_ge_b1_u32 $c0, $s0, 64;
  cbr $c0, @give;
  atomic_ld_group_acq_wg_b32 $s1, [&flag];
@spin:
  atomic_ld_group_acq_wg_b32 $s1, [&flag];
  and_b32 $s2, $s1, 1;
  cmp_eq_b1_u32 $c1, $s2, 0;
  cbr $c1, @spin;
  brn @done;
@give:
  atomicnoret_st_group_rel_wg_b32 [&flag], 7;
  mov_b32 $s1, 1;
@done:)",
     [](uint32_t item) { return item < 64 ? 7u : 1u; }},

    {"TheSameScalarInAndBehindALoop", R"(
  ld_kernarg_u64 $d1, [%results];
  and_b32 $s4, $s0, 7;
  mov_b32 $s5, 0;
@again:
  ld_width(all)_global_u32 $s2, [$d1];
  mul_u32 $s3, $s2, 3;
  cmp_eq_b1_u32 $c0, $s5, $s4;
  cbr $c0, @done;
  add_u64 $d1, $d1, 4;
  add_u32 $s5, $s5, 1;
  brn @again;
@done:
  mul_u32 $s1, $s2, 3;
  add_u32 $s1, $s1, $s3;
  barrier;)",
     [](uint32_t item) { return 6 * (item % 8); }},

    {"AUniformLoadWhoseWordIsOverwritten", R"(
  ld_kernarg_u64 $d1, [%results];
  ld_width(all)_global_u32 $s2, [$d1+20];
  barrier;
  st_global_u32 100, [$d1+20];
  barrier;
  ld_width(all)_global_u32 $s3, [$d1+20];
  mad_u32 $s1, $s2, 1000, $s3;
  barrier;)",
     [](uint32_t) { return 5100u; }},

    {"ACallThatNobodyMakes", R"(
  mov_b32 $s1, 3;
  cmp_lt_b1_u32 $c0, $s1, 4;
  cbr $c0, @done;
  { call &count () (); }
  mov_b32 $s1, 9;
@done:)",
     [](uint32_t) { return 3u; }},

    {"ALoopThatIsLeftAtOnce", R"(
  mov_b32 $s1, $s0;
  cmp_lt_b1_u32 $c0, 1, 2;
@again:
  add_u32 $s1, $s1, 5;
  cbr $c0, @done;
  mul_u32 $s1, $s1, $s1;
  brn @again;
@done:)",
     [](uint32_t item) { return item + 5; }},

    {"ANegativeIndexWithAnOffset", R"(
  shl_u32 $s2, $s0, 2;
  st_group_u32 $s0, [&table][$s2];
  barrier;
  and_b32 $s3, $s0, 3;
  sub_u32 $s3, $s3, 8;
  add_u32 $s3, $s3, 10;
  shl_u32 $s3, $s3, 2;
  ld_group_u32 $s1, [&table][$s3];)",
     [](uint32_t item) { return item % 4 + 2; }},
};

class Values : public testing::TestWithParam<Case> {};

TEST_P(Values, AreRightWithAndWithoutNumbering) {
  std::vector<uint32_t> before(kItems), after(kItems);
  std::iota(before.begin(), before.end(), 0);
  // For AUniformLoadWhoseWordIsOverwritten, byte 20 is word 5. It holds 5 at first and 100 behind
  // the barrier, so each item gets 5 * 1000 + 100 = 5100.
  std::transform(before.begin(), before.end(), after.begin(), GetParam().expected);
  // All items must share one group: in SpinOnAnAtomicLoad the items from 64 on set the flag for
  // which the first 64 wait.
  const KernelLaunch launch = KernelLaunch{{kItems, 1, 1}, {kItems, 1, 1}}.Buffer(before, after);
  const CompileSettings kSettings[] = {
      {}, {{SCOption_C1}}, {{SCOption_KEEP_CALLS}}, {{}, 16, 40}, {{}, 256, 102, SCCLIENT_DEBUG_SUPPORT}};
  for (const TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (const CompileSettings& settings : kSettings) {
      // The settings have no names, so failures give their index in kSettings, taken from the
      // address. The loop must therefore run over references, not copies.
      SCOPED_TRACE("chip " + std::to_string(chip) + ", settings " + std::to_string(&settings - kSettings));
      const CompiledKernel kernel =
          CompileKernel(KernelAround(GetParam().body, kDeclarations), chip, settings);
      ASSERT_EQ(kernel.code, E_SC_OK);
      EXPECT_EQ(RunKernel(kernel.object, chip, launch), "");
    }
}

// Only callers provide the scratch memory for a function's spills.
TEST(DeadCalls, TakeTheirFunctionsAlong) {
  // More than the 16 vector registers allowed below, so that the function has to spill.
  constexpr int kValues = 24;
  std::string crowded = "function &crowded()() {";
  // All words are loaded before the first is stored, which keeps the 24 values alive together
  // across the barrier.
  for (const std::string access : {"ld", "st"}) {
    for (int i = 0; i < kValues; ++i)
      crowded += access + "_group_u32 $s" + std::to_string(i) + ", [&table][" + std::to_string(4 * i) + "];";
    crowded += "barrier;";
  }
  // 3 is less than 4, so the branch is always taken and the call to &outer is dead. With it goes
  // the only way to &crowded, which is called from &outer alone.
  const std::string text =
      KernelAround("mov_b32 $s1, 3; cmp_lt_b1_u32 $c0, $s1, 4; cbr $c0, @done; { call &outer () (); } @done:",
                   kDeclarations + crowded + "}; function &outer()() { { call &crowded () (); } };");
  // SCOption_KEEP_CALLS keeps the functions from being dissolved into the kernel, where their
  // spills would be the kernel's own.
  const CompiledKernel kernel = CompileKernel(text, SCCHIP_SABREL, {{SCOption_KEEP_CALLS}, 16, 40});
  ASSERT_EQ(kernel.code, E_SC_OK);
  EXPECT_EQ(RunKernel(kernel.object, SCCHIP_SABREL, KernelLaunch{}.Result(std::vector<uint32_t>(64, 3))), "");
}

INSTANTIATE_TEST_SUITE_P(Kernels, Values, testing::ValuesIn(kCases), testing::PrintToStringParamName());

}  // namespace
