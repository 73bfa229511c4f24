/*
 * Runs programs in the interpreter before and after BuildSSA() and expects the same memory. The
 * first mixes a loop, a break, a subroutine and writes to single channels; the second nests 3000
 * conditions to make the pass show how its time grows.
 */
#include "ilc/ssa/build_ssa.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "../interp.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

// Sixteen words are enough for four threads with four channels each. Starting from zeros, each
// call runs the graph as it is at that moment.
std::vector<uint32_t> Numbered(CFG* cfg) {
  Interp interp(cfg);
  interp.uavs[0] = Bytes(std::vector<uint32_t>(16));
  interp.Run({});
  return Numbers<uint32_t>(interp.uavs[0]);
}

// A loop whose sum is written by channels, with a break, and a subroutine that changes what its callers read.
constexpr char kProgram[] = R"(compute {groupSize (4, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[1] = IrMovFloat (0i, 7i, 0i, 0i)
  R[2] = IrMovFloat A_TID[0].xxxx
B1 LOOP_HEADER (B0, B6) -> B2, B7 {footer B6, exit B8}
  IrLoopStart 6i
B2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}
  IrCmp2 R[1].xxxx, 5i {relation gt}
B3 -> B9
B9 BREAK -> B8 {loop B1}
B4 -> B12
  R[1].x___ = IrAddInt R[1], R[2]
B12 CALL_BLOCK -> B5 {callee B20}
B5 IF_FOOTER -> B6
B6 LOOP_FOOTER -> B1
B7 -> B8
B8 POST_LOOP_FOOTER -> B13
B13 CALL_BLOCK -> B10 {callee B20}
B10 -> B11
  R[4] = IrLshlInt A_TID[0].xxxx, 4i
  UAV[0] = IrUavStore R[1], R[4] {uav 0}
B11 EXIT
B20 SUBR_ENTRY -> B21 {exit B22, function 1}
B21 -> B22
  R[1]._y__ = IrAddInt R[1].xxxx, R[1]
  R[1].__z_ = IrAddInt R[1], 1i
B22 SUBR_EXIT
)";

TEST(BuildSSA, TheProgramComputesWhatItDidBefore) {
  TestGraph graph;
  ASSERT_EQ(ParseIR(kProgram, graph.get()), "");
  // Needs to run first, as BuildSSA() rewrites the graph in place.
  const std::vector<uint32_t> before = Numbered(graph.get());
  // Thread 1 stores at byte 1 << 4 = 16, so word 4 is its x, which grows from 0 in steps of 1.
  EXPECT_EQ(before[4], 6u) << "the second item breaks at 6";
  BuildSSA(graph.get());
  const std::string text = ToText(*graph.get());
  // No register may be left, be it read or written.
  EXPECT_EQ(text.find("R["), std::string::npos) << text;
  EXPECT_EQ(Numbered(graph.get()), before) << text;
}

TEST(BuildSSA, NestingAndPartialWritesCostTimeThatGrowsWithTheProgram) {
  const auto nested = [](int depth) {
    std::string text = "compute\nuav 0 {kind 1}\nB0 ENTRY -> B10\n  R[1] = IrMovFloat 0i\n", end;
    int next = 10;
    // A level takes four blocks: header, then, else and footer. The then side leads to the next
    // level's header, or in the innermost level to its own footer.
    for (int i = 0; i < depth; ++i, next += 4) {
      const std::string n = std::to_string(next), then = std::to_string(next + 1),
                        other = std::to_string(next + 2), footer = std::to_string(next + 3);
      text += "B" + n + " IF_HEADER -> B" + then + ", B" + other + " {then B" + then + ", else B" + other +
              ", footer B" + footer + "}\n  IrCmp1D R[1].xxxx {relation eq}\n";
      text += "B" + other + " -> B" + footer + "\n  R[1].x___ = IrAddInt R[1], 1i\n";
      text += "B" + then + " -> B" + (i + 1 < depth ? std::to_string(next + 4) : footer) +
              "\n  R[1]._y__ = IrAddInt R[1], 1i\n";
      // Put in front, so that inner footers precede outer ones. Level 1 starts at 14, and its
      // footer B17 leads to 14 - 1 = B13, the footer of level 0.
      end = "B" + footer + " IF_FOOTER -> B" + (i == 0 ? "1" : std::to_string(next - 1)) + "\n" + end;
    }
    return text + end + "B1 EXIT\n  UAV[0].xy__ = IrUavStore R[1], 0i {uav 0}\n";
  };
  TestGraph graph;
  ASSERT_EQ(ParseIR(nested(3000), graph.get()), "");
  BuildSSA(graph.get());
  // x stays 0, so each condition takes the then side, which adds 1 to y; word 1 is y. Time isn't
  // measured, but work that grew with the square of the depth would be felt.
  EXPECT_EQ(Numbered(graph.get())[1], 3000u);
}

}  // namespace
}  // namespace ilc
