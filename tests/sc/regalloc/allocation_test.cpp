/*
 * Checks that register allocation keeps what programs compute. Random programs are parsed,
 * interpreted, allocated in place and interpreted again, and the words they leave in memory are
 * compared. CheckAllocation and VerifyCFG also look at the allocated graph itself. Two small
 * graphs written by hand cover scalars across an if and copies for phis, and are checked without
 * being run. The last test damages a finished allocation to show that CheckAllocation notices.
 */
#include <gtest/gtest.h>

#include "sc/brig/passes.h"
#include "sc/interp.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/random_flow.h"
#include "sc/lower/wavecf.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/random_program.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// What a program leaves behind, for each of its work-items.
std::vector<uint32_t> Compute(const SCCFG& cfg, void (IRGroup::*run)() = &IRGroup::Run) {
  constexpr uint32_t kWorkitems = 4;
  IRMemory memory;
  IRGroup group(cfg, memory, kWorkitems);
  std::vector<uint64_t> out;
  // Each work-item gets a buffer of four words. Its address goes to the first two registers and
  // the item's index to the third. The words are returned, not the addresses, so runs with
  // separate memories can be compared.
  for (uint32_t i = 0; i < kWorkitems; ++i) {
    out.push_back(memory.Allocate(4 * kWorkitems));
    group.vgprs[i] = {static_cast<uint32_t>(out[i]), static_cast<uint32_t>(out[i] >> 32), i};
  }
  (group.*run)();
  std::vector<uint32_t> results;
  for (uint64_t address : out)
    for (uint32_t result : memory.Get<uint32_t>(address, kWorkitems)) results.push_back(result);
  return results;
}

class AllocationTest : public testing::TestWithParam<uint32_t> {};

TEST_P(AllocationTest, KeepsWhatProgramsCompute) {
  // The second number grows with the parameter, from 30 at 1 to 420 at 40, as Range leaves out its
  // end.
  const std::string text = RandomProgram({GetParam(), 20 + 10 * GetParam()}).Text();
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), text);
  ASSERT_EQ("", VerifyCFG(*cfg) + VerifyValues(*cfg)) << text;
  // Has to come before the allocation, which rewrites this same graph.
  const std::vector<uint32_t> expected = Compute(*cfg);
  AllocatedRegisters(cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*cfg) + VerifyCFG(*cfg)) << text;
  EXPECT_EQ(expected, Compute(*cfg)) << text << ToText(*cfg);
}
INSTANTIATE_TEST_SUITE_P(Programs, AllocationTest, testing::Range(1u, 41u));

// Lets some branches lead so far that they need registers for the distance.
void Stretch(SCCFG* cfg, uint32_t seed) {
  for (SCBlock* block : cfg->blocks) {
    SCInst* branch = block->GetCFInst();
    // Takes the branches of those blocks whose id plus the seed divides by 3, so different seeds
    // stretch different ones. Calls are left alone.
    if (!branch || !branch->IsBranch() || branch->Is(op::call) || (block->id + seed) % 3) continue;
    // The new eight-byte scalar goes to place 0, so a result that is already there moves to 1
    // first, and VCC is marked as written too.
    if (SCOperand* before = branch->Dst()) {
      branch->SetDstOperand(1, before);
      branch->SetDstRegWithSize(2, SCREG_VCC, 0, 8);
    }
    branch->SetDstRegWithSize(0, SCREG_STEMP, cfg->compiler->NewTemp(SCREG_STEMP), 8);
  }
}

// Scalar values belong to the wave, which comes to blocks on other paths than the lanes.
TEST(Allocation, KeepsWhatWavesCompute) {
  for (uint32_t seed = 0; seed < 24 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    TestCompiler c;
    SCCFG* cfg = ParseIR(*c.get(), RandomFlow(seed, seed % 2 == 0).Text());
    BuildSSA(cfg);
    // Computed by the lanes' own flow, before GenerateWaveCF. The allocated program then runs as a
    // wave and must give the same.
    const std::vector<uint32_t> expected = Compute(*cfg);
    c->passArena.ReleaseInternal();
    GenerateWaveCF(cfg);
    c->passArena.ReleaseInternal();
    // Seeds 0 to 11 keep their short branches; 12 to 23 are stretched.
    if (seed >= 12) Stretch(cfg, seed);
    AllocatedRegisters(cfg).AllocateRegisters();
    EXPECT_EQ("", CheckAllocation(*cfg) + VerifyCFG(*cfg)) << ToText(*cfg);
    EXPECT_EQ(expected, Compute(*cfg, &IRGroup::RunAsWave)) << ToText(*cfg);
  }
}

