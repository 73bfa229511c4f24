#include <gtest/gtest.h>

#include <algorithm>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

std::string WithoutDead(const char* text, std::initializer_list<uint32_t> dead) {
  const auto pass = [&](SCCFG* cfg) {
    for (SCBlock* block : cfg->blocks) {
      auto* flag = cfg->compiler->passArena.New<BlockExecuteFlag>();
      flag->executed = std::find(dead.begin(), dead.end(), block->id) == dead.end();
      block->phaseData = flag;
    }
    RemoveUnreachableBlocks(cfg);
  };
  return After(pass, text);
}

constexpr char kIfs[] = R"(
    B0 -> B1
      b1 = v_cmp_u32.eq #0, #0
    B1 -> B2, B3  if exit B7
      if_th_bit1 b1
    B2 -> B7
      vt1 = v_mov_b32 #1
    B3 -> B4, B5  if exit B6
      if_th_bit1 b1
    B4 -> B6
    B5 -> B6
    B6 -> B7
      vt2 = phi #2, #3
    B7 -> B8
      vt3 = phi vt1, vt2
    B8
      s_endpgm vt3)";

TEST(UnreachableBlocks, GoWithTheirBranches) {
  EXPECT_EQ(WithoutDead(kIfs, {3, 4, 5, 6}),
            "B0\n  b1 = v_cmp_u32.eq #0, #0\nB1\nB2\n  vt1 = v_mov_b32 #1\n"
            "B7\n  vt3 = phi vt1\nB8\n  s_endpgm vt3\n");
  // The ifs inside move out.
  EXPECT_EQ(WithoutDead(kIfs, {2}),
            "B0\n  b1 = v_cmp_u32.eq #0, #0\nB1\nB3\n  if_th_bit1 b1\nB4\nB5\nB6\n  vt2 = phi #2, #3\n"
            "B7\n  vt3 = phi vt2\nB8\n  s_endpgm vt3\n");
}

constexpr char kLoop[] = R"(
    B0 -> B1
      b1 = v_cmp_u32.eq #0, #0
    B1 (B0, B8) -> B2  loop footer B8 exit B9
      vt1 = phi #0, vt2
    B2 -> B3, B4  break_if stay B4
      if_th_bit1 b1
    B3 -> B9
    B4 -> B5
      vt2 = v_add_i32 vt1, #1
    B5 -> B6, B7  break_if stay B7
      if_th_bit0 b1
    B6 -> B9
    B7 -> B8
    B8 -> B1
    B9 -> B10
      vt3 = phi vt1, vt2
    B10
      s_endpgm vt3)";

TEST(UnreachableBlocks, LeaveLoopsInOrder) {
  const std::string all = WithoutDead(kLoop, {});
  // A break that nobody takes.
  std::string less = all;
  less.erase(less.find("B5\n") + 3, std::string("  if_th_bit0 b1\nB6\n").size());
  less.replace(less.find("phi vt1, vt2"), 12, "phi vt1");
  EXPECT_EQ(WithoutDead(kLoop, {6}), less);
  // All lanes take the second break, or none takes any.
  EXPECT_EQ(WithoutDead(kLoop, {7, 8}), all);
  EXPECT_EQ(WithoutDead(kLoop, {3, 6, 9, 10}), all);
}

TEST(UnreachableBlocks, MoveALoopThatStaysOutOfADecidedIf) {
  constexpr char kText[] = R"(
    B0 -> B1
      b1 = v_cmp_u32.eq #0, #0
    B1 -> B2, B8  if exit B9
      if_th_bit1 b1
    B2 (B1, B6) -> B3  loop footer B6 exit B7
    B3 -> B4, B5  break_if stay B5
      if_th_bit1 b1
    B4 -> B7
    B5 -> B6
    B6 -> B2
    B7 -> B9
    B8 -> B9
    B9 -> B10
    B10
      s_endpgm)";
  EXPECT_EQ(
      WithoutDead(kText, {5, 6, 8}),
      "B0\n  b1 = v_cmp_u32.eq #0, #0\nB1\nB2\nB3\n  if_th_bit1 b1\nB4\nB5\nB6\nB7\nB9\nB10\n  s_endpgm\n");
}

}  // namespace
