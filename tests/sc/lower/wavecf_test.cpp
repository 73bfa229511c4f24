/*
 * Checks wave control flow by running programs instead of comparing their text. Results runs a
 * graph for 16 work-items, either each alone or all as a wave, and CompareLanes demands the same
 * memory from both after each lowering step. The programs are random graphs or written by hand for
 * calls, forks and barriers. Two tests go their own way: one looks for a kept mask in the printed
 * code, the other knows which jump target must be reached.
 */
#include "sc/lower/wavecf.h"

#include <gtest/gtest.h>

#include "sc/analysis/dominators.h"
#include "sc/brig/passes.h"
#include "sc/interp.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/loop_text.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/random_flow.h"
#include "sc/sc_test.h"
#include "sc/sched/sched.h"

using namespace sc;

namespace {

constexpr uint32_t kLanes = 16;

// What each work-item leaves behind.
std::vector<uint32_t> Results(const SCCFG& cfg, void (IRGroup::*run)()) {
  IRMemory memory;
  // One word for each lane. The address goes to v0 and v1 and the lane number to v2, which is
  // where the programs look for them.
  const uint64_t out = memory.Allocate(4 * kLanes);
  IRGroup group(cfg, memory, kLanes);
  for (uint32_t i = 0; i < kLanes; ++i)
    group.vgprs[i] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), i};
  (group.*run)();
  return memory.Get<uint32_t>(out, kLanes);
}

// A program computes the same for a wave as for each work-item alone.
void CompareLanes(const std::string& text) {
  // Takes the results of the untouched graph as the truth, then applies the steps one after
  // another to that same graph. It is void because the ASSERT macros return from it, so callers
  // have to ask HasFatalFailure.
  TestCompiler compiler;
  SCCFG* cfg = ParseIR(*compiler.get(), text);
  BuildSSA(cfg);
  ASSERT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << text;
  // Must come before the steps, which change the graph in place.
  const std::vector<uint32_t> expected = Results(*cfg, &IRGroup::Run);

  struct Step {
    const char* name;
    void (*run)(SCCFG*);
  } const steps[] = {
      {"wave control flow",
       [](SCCFG* cfg) {
         // Phis are dealt with while the graph still has its original control flow.
         ReadPhisEarly(cfg);
         GenerateWaveCF(cfg);
       }},
      {"clean-up", [](SCCFG* cfg) { RemoveUnneededControlFlowExec(cfg, false); }},
      {"compares for exec", NarrowExecByCompares},
  };
  for (const Step& step : steps) {
    // Released before and after the step, so that the graph is verified and run without the pass's
    // own memory.
    compiler->passArena.ReleaseInternal();
    step.run(cfg);
    compiler->passArena.ReleaseInternal();
    ASSERT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "") << step.name << "\n" << text << ToText(*cfg);
    // A fault would otherwise leave the test without the step's name and the program that caused
    // it.
    try {
      ASSERT_EQ(Results(*cfg, &IRGroup::RunAsWave), expected) << step.name << "\n" << text << ToText(*cfg);
    } catch (const IRFault& fault) {
      FAIL() << step.name << ": " << fault.what() << "\n" << text << ToText(*cfg);
    }
  }
}

TEST(WaveControlFlow, TakesEachLaneAlongItsPathInRegions) {
  // A fatal failure in CompareLanes ends only that call, so the loop has to check for it.
  for (uint32_t seed = 0; seed < 24 && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    CompareLanes(RandomFlow(seed, true).Text());
  }
}

TEST(WaveControlFlow, TakesEachLaneAlongItsPathWithoutRegions) {
  for (uint32_t seed = 0; seed < 60 && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(seed);
    CompareLanes(RandomFlow(seed, false).Text());
  }
}

// A mask that lanes take out of a loop costs nothing there when it can be made again of what they have.
TEST(WaveControlFlow, LanesCompareAgainBehindALoop) {
  // Tells whether the lowered code has a v_cndmask_b32, which is how a mask is kept in a vector
  // register, lane by lane.
  const auto keepsMask = [](const std::string& compared) {
    TestCompiler compiler;
    const std::string test = "vt3 = v_xor_b32 vt1, v2\nb1 = v_cmp_u32.eq " + compared;
    SCCFG* cfg = ParseIR(*compiler.get(), LoopWithBreak(test, "b2 = s_not_b64 b1"));
    FindDominators(cfg);
    GenerateWaveCF(cfg);
    return ToText(*cfg).find("v_cndmask_b32") != std::string::npos;
  };
  // The three compares differ in their operands alone. Against the constant 7, vt3 can be compared
  // again behind the loop; with vt2 for the constant or vt1 for vt3, the mask is kept.
  EXPECT_FALSE(keepsMask("vt3, #7"));
  EXPECT_TRUE(keepsMask("vt3, vt2"));
  EXPECT_TRUE(keepsMask("vt1, #7"));
}