// The wave runs both sides of an if, one behind the other.
TEST(Allocation, ScalarsSurviveTheOtherSide) {
  TestCompiler c;
  // No lane goes from B1 to B2, but the wave does, and B2 still reads st1. If st2 or st3 took its
  // register, B2 would add 2 or 5 in place of 1.
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1, B2
      v0:8 = init_opnd
      st1 = s_mov_b32 #1
      b1 = v_cmp_u32.eq v0, #0
      b2 = s_and_saveexec_b64 b1
      s_cbranch_execz B2
    B1 -> B3 ~> B2
      st2 = s_mov_b32 #2
      st3 = s_add_i32 st2, #3
      vt1 = v_add_i32 v0, st3
    B2 -> B3
      vt2 = v_add_i32 v0, st1
    B3 (B1, B2) -> B4
      vt3 = phi vt1, vt2
      exec = s_mov_b64 b2
      flat_store_dword v0:8, vt3
    B4
      s_endpgm #0
  )");
  AllocatedRegisters(cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*cfg)) << ToText(*cfg);
}

// A block with two successors can't copy a phi's input for one of them.
TEST(Allocation, CopiesForPhisStandOnTheirWay) {
  TestCompiler c;
  // vt1 goes to vt4 on the way from B0 and to vt5 on the way from B1. Both phis are needed for the
  // merge, so vt1 can't share a register with each of them.
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1, B2
      v0:8 = init_opnd
      vt1 = v_add_i32 v0, #1
      vt2 = v_add_i32 v0, #2
      s_cbranch_vccz B2
    B1 -> B2
      vt3 = v_add_i32 vt1, vt2
    B2 -> B3
      vt4 = phi vt1, vt3
      vt5 = phi vt2, vt1
      vt6:8 = merge vt4, vt5
      flat_store_dwordx2 v0:8, vt6:8
    B3
      s_endpgm #0
  )");
  AllocatedRegisters(cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*cfg)) << ToText(*cfg);
  EXPECT_EQ("", VerifyCFG(*cfg));
  // The branch leads to the new block, which the code before it jumps over.
  const SCBlock* entry = cfg->GetMainEntry();
  // Were this still B2, it would have two predecessors, B0 and B1. The block in front of the new
  // one has to end in a jump past it, or it would run copies meant for the other way.
  const SCBlock* between = entry->GetCFInst()->GetSrcOperand(0)->Label();
  EXPECT_EQ(between->NumPreds(), 1u) << ToText(*cfg);
  ASSERT_NE(between->Prev()->GetCFInst(), nullptr) << ToText(*cfg);
  EXPECT_EQ(between->Prev()->GetCFInst()->GetSrcOperand(0)->Label(), between->Next());
}

// What the other tests rely on.
TEST(CheckAllocation, FindsWrongRegisters) {
  const std::string text = RandomProgram({5, 60}).Text();
  uint32_t changed = 0;
  // Each round allocates the same program afresh and spoils one instruction, so the errors don't
  // add up.
  for (uint32_t place = 10; place < 100; place += 10) {
    TestCompiler c;
    SCCFG* cfg = ParseIR(*c.get(), text);
    AllocatedRegisters(cfg).AllocateRegisters();
    uint32_t count = 0;
    for (const SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts) {
        // The count goes up only for ALU results in fixed vector registers, because || stops at
        // the first condition that holds.
        if (!inst->IsAlu() || inst->Has(SCINST_NO_CODE) || inst->Dst()->kind != SCREG_V_FIX ||
            ++count != place)
          continue;
        // The address for the result is there until the end.
        inst->SetDstRegWithSize(0, SCREG_V_FIX, 0, 4);
        EXPECT_NE("", CheckAllocation(*cfg)) << ToText(*inst) << ToText(*cfg);
        ++changed;
      }
  }
  // A place beyond the last such result changes nothing. Without this, a program too short for the
  // places would pass unchecked.
  EXPECT_GT(changed, 3u);
}

}  // namespace
