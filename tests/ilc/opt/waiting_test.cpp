// Steps and rules that wait for a chip with their flags on.
#include <gtest/gtest.h>

#include "../interp.h"
#include "../steps.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"
#include "ilc/opt/memory/addresses.h"
#include "ilc/opt/memory/known_resources.h"
#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/split_exports.h"

namespace ilc {
namespace {

std::vector<uint32_t> NumbersOf(CFG* cfg) {
  std::vector<uint32_t> memory = {0,          0x80000000, 0x3F800000, 0xBF800000, 0x7FC00000, 0x7F800000,
                                  0xFF800000, 5,          0x40000000, 0x3F000000, 0xC0000000, 0x3E800000,
                                  0,          0x40400000, 0x41000000, 7};
  memory.resize(32);
  Interp interp(cfg);
  interp.uavs[0] = Bytes(memory);
  interp.Run({});
  return Numbers<uint32_t>(interp.uavs[0]);
}

TEST(Waiting, ChoicesDecideConditions) {
  constexpr struct {
    const char* choice;
    const char* condition;
    const char* left;  // null: it stays
    bool isFast = false;
  } kCases[] = {
      {"IrCndGEFloat R[2], 1.0, 0.0", "R[3].xxxx, 0.5 {relation >}", ">="},
      {"IrCndGEFloat R[2], 1.0, 0.0", "R[3].xxxx, 0.5 {relation <=}", nullptr},
      {"IrCndGEFloat R[2], 1.0, 0.0", "R[3].xxxx, 0.5 {relation <=}", "<", true},
      {"IrCndGTFloat R[2], 1.0, 2.0", "R[3].xxxx, 1.0 {relation ==}", ">"},
      {"IrCndEFloat -R[2], 3.0, 2.0", "R[3].xxxx, 3.0 {relation !=}", "!="},
      {"IrCndEFloat R[2], 3.0, 2.0", "R[3].xxxx, 1.0 {relation >}", ">"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(std::string(test.choice) + ", " + test.condition);
    TestGraph graph(sc::SCCHIP_ZINDAR);
    SetOptions(graph, test.isFast);
    ASSERT_EQ(
        ParseIR(
            "compute {groupSize (16, 1, 1)}\nuav 0 {kind 1}\nB0 ENTRY -> B1\nB1 -> B2\n"
            "  R[1].x___ = IrLshlInt I_TID[0].xxxx, 2i\n  R[2].x___ = IrUavLoad UAV[0], R[1].xxxx {uav 0}\n"
            "  R[1].x___ = IrAddInt R[1], 64i\n  R[3].x___ = " +
                std::string(test.choice) +
                "\nB2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}\n  IrCmp2 " + test.condition +
                "\nB3 -> B5\n  UAV[0].x___ = IrUavStore 1i, R[1].xxxx {uav 0}\nB4 -> B5\n"
                "  UAV[0].x___ = IrUavStore 2i, R[1].xxxx {uav 0}\nB5 IF_FOOTER -> B6\nB6 EXIT\n",
            graph.get()),
        "");
    const std::vector<uint32_t> expected = NumbersOf(graph.get());
    BuildSSA(graph.get());
    RewriteTrees(graph.get(), sc::SCFLAG_CONDITIONS_BY_CHOICES);
    std::vector<uint32_t> got = NumbersOf(graph.get());
    if (test.isFast) got[20] = expected[20];  // of a NaN
    EXPECT_EQ(got, expected) << ToText(*graph.get());
    const std::string text = ToText(*graph.get());
    const std::string wanted = test.left ? "{relation " + std::string(test.left) + "}" : "IrCmp2 %3";
    EXPECT_NE(text.find(wanted), std::string::npos) << text;
  }
}

TEST(Waiting, AccessesAddToTheirIndices) {
  TestGraph graph;
  SetOptions(graph);
  ASSERT_EQ(ParseIR(R"(compute {groupSize (2, 1, 1)}
uav 0 {kind 1}
scratch 0 32
B0 ENTRY -> B1
  R[2].x___ = IrLshlInt I_TID[0].xxxx, 2i
  R[4].x___ = IrAddInt R[2], 6i
B1 IF_HEADER -> B2, B3 {then B2, else B3, footer B4}
  IrCmp1D I_TID[0].xxxx {relation ne}
B2 -> B4
  R[1].x___ = IrMovFloat 9i
B3 -> B4
  R[1].x___ = IrMovFloat 3i
B4 IF_FOOTER -> B5
  R[3].x___ = IrAddInt R[1], 5i
B5 EXIT
  SMB[0].x___ = IrScratchStore 7i, R[3].xxxx {buffer 0}
  SMB[0].x___ = IrScratchStore 8i, R[4].xxxx {buffer 0}
  R[5].x___ = IrScratchLoad SMB[0], R[3].xxxx {buffer 0}
  UAV[0].x___ = IrUavStore R[5], R[2].xxxx {uav 0}
)",
                    graph.get()),
            "");
  const std::vector<uint32_t> expected = NumbersOf(graph.get());
  BuildSSA(graph.get());
  FoldOffsetsInArrays(graph.get());
  EXPECT_EQ(NumbersOf(graph.get()), expected);
  const std::string text = ToText(*graph.get());
  EXPECT_NE(text.find("offset 5}"), std::string::npos) << text;
  EXPECT_EQ(text.find("offset 6}"), std::string::npos) << text;  // nobody knows what the shift gave
}

TEST(Waiting, ExportsWriteAlphaOrChannelsAlone) {
  constexpr struct {
    void (*split)(CFG* cfg);
    const char* exports;
  } kCases[] = {
      {SplitAlphaFromExports, "EC[0].xyz_ EC[0].___w EC[1].xy__ "},
      {SplitExportsByChannel, "EC[0].x___ EC[0]._y__ EC[0].__z_ EC[0].___w EC[1].x___ EC[1]._y__ "},
  };
  for (const auto& test : kCases) {
    TestGraph graph;
    ASSERT_EQ(ParseIR("pixel\nB0 ENTRY -> B1\nR[1] = IrMovFloat 1.0\nB1 EXIT\nEC[0] = IrExportFloat R[1]\n"
                      "EC[1].xy__ = IrExportFloat R[1]\n",
                      graph.get()),
              "");
    BuildSSA(graph.get());
    test.split(graph.get());
    std::string exports;
    for (const IRInst* inst : graph->exit->insts) {
      exports += "EC[" + std::to_string(inst->destNumber) + "].";
      for (int c = 0; c < 4; ++c) exports += inst->mask[c] == kWritten ? "xyzw"[c] : '_';
      exports += " ";
    }
    EXPECT_EQ(exports, test.exports);
  }
}

}  // namespace
}  // namespace ilc
