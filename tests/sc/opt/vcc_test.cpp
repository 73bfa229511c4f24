#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

// The masks that stay in other registers.
std::string LeftInRegisters(const char* text, bool vcczHazard = false) {
  uint32_t options[4] = {};
  if (vcczHazard) SCSetSCOption(options, SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939, 1);
  TestCompiler c(SCCHIP_SABREL, options);
  SCCFG* cfg = ParseIR(*c.get(), text);
  AllocateVCC(cfg);
  EXPECT_EQ(VerifyCFG(*cfg), "");
  std::string left;
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (const SCOperand* dst : inst->Dsts())
        if (dst->kind == SCREG_BOOL) left += ToText(*dst) + " ";
  return left;
}

TEST(AllocateVcc, GivesItToMasksInTurn) {
  EXPECT_EQ(LeftInRegisters(R"(
    B0 -> B1
      b1 = v_cmp_u32.eq vt1, vt2
      vt3 = v_cndmask_b32 b1, vt1, vt2
    B1
      vt4, b2 = v_add_i32 vt3, vt2
      vt5, b3 = v_addc_u32 vt3, vt2, b2
      vt6 = v_addc_u32 vt3, vt2, b3
  )"),
            "");
}

TEST(AllocateVcc, LeavesItToThoseWhoGainMore) {
  const struct {
    const char* text;
    const char* left;
  } cases[] = {
      // two at the same time
      {"B0\n b1 = v_cmp_u32.eq vt1, vt2\n b2 = v_cmp_u32.ne vt1, vt2\n vt3 = v_cndmask_b32 b2, vt1, vt2\n"
       "vt4 = v_cndmask_b32 b2, vt1, vt2\n vt5 = v_cndmask_b32 b1, vt1, vt2",
       "b1 "},
      // written on the way, as an unused carry
      {"B0\n b1 = v_cmp_u32.eq vt1, vt2\n vt3 = v_add_i32 vt1, vt2\n vt5 = v_cndmask_b32 b1, vt1, vt2",
       "b1 "},
      {"B0\n vcc = v_cmp_u32.eq vt1, vt2\n b1 = v_cmp_u32.ne vt1, vt2\n vt3 = v_cndmask_b32 b1, vt1, vt2\n"
       "vt4 = v_cndmask_b32 vcc, vt1, vt2",
       "b1 "},
      // read where other paths come together, or on another one
      {"B0 -> B1, B2\n b1 = v_cmp_u32.eq vt1, vt2\n s_cbranch_execz B2\nB1 -> B2\nB2\n"
       "vt3 = v_cndmask_b32 b1, vt1, vt2",
       "b1 "},
      // read by a phi, too: behind its block, or at the start of its loop
      {"B0 -> B1, B2\n b1 = v_cmp_u32.eq vt1, vt2\n vt3 = v_cndmask_b32 b1, vt1, vt2\n s_cbranch_execz B2\n"
       "B1 -> B2\nB2\n b2 = phi b1, #0",
       "b1 b2 "},
      {"B0 -> B1\nB1 (B0, B2) -> B2, B3\n b2 = phi #0, b1\n s_cbranch_execz B3\n"
       "B2 -> B1\n b1 = v_cmp_u32.eq vt1, vt2\n vt3 = v_cndmask_b32 b1, vt1, vt2\n vt4 = v_add_i32 vt1, "
       "vt2\nB3",
       "b2 b1 "},
      // a borrow that nobody wants
      {"B0\n b1 = v_cmp_u32.eq vt1, vt2\n vt3 = v_subbrev_u32 vt1, vt2, st1:8\n vt5 = v_cndmask_b32 b1, vt1, "
       "vt2",
       "b1 "},
  };
  for (const auto& test : cases) EXPECT_EQ(LeftInRegisters(test.text), test.left) << test.text;
}

// The flag for an empty VCC is wrong after scalar loads until somebody waits for them.
TEST(AllocateVcc, MindsScalarLoads) {
  const std::string text =
      "B0\n b1 = v_cmp_u32.eq vt1, vt2\n st1 = s_load_dword st2:8, #0\n vt3 = v_cndmask_b32 b1, vt1, vt2";
  EXPECT_EQ(LeftInRegisters(text.c_str()), "");
  EXPECT_EQ(LeftInRegisters(text.c_str(), true), "b1 ");
}

}  // namespace