// Behind these each work-item stores vt1.
constexpr const char* kStore = R"(
        vt91 = v_lshl_b32 v2, #2
        vt91 = v_add_i32 v0, vt91
        vt92:8 = merge vt91, v0:8[4:4]
        flat_store_dword vt92:8, vt1
)";

// Lanes 0 to 8 make the call. Lane 0 sums 0, 3, 9, 18, 30 and leaves in the fifth iteration with
// 1030 after the return; lane 8 sums 8, 19, 33 and leaves in the third with 1033. Lanes 9 to 15
// store their own number.
TEST(WaveControlFlow, LanesCallAFunction) {
  // Some lanes call it, and leave its loop one after the other.
  CompareLanes(std::string(R"(
      main:
      B0 -> B1
        v0:8 = init_opnd
        v2 = sys_input
        vt1 = v_mov_b32 v2
        b1 = v_cmp_u32.lt v2, #9
      B1 -> B2, B3  if exit B4
        if_th_bit1 b1
      B2 -> B5  calls f
        st1:8, vt1 = call B6, sdesc0, v2
      B5 -> B4
        vt1 = v_add_i32 vt1, #1000
      B3 -> B4
      B4 -> B12
      B12)") + kStore +
               R"(
      f:
      B6 -> B7
        vt10 = init_args
        st2:8 = init_ret_addr
        vt11 = v_mov_b32 #0
      B7 -> B8  loop footer B10 exit B11
      B8 -> B9, B14  break_if stay B14
        vt11 = v_add_i32 vt11, vt10
        b2 = v_cmp_u32.gt vt11, #20
        if_th_bit1 b2
      B9 -> B11
      B14 -> B10
        vt10 = v_add_i32 vt10, #3
      B10 -> B7
      B11 -> B13
      B13
        ret_values vt11
  )");
}

// The address xor 4 is that of the neighbour, so lane 6 writes at 24 and reads at 28. Lanes 4 and
// 5 part at the first fork and read each other's value. The second fork splits between 11 and 12,
// so no pair is torn apart.
TEST(WaveControlFlow, ForkedLanesMeetAtABarrier) {
  // Each reads what its neighbour wrote, apart from those that have ended.
  CompareLanes(std::string(R"(
      B0 -> B1, B2
        v0:8 = init_opnd
        v2 = sys_input
        vt2 = v_lshl_b32 v2, #2
        vt3 = v_xor_b32 vt2, #4
        b1 = v_cmp_u32.lt v2, #5
        s_cbranch_fork b1, B2
      B1 -> B3
        vt1 = v_add_i32 v2, #100
      B2 -> B3
        vt1 = v_add_i32 v2, #200
      B3 -> B4, B8
        b2 = v_cmp_u32.gt v2, #11
        s_cbranch_fork b2, B8
      B4 -> B5
        ds_write_b32 vt2, vt1
      B5 -> B6
        fence {sync_barrier}
        vt1 = ds_read_b32 vt3
      B6 -> B7)") +
               kStore +
               R"(
      B8 -> B7
      B7)");
}

TEST(WaveControlFlow, FindsTheTargetInAJumpTable) {
  // Out of order, so that an offset can't be mistaken for the index of its target. For way 0 the
  // program jumps with 7 and must reach B2.
  constexpr int32_t kOffsets[] = {7, 0, 3};
  for (uint32_t way = 0; way < 3; ++way) {
    TestCompiler compiler;
    SCCFG* cfg = ParseIR(*compiler.get(), std::string(R"(
      B0 -> B1
        v0:8 = init_opnd
        v2 = sys_input
        st1 = s_mov_b32 #)") + std::to_string(kOffsets[way]) +
                                              R"(
      B1 -> B2, B3, B4  table exit B5
        tabjmp st1
      B2 -> B5
        vt1 = v_mov_b32 #0
      B3 -> B5
        vt1 = v_mov_b32 #1
      B4 -> B5
        vt1 = v_mov_b32 #2
      B5 -> B6
      B6)" + kStore);
    // The parsed text doesn't give the offsets, so the table gets them here, before the lowering
    // reads them.
    cfg->structured = true;
    for (SCBlock* block : cfg->blocks)
      if (JumpTableRegion* table = block->region->AsJumpTableRegion())
        for (uint32_t i = 0; i < 3; ++i) table->targetOffsets[i] = kOffsets[i];
    BuildSSA(cfg);
    GenerateWaveCF(cfg);
    EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "");
    // Target number i writes i and all lanes take the same way, so each of the 16 words equals
    // way.
    EXPECT_EQ(Results(*cfg, &IRGroup::RunAsWave), std::vector<uint32_t>(kLanes, way)) << ToText(*cfg);
  }
}

}  // namespace
