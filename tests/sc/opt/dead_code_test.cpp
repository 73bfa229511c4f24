#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

TEST(DeadCode, KeepsWhatStoresAndBranchesNeed) {
  EXPECT_EQ(After(EliminateDeadCode, R"(
    B0 -> B3
    B3 -> B1, B2  if exit B2
      vt1 = init_opnd
      uav0 = init_opnd
      vt2 = v_add_i32 vt1, #1
      vt3 = v_add_i32 vt2, #2
      vt4 = v_mov_b32 vt2
      b1 = v_cmp_u32.eq vt4, #0
      if_th_bit1 b1
    B1 -> B2
      uav0 = flat_store_dword vt1:8, vt4, uav0 {root}
      vt5 = flat_load_dword vt1:8, uav0
    B2 -> B4
    B4
  )"),
            "B0\nB3\n  vt1 = init_opnd\n  uav0 = init_opnd\n  vt2 = v_add_i32 vt1, #1\n"
            "  b1 = v_cmp_u32.eq vt2, #0\n  if_th_bit1 b1\n"
            "B1\n  uav0 = flat_store_dword vt1:8, vt2, uav0 {root}\nB2\nB4\n");
}

// Nobody reads group memory behind the flag's store, but other work-items wait for it.
// Any store may be what they wait for, as that which gives back a lock. Where nobody can wait, the last ones
// are dead.
TEST(DeadCode, KeepsWhatOtherWorkItemsWaitFor) {
  const std::pair<const char*, size_t> loads[] = {{"atomic_ld_group_acq_wg_b32", 2}, {"ld_group_u32", 0}};
  for (const auto& [load, stores] : loads) {
    HsailProgram program(std::string(R"(
      kernel &flag() {
        group_u32 %flag;
        group_u32 %other;
        workitemid_u32 $s0, 0;
        cmp_eq_b1_u32 $c0, $s0, 0;
        cbr $c0, @first;
      @again:
        )") + load + R"( $s1, [%flag];
        cmp_eq_b1_u32 $c0, $s1, 0;
        cbr $c0, @again;
        ret;
      @first:
        st_group_u32 1, [%flag];
        st_group_u32 2, [%other];
        ret;
      };
    )");
    program.BuildGraph(true);
    EliminateDeadCode(&program.cfg());
    const std::string text = program.Text();
    size_t left = 0;
    for (size_t at = 0; (at = text.find("ds_write_b32", at)) != text.npos; ++at) ++left;
    EXPECT_EQ(left, stores) << text;
  }
}

// The second phi has one value only when the first one has.
TEST(DeadCode, RemovesPhisOfOneValue) {
  const std::string after = After(EliminateDeadCode, R"(
    B0 -> B1
      vt1 = init_opnd
    B1 (B0, B4) -> B2  loop footer B4 exit B5
      vt2 = phi vt1, vt4
    B2 -> B3, B6  break_if stay B6
      b1 = v_cmp_u32.eq vt2, #0
      if_th_bit1 b1
    B3 -> B5
    B6 -> B7, B8  if exit B8
      if_th_bit0 b1
    B7 -> B8
      vt3 = v_mov_b32 vt2
    B8 -> B4
      vt4 = phi vt2, vt3
    B4 -> B1
    B5
      s_endpgm vt2
  )");
  EXPECT_EQ(after.find("phi"), after.npos) << after;
  EXPECT_NE(after.find("s_endpgm vt1"), after.npos) << after;
}

// Lanes leave the loop in different iterations, each with the value of its own.
TEST(DeadCode, KeepsVectorCopiesOfScalarsThatLoopsChange) {
  constexpr char kLoop[] = R"(
    B0 -> B1
      st1 = s_getreg_b32 #1
    B1 (B0, B4) -> B2  loop footer B4 exit B5
      st2 = s_getreg_b32 #1
      vt1 = v_mov_b32 st1
      vt2 = v_mov_b32 st2
      vt3 = v_not_b32 vt2
    B2 -> B3, B6  break_if stay B6
      b1 = v_cmp_u32.eq vt3, #0
      if_th_bit1 b1
    B3 -> B5
    B6 -> B4
    B4 -> B1
    B5
      vt4 = v_add_i32 vt1, vt2
      s_endpgm vt4
  )";
  const std::string after = After(EliminateDeadCode, kLoop);
  EXPECT_NE(after.find("vt3 = v_not_b32 st2"), after.npos) << after;
  EXPECT_NE(after.find("vt4 = v_add_i32 st1, vt2"), after.npos) << after;
}

// Nothing leads here, so copies may come from each other.
TEST(DeadCode, EndsOnCircles) {
  EXPECT_EQ(After(EliminateDeadCode, R"(
    B0 -> B3
    B1 (B2) -> B2
      vt1 = phi vt3
    B2 -> B1, B3
      vt2 = v_mov_b32 vt1
      vt3 = v_mov_b32 vt2
      vt4 = v_not_b32 vt3
      if_th_bit1 b1
    B3
  )",
                  false),
            "B0\nB1\nB2\n  if_th_bit1 b1\nB3\n");
}

}  // namespace
