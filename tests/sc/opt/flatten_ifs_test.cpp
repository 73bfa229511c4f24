#include <gtest/gtest.h>

#include "sc/opt/opt_test.h"

using namespace sc;

namespace {

std::string Flattened(const std::string& branch, const std::string& phi, const char* elsePart = "") {
  return After(FlattenIfs, (R"(
    B0 -> B1
      vt1:8 = init_opnd
      vt2:8 = init_opnd
      b1 = v_cmp_u32.eq vt1, #0
    B1 -> B2, B3  if exit B4
      )" + branch + R"( b1
    B2 -> B4
    B3 -> B4
      )" + elsePart + R"(
    B4 -> B5
      )" + phi + R"(
      vt9 = v_not_b32 vt3
    B5
      s_endpgm vt9)")
                               .c_str());
}

TEST(FlattenIfs, SelectsWhatLanesWouldHave) {
  const char* const start = "B0\n  vt1:8 = init_opnd\n  vt2:8 = init_opnd\n  b1 = v_cmp_u32.eq vt1, #0\nB1\n";
  const char* const end = "  vt9 = v_not_b32 vt3\n";
  const struct {
    const char *branch, *phi, *selects;
  } cases[] = {
      {"if_th_bit1", "vt3 = phi vt1, #7", "  vt3 = v_cndmask_b32 b1, #7, vt1\n"},
      {"if_th_bit0", "vt3 = phi vt1, #7", "  vt3 = v_cndmask_b32 b1, vt1, #7\n"},
      {"if_th_bit1", "vt3:8 = phi vt1:8, vt2:8",
       "  vt10 = v_cndmask_b32 b1, vt2, vt1\n  vt11 = v_cndmask_b32 b1, vt2[4:4], vt1[4:4]\n"
       "  vt3:8 = merge vt10, vt11\n"},
  };
  for (const auto& test : cases) {
    const std::string after = Flattened(test.branch, test.phi);
    EXPECT_EQ(after.find("if_th"), after.npos);
    EXPECT_EQ(after.substr(0, after.find("B5")), std::string(start) + test.selects + end) << after;
  }
}

TEST(FlattenIfs, KeepsIfsThatDoMore) {
  for (const std::string& after : {Flattened("if_th_bit1", "vt3 = phi vt1, vt2", "vt8 = v_not_b32 vt1"),
                                   Flattened("if_th_bit1", "st3 = phi #1, #2\n vt3 = v_mov_b32 st3"),
                                   Flattened("if_wv_vccnz", "vt3 = phi vt1, vt2")})
    EXPECT_EQ(after.find("v_cndmask_b32"), after.npos) << after;
}

// The outer one has no part left but the inner one's blocks, which are still there when it is looked at.
TEST(FlattenIfs, LeavesASoundGraphAroundOthers) {
  const std::string after = After(FlattenIfs, R"(
    B0 -> B1
      vt1 = init_opnd
      b1 = v_cmp_u32.eq vt1, #0
    B1 -> B2, B6  if exit B7
      if_th_bit1 b1
    B2 -> B3, B4  if exit B5
      if_th_bit0 b1
    B3 -> B5
    B4 -> B5
    B5 -> B7
      vt2 = phi vt1, #1
    B6 -> B7
    B7 -> B8
      vt3 = phi vt2, #2
    B8
      s_endpgm vt3
  )");
  EXPECT_EQ(after,
            "B0\n  vt1 = init_opnd\n  b1 = v_cmp_u32.eq vt1, #0\nB1\n  if_th_bit1 b1\n"
            "B2\n  vt2 = v_cndmask_b32 b1, vt1, #1\nB6\nB7\n  vt3 = phi vt2, #2\nB8\n  s_endpgm vt3\n");
}

}  // namespace
