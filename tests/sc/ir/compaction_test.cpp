/*
 * Checks that compaction shrinks the instruction arena while the program prints the same and has
 * the same faults as before.
 */
#include "sc/ir/compaction.h"

#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/sc_test.h"

namespace {

TEST(ScCompaction, KeepsTheProgramAndGivesBackWhatWasRemoved) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
      vt1 = init_opnd
      st1:16 = init_opnd
    B1 (B0, B4) -> B2  loop footer B4 exit B5
      vt2 = phi vt1, vt3
    B2 -> B3, B4  break_if stay B4
      b1 = v_cmp_u32.eq vt2, #70
      if_th_bit1 b1
    B3 -> B5
    B4 -> B1
      vt3, b2 = v_add_i32 vt2, #5 {clamp}
    B5
      uav1 = buffer_store_dword vt1, vt2, st1:16, #0, uav0 {offset 16}
      s_endpgm vt2
  )");
  c->cfg = cfg;
  const std::string text = ToText(*cfg), faults = VerifyCFG(*cfg);
  // These are never put into a block, so they take up arena space without being part of the
  // program. They are what compaction should give back.
  for (int i = 0; i < 10000; ++i) MakeSCInst(c, op::v_mov_b32)->SetSrcImmed(0, i);
  const size_t before = c->instArena.Size();

  CompactInstructions(cfg);
  EXPECT_LT(c->instArena.Size(), before / 100);
  EXPECT_EQ(ToText(*cfg), text);
  // Compared with the faults from before, not with an empty text.
  EXPECT_EQ(VerifyCFG(*cfg), faults);
}

}  // namespace
