/*
 * Compiles loops and private variables under different settings and compares what the device code
 * stores with a known result. That result is either a number of rounds worked out by hand or the
 * output of Interpret, which runs the translated program itself. The tests end in ExpectResults,
 * which compiles, requires success, runs and compares.
 */
#include <gtest/gtest.h>

#include "kernels/compile.h"
#include "kernels/random_variables.h"
#include "sc/brig/hsail.h"

// Device code behind strength reduction, unrolling and memory refinement.

namespace {

constexpr uint32_t kItems = 64;

// What a kernel of KernelAround stores when it runs as it was translated.
std::vector<uint32_t> Interpret(const std::string& text) {
  HsailProgram program(text);
  program.BuildGraph(false);
  // One word for each work-item; all 64 form a single group.
  const uint64_t results = program.memory.Allocate(4 * kItems);
  program.Run({{kItems, 1, 1}, {kItems, 1, 1}}, results);
  return program.memory.Get<uint32_t>(results, kItems);
}

const CompileSettings kSettings[] = {
    {},
    {{SCOption_DISABLE_LOOP_UNROLLING}},
    {{SCOption_DISABLE_SCRATCH_TO_ARRAY}},
    {{SCOption_C1}},
    {{}, 16, 40},
    {{}, 256, 102, SCCLIENT_DEBUG_SUPPORT},
};

void ExpectResults(const std::string& text, const std::vector<uint32_t>& expected, TargetChip chip,
                   const CompileSettings& settings) {
  const CompiledKernel kernel = CompileKernel(text, chip, settings);
  ASSERT_EQ(kernel.code, E_SC_OK);
  ASSERT_EQ(RunKernel(kernel.object, chip, KernelLaunch().Result(expected)), "");
}

// $s1 counts the rounds.
TEST(CountedLoops, RunAsOftenAsTheirTestsSay) {
  // The test stands at the loop's head, before $s1 is raised, so a start that already meets it
  // gives 0 rounds. From 0x7ffffffc to 0x80000004 it takes 8 rounds across the signed limit. Going
  // down from 7, the value wraps below 0 to 0xffffffff, which is above 7, after 8 rounds. Ten
  // float additions of 0.1f give slightly more than 1, hence 10.
  const struct {
    const char *start, *leaves, *advance;
    uint32_t rounds;
  } loops[] = {
      {"0", "cmp_ge_b1_u32 $c0, $s2, 8", "add_u32 $s2, $s2, 1", 8},
      {"0x7ffffffc", "cmp_ge_b1_u32 $c0, $s2, 0x80000004", "add_u32 $s2, $s2, 1", 8},
      {"7", "cmp_gt_b1_u32 $c0, $s2, 7", "sub_u32 $s2, $s2, 1", 8},
      {"0F00000000", "cmp_geu_b1_f32 $c0, $s2, 1.0f", "add_f32 $s2, $s2, 0.1f", 10},
      {"0", "cvt_f32_s32 $s3, $s2; cmp_gtu_b1_f32 $c0, $s3, 2.5f", "add_s32 $s2, $s2, 1", 3},
      {"5", "cmp_ge_b1_s32 $c0, $s2, 5", "add_s32 $s2, $s2, 1", 0},
      {"0", "cmp_eq_b1_s32 $c0, $s2, 1000", "add_s32 $s2, $s2, 1", 1000},
  };
  for (const auto& loop : loops) {
    const std::string text = KernelAround(
        std::string("mov_b32 $s1, 0; mov_b32 $s2, ") + loop.start + ";\n@again:\n" + loop.leaves +
        "; cbr $c0, @end; add_u32 $s1, $s1, 1;" + loop.advance + "; brn @again;\n@end:\n");
    SCOPED_TRACE(text);
    for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
      for (const CompileSettings& settings : kSettings)
        ExpectResults(text, std::vector<uint32_t>(kItems, loop.rounds), chip, settings);
  }
}

// Too much arithmetic to unroll: the loop keeps its break, and the whole wave takes it.
TEST(CountedLoops, CountInAScalarRegisterWhenTheyStay) {
  // The counter rises before it is tested, so the loop leaves with $s2 at 602, after 601 rounds of
  // the arithmetic. Adding $s2 at the end makes a wrong final count visible too.
  std::string body = "mov_b32 $s1, $s0; mov_b32 $s2, 0;\n@again:\nadd_u32 $s2, $s2, 1;";
  body += "cmp_gt_b1_u32 $c0, $s2, 601; cbr $c0, @end;";
  for (int i = 0; i < 24; ++i) body += "xor_b32 $s1, $s1, $s2; add_u32 $s1, $s1, $s0;";
  const std::string text = KernelAround(body + "brn @again;\n@end:\nadd_u32 $s1, $s1, $s2;");
  ExpectResults(text, Interpret(text), SCCHIP_SABREL, {});
}

// The longer array is too long to move into registers as a whole.
TEST(PrivateVariables, AtConstantPlacesNeedNoScratchMemory) {
  for (const char* length : {"4", "1000"}) {
    // Both lengths use just the first four words. The loop runs $s0 & 3 times, but at least once:
    // item 3 starts with the pair 3, 1, goes through 1, 4 and 4, 5 to 5, 9, and stores 9 + 3 = 12.
    const std::string text = KernelAround(std::string("private_s32 %a[") + length + R"(];
      st_private_u32 $s0, [%a][0];
      st_private_u32 1, [%a][4];
      st_private_u32 2, [%a][8];
      st_private_u32 3, [%a][12];
      and_b32 $s2, $s0, 3;
    @again:
      ld_private_u32 $s1, [%a][4];
      ld_private_u32 $s3, [%a][0];
      st_private_u32 $s1, [%a][0];
      add_u32 $s1, $s1, $s3;
      st_private_u32 $s1, [%a][4];
      sub_s32 $s2, $s2, 1;
      cmp_gt_b1_s32 $c0, $s2, 0;
      cbr $c0, @again;
      ld_private_u32 $s1, [%a][4];
      ld_private_u32 $s2, [%a][12];
      add_u32 $s1, $s1, $s2;)");
    const CompileSettings settings = {{SCOption_DISABLE_SCRATCH_TO_ARRAY}};
    EXPECT_EQ(CompileKernel(text, SCCHIP_SABREL, settings).record.common.ScratchSize, 0u);
    ExpectResults(text, Interpret(text), SCCHIP_SABREL, settings);
  }
}

TEST(RandomVariables, ComputeWhatTheTranslationDoes) {
  constexpr uint32_t kKernels = 54;
  for (uint32_t seed = 0; seed < kKernels; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    // Three chips and six settings make 18 pairs. seed / 3 moves to the next setting after each
    // chip had its turn, so 54 seeds give each pair three programs.
    const auto chip = static_cast<TargetChip>(SCCHIP_VESSA + seed % 3);
    const std::string text = RandomVariables(seed, chip != SCCHIP_VESSA).Text();
    ExpectResults(text, Interpret(text), chip, kSettings[seed / 3 % std::size(kSettings)]);
  }
}

}  // namespace
