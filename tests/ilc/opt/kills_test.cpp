// Pixels that are given up, and derivatives by way of group memory.
#include <gtest/gtest.h>

#include "../interp.h"
#include "../steps.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

struct Case {
  const char* body;  // gives up what R[1] to R[3] say; R[4] is R[1] as a float, and so on
  const char* left;  // the operation that does it
  bool isFast = false;
};

// Most cases compute a truth value and give up the pixel if it is not 0; the comparison should
// move into the kill. The last four compare a difference with 0: R[4] - R[5] > 0 becomes R[4] >
// R[5]. That needs fast floats, because infinity minus infinity is a NaN, which compares otherwise
// than the two infinities do.
constexpr Case kKills[] = {
    {"R[5] = IrSetE_Dx10 R[4], R[5]\nIrKillNEInt R[5].xxxx, 0i", "IrKillEFloat"},
    {"R[5] = IrSetGTDx10 R[4], R[5]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGTFloat"},
    {"R[5] = IrSetGE_Dx10 R[4], -R[5]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGEFloat"},
    {"R[5] = IrSetNE_Dx10 R[4], R[5]\nIrKillNEInt R[5].xxxx, 0i", "IrKillNEFloat", true},
    {"R[5] = IrSetEInt R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillEInt"},
    {"R[5] = IrSetNEInt R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillNEInt"},
    {"R[5] = IrSetGTInt R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGTInt"},
    {"R[5] = IrSetGEInt R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGEInt"},
    {"R[5] = IrSetGTUint R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGTUint"},
    {"R[5] = IrSetGEUint R[1], R[2]\nIrKillNEInt R[5].xxxx, 0i", "IrKillGEUint"},
    {"R[5] = IrAddFloat R[4], -R[5]\nIrKillGTFloat R[5].xxxx, 0.0", "IrKillGTFloat", true},
    {"R[5] = IrAddFloat R[4], -R[5]\nIrKillGTFloat -R[5].xxxx, 0.0", "IrKillGTFloat", true},
    {"R[5] = IrAddFloat R[4], -R[5]\nIrKillGEFloat 0.0, R[5].xxxx", "IrKillGEFloat", true},
    {"R[5] = IrAddFloat R[4], -R[5]\nIrKillNEFloat 0.0, -R[5].xxxx", "IrKillNEFloat", true},
};

// Moves are left out, as they may come and go without changing what is computed. The space behind
// each name lets a search for a name and a space tell it from a longer one that begins the same
// way.
std::string OperationsOf(const CFG* cfg) {
  std::string names;
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts)
      if (inst->Is(Attr::Alu) && inst->op() != IrMovFloat) names += std::string(inst->info->name) + " ";
  return names;
}

// Which numbers in the buffer a program gives up.
std::vector<bool> KillsOf(CFG* cfg) {
  // The pairs are equal, greater and less, and -1 with 1 tells signed from unsigned comparisons:
  // as unsigned numbers -1 is the greater. Each pair gets an interpreter of its own, so a kill
  // does not carry over to the next.
  constexpr int32_t kPairs[][2] = {{0, 0}, {1, 0}, {0, 1}, {-1, 1}, {1, -1}, {5, 5}, {-7, -3}};
  std::vector<bool> kills;
  for (const auto& pair : kPairs) {
    Interp interp(cfg);
    interp.uavs[0] = Bytes<int32_t>({pair[0], pair[1], 0, 0});
    interp.Run({});
    kills.push_back(interp.isKilled);
  }
  return kills;
}

TEST(Kills, CompareByThemselves) {
  for (const Case& test : kKills) {
    SCOPED_TRACE(test.body);
    TestGraph graph(sc::SCCHIP_ZINDAR);
    SetOptions(graph, test.isFast);
    ASSERT_EQ(ParseIR("compute\nuav 0 {kind 1}\nB0 ENTRY -> B1\nR[1] = IrUavLoad UAV[0], 0i {uav 0}\n"
                      "R[2] = IrMovFloat R[1].yyyy\nR[4] = IrInt2F R[1]\nR[5] = IrInt2F R[2]\n" +
                          std::string(test.body) + "\nB1 EXIT\n",
                      graph.get()),
              "");
    // Taken before the optimiser changes the graph, as the measure for the run after it.
    const std::vector<bool> expected = KillsOf(graph.get());
    RunOptimiser(graph.get());
    EXPECT_EQ(KillsOf(graph.get()), expected);
    const std::string names = OperationsOf(graph.get());
    EXPECT_NE(names.find(std::string(test.left) + " "), std::string::npos) << names;
    // Finding the right kill is not enough: the comparison or subtraction in front of it must be
    // gone as well, or nothing was saved.
    EXPECT_EQ(names.find("Set"), std::string::npos) << names;
    EXPECT_EQ(names.find("Add"), std::string::npos) << names;
  }
}

TEST(Kills, AreLeftOutWhereNothingCanCome) {
  TestGraph graph(sc::SCCHIP_ZINDAR);
  SetOptions(graph);
  // 0 > 1 and 1 > 2 never hold, and the second test of R[2].x repeats an earlier one, so three of
  // the five kills go. Those of x and y remain, with one conversion for both.
  ASSERT_EQ(ParseIR("compute\nuav 0 {kind 1}\nB0 ENTRY -> B1\nR[1] = IrUavLoad UAV[0], 0i {uav 0}\n"
                    "R[2] = IrInt2F R[1]\n"
                    "KN[0].x___ = IrKillGTFloat 0.0, 1.0\nKN[0].x___ = IrKillGTFloat 0.0, R[2].xxxx\n"
                    "KN[0].x___ = IrKillGTFloat 0.0, R[2].yyyy\nKN[0].x___ = IrKillGTFloat 0.0, R[2].xxxx\n"
                    "KN[0].x___ = IrKillGTUint 1i, 2i\nB1 EXIT\n",
                    graph.get()),
            "");
  const std::vector<bool> expected = KillsOf(graph.get());
  RunOptimiser(graph.get());
  EXPECT_EQ(KillsOf(graph.get()), expected);
  EXPECT_EQ(OperationsOf(graph.get()), "IrInt2F IrKillGTFloat IrKillGTFloat ") << ToText(*graph.get());
}

