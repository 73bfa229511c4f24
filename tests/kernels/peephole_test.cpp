// Kernels that the peephole pass would get wrong if it took too much for uniform, or for an offset.
#include <gtest/gtest.h>

#include "kernels/compile.h"

namespace {

constexpr uint32_t kItems = 64;

// With the pass and without it, with few registers, and for a debugger.
void ExpectResults(const std::string& body, uint32_t (*expected)(uint32_t item)) {
  std::vector<uint32_t> results(kItems);
  for (uint32_t item = 0; item < kItems; ++item) results[item] = expected(item);
  const std::vector<SCOption> folding = {SCOption_TRAVO_DS_OFFSET_FOLDING, SCOption_DISABLE_SCRATCH_TO_ARRAY};
  const CompileSettings settings[] = {{folding},
                                      {{SCOption_MINIMIZE_MEMORY}},
                                      {folding, 12, 48},
                                      {folding, 256, 102, SCCLIENT_DEBUG_SUPPORT}};
  for (const TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (const CompileSettings& setting : settings) {
      const CompiledKernel kernel = CompileKernel(KernelAround(body), chip, setting);
      ASSERT_EQ(kernel.code, E_SC_OK);
      EXPECT_EQ(RunKernel(kernel.object, chip, KernelLaunch().Result(results)), "")
          << "chip " << chip << ", settings " << &setting - settings;
    }
}

TEST(PeepholeKernels, CountInALoopWithTwoEntries) {
  ExpectResults(R"(
  mov_b32 $s1, 0;
  mov_b32 $s2, 0;
  and_b32 $s3, $s0, 1;
  cmp_eq_b1_u32 $c0, $s3, 1;
  cbr $c0, @second;
@first:
  add_u32 $s1, $s1, 100;
@second:
  add_u32 $s1, $s1, $s2;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 5;
  cbr $c0, @first;)",
                [](uint32_t item) { return item % 2 ? 410u : 510u; });
}

TEST(PeepholeKernels, ReadACounterBehindALoopThatLanesLeaveApart) {
  ExpectResults(R"(
  workgroupsize_u32 $s4, 0;
  mov_b32 $s2, 0;
@again:
  cmp_lt_b1_u32 $c0, $s0, 40;
  cbr $c0, @test;
  brn @next;
@test:
  cmp_eq_b1_u32 $c0, $s2, $s0;
  cbr $c0, @done;
@next:
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, $s4;
  cbr $c0, @again;
@done:
  mul_u32 $s1, $s2, 3;)",
                [](uint32_t item) { return 3 * (item < 40 ? item : kItems); });
}

// Each work-item writes two words, and reads one of them by an index that is negative for some.
TEST(PeepholeKernels, AddAnOffsetToANegativeIndex) {
  const auto body = [](const std::string& segment, const std::string& own) {
    return "  " + segment + "_u32 %words[128];\n  " + own + R"(
  st_)" + segment +
           "_u32 7, [%words][$s2];\n  st_" + segment + R"(_u32 $s0, [%words][$s2 + 4];
  and_b32 $s3, $s0, 4;
  sub_u32 $s3, $s2, $s3;
  add_u32 $s3, $s3, 4;
  ld_)" + segment +
           "_u32 $s1, [%words][$s3];";
  };
  const auto expected = [](uint32_t item) { return item & 4 ? 7 : item; };
  ExpectResults(body("group", "xor_b32 $s2, $s0, 4;\n  shl_u32 $s2, $s2, 3;"), expected);
  ExpectResults(body("private", "and_b32 $s2, $s0, 8;"), expected);
}

}  // namespace