// An if that does nothing but give up pixels goes, where that takes no notice of NaNs.
TEST(Kills, LeaveTheirIfs) {
  // 0 equals 0, so this gives up the pixel whenever its path is taken, and the if's condition
  // alone decides.
  static constexpr char kKill[] = "  KN[0].x___ = IrKillEInt 0i, 0i\n";
  static constexpr char kStoreAndKill[] =
      "  UAV[0].x___ = IrUavStore R[1], 4i {uav 0}\n  KN[0].x___ = IrKillEInt 0i, 0i\n";
  // A kill in the else path needs the opposite condition: not a > b is b >= a, so 0 and 0 are
  // given up by IrKillGEInt. For floats, not a < b also holds when one is a NaN, but b <= a does
  // not, so that if stays. The opposite of == is !=, which holds for NaNs too. A store beside the
  // kill keeps the if as well.
  constexpr struct {
    const char* condition;
    const char* thenPath;
    const char* elsePath;
    const char* left;  // null: the if stays
  } kCases[] = {
      {"IrCmp1D R[1].xxxx {relation ne}", kKill, "", "IrKillNEInt"},
      {"IrCmp1D R[1].xxxx {relation ne}", "", kKill, "IrKillEInt"},
      {"IrCmp2 R[1].xxxx, R[2].xxxx {relation gt}", kKill, "", "IrKillGTInt"},
      {"IrCmp2 R[1].xxxx, R[2].xxxx {relation gt}", "", kKill, "IrKillGEInt"},
      {"IrCmp2 R[1].xxxx, R[2].xxxx {relation ltu}", kKill, "", "IrKillGTUint"},
      {"IrCmp2 R[4].xxxx, R[5].xxxx {relation <}", kKill, "", "IrKillGTFloat"},
      {"IrCmp2 R[4].xxxx, R[5].xxxx {relation ==}", "", kKill, "IrKillNEFloat"},
      {"IrCmp2 R[4].xxxx, R[5].xxxx {relation <}", "", kKill, nullptr},
      {"IrCmp1D R[1].xxxx {relation ne}", kStoreAndKill, "", nullptr},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.condition);
    TestGraph graph(sc::SCCHIP_ZINDAR);
    SetOptions(graph);
    ASSERT_EQ(ParseIR("compute\nuav 0 {kind 1}\nB0 ENTRY -> B1\nB1 -> B2\n"
                      "  R[1] = IrUavLoad UAV[0], 0i {uav 0}\n  R[2] = IrMovFloat R[1].yyyy\n"
                      "  R[4] = IrInt2F R[1]\n  R[5] = IrInt2F R[2]\n"
                      "B2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}\n  " +
                          std::string(test.condition) + "\nB3 -> B5\n" + test.thenPath + "B4 -> B5\n" +
                          test.elsePath + "B5 IF_FOOTER -> B6\nB6 EXIT\n",
                      graph.get()),
              "");
    const std::vector<bool> expected = KillsOf(graph.get());
    RunOptimiser(graph.get());
    EXPECT_EQ(KillsOf(graph.get()), expected);
    const std::string text = ToText(*graph.get());
    // The if has to be gone exactly where the case names an operation that takes its place.
    EXPECT_EQ(text.find("IF_HEADER") == std::string::npos, test.left != nullptr) << text;
    if (test.left) {
      EXPECT_NE(text.find(std::string(test.left) + " "), std::string::npos) << text;
    }
  }
}

TEST(Gradients, AreDifferencesOfNeighbours) {
  TestGraph graph(sc::SCCHIP_ZINDAR);
  SetOptions(graph);
  // R[1] is the work-item's own byte address: 0, 4, 8 or 12. Masking it with -8 gives the first
  // address of its pair, 0 or 8, so R[3] holds the pair's first address in x and the own one in y.
  // The 16 bytes of group memory have room for one float from each of the four work-items.
  ASSERT_EQ(ParseIR("compute {groupSize (4, 1, 1), ldsBytes 16}\nuav 0 {kind 1}\nB0 ENTRY -> B1\n"
                    "R[1] = IrLshlInt I_TID[0].xxxx, 2i\nR[2] = IrUavLoad UAV[0], R[1] {uav 0}\n"
                    "R[3].x___ = IrAndInt R[1], -8i\nR[3]._y__ = IrMovFloat R[1].xxxx\n"
                    "R[4].x___ = IrSwGradient R[2].xxxx, R[1].xxxx, R[3].xxxx, R[3].yyyy\n"
                    "UAV[0].x___ = IrUavStore R[4], R[1] {uav 0}\nB1 EXIT\n",
                    graph.get()),
            "");
  RunOptimiser(graph.get());
  Interp interp(graph.get());
  // Each result is the own number less that of the pair's first: 5 - 1 is 4 and 10 - 2 is 8, while
  // the first of each pair gets 0. The zeros behind them have to stay as they are.
  interp.uavs[0] = Bytes<float>({1, 5, 2, 10, 0, 0, 0});
  interp.Run({});
  EXPECT_EQ(Numbers<float>(interp.uavs[0]), (std::vector<float>{0, 4, 0, 8, 0, 0, 0}))
      << ToText(*graph.get());
}

}  // namespace
}  // namespace ilc
