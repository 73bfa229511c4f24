// What is left of programs.
#include <gtest/gtest.h>

#include "../interp.h"
#include "../steps.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"
#include "ilc/opt/memory/sample_levels.h"

namespace ilc {
namespace {

struct Case {
  const char* name;
  const char* body;  // which writes R[2]; R[1] is the work-item's address
  const char* left;  // operations that are left, other than moves
};

constexpr Case kCases[] = {
    {"constants", "R[3] = IrAddInt 3i, 4i\nR[3].x___ = IrMulLowInt R[3], 6i\nR[2] = IrSubInt R[3].xxxx, 2i",
     ""},
    {"equal values",
     "R[3] = IrNotInt R[1]\nR[4].xy__ = IrNotInt R[1].yxxx\nR[2] = IrSubInt R[3].yyyy, R[4].xxxx",
     "IrNotInt IrSubInt"},
    {"powers of two", "R[3] = IrMulLowInt R[1], 8i\nR[2] = IrModU32 R[3], (16i, 1i, 16i, 16i)",
     "IrLshlInt IrAndInt"},
    {"neutral terms", "R[3] = IrOrInt R[1], 0i\nR[3] = IrLshlInt R[3], 0i\nR[2] = IrAndInt -1i, R[3]", ""},
    {"unread channels",
     "R[3] = IrUavLoad UAV[0], R[1] {uav 0}\nR[3].x___ = IrNotInt R[3]\nR[3].xy__ = IrAddInt R[3], 1i\n"
     "R[2] = IrXorInt R[3].yzyz, 5i",
     "IrAddInt IrXorInt"},
    {"constants of the program",
     "R[3] = IrAndInt 5i, 1i\nR[3] = IrImmedConstLoad R[3]\nR[2] = IrAddInt R[3].wzyx, 1i", ""},
    {"equal loads of the program's constants",
     "R[3] = IrImmedConstLoad R[1].xxxx\nR[4] = IrImmedConstLoad R[1].xxxx\nR[2] = IrSetEInt R[3], R[4]", ""},
    {"other loads of the program's constants",
     "R[3] = IrImmedConstLoad R[1].xxxx\nR[4] = IrImmedConstLoad I_TID[0].xxxx\nR[2] = IrSetEInt R[3], R[4]",
     "IrSetEInt"},
    {"unread results", "R[3] = IrLDSReadAdd R[1], 1i\nR[2] = IrMovFloat R[1]", "IrLDSReadAdd"},
    {"unread old values",
     "LDS[0] = IrLDSReadAdd R[1], 1i\nR[3].x___ = IrProjection LDS[0]\nR[2] = IrMovFloat R[1]", "IrLDSAdd"},
};

TEST(Optimiser, LeavesWhatIsNeeded) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    TestGraph graph;
    SetOptions(graph);
    for (uint32_t number = 0; number < 8; ++number) graph->immediateBuffer.push_back(number);
    ASSERT_EQ(ParseIR("compute {groupSize (4, 1, 1), ldsBytes 64}\nuav 0 {kind 1}\nB0 ENTRY -> B1\n"
                      "R[1] = IrLshlInt I_TID[0].xxxx, 4i\n" +
                          std::string(test.body) + "\nUAV[0] = IrUavStore R[2], R[1] {uav 0}\nB1 EXIT\n",
                      graph.get()),
              "");
    RunOptimiser(graph.get());
    std::string left;
    for (const Block* block : graph->blocks)
      for (const IRInst* inst : block->insts)
        if (inst->Is(Attr::Alu) && inst->op() != IrMovFloat) left += std::string(inst->info->name) + " ";
    EXPECT_EQ(left, "IrLshlInt " + std::string(test.left) + (*test.left ? " " : "")) << ToText(*graph.get());
  }
}

TEST(Optimiser, FetchesOnlyWhatIsRead) {
  const struct {
    const char* fetch;
    const char* left;
  } fetches[] = {{"IrUavLoad UAV[0], I_TID[0].xxxx {uav 0}", "._y__ = IrUavLoad "},
                 {"IrImmedConstLoad I_TID[0].xxxx", "._y__ = IrImmedConstLoad "},
                 {"IrSampleL (0.5, 0.5, 0i, -0.0) {resource 1}", "._y__ = IrSampleLZ "},
                 {"IrSampleL (0.5, 0.5, 0i, 1.0) {resource 1}", "._y__ = IrSampleL "},
                 {"IrSample_L_EXT (0.5, 0.5, 0i, 0.0), 2i, -1i {resource 1, sampler 3}",
                  "IrSampleLZ %3.xxy_ {resource 3, sampler 2}"},
                 {"IrSample_L_EXT (0.5, 0.5, 0i, 1.0), 3i, -1i {resource 1, sampler 3}", "IrSample_L_EXT "}};
  for (const auto& [fetch, left] : fetches) {
    TestGraph graph;
    SetOptions(graph);
    ASSERT_EQ(
        ParseIR(
            "compute {groupSize (4, 1, 1)}\nuav 0 {kind 1}\nresource 3 {declared}\nB0 ENTRY -> B1\nR[1] = " +
                std::string(fetch) +
                "\nR[1].__z_ = IrNotInt R[1].yyyy\n"
                "UAV[0].__z_ = IrUavStore R[1], I_TID[0].xxxx {uav 0}\nB1 EXIT\n",
            graph.get()),
        "");
    RunOptimiser(graph.get());
    EXPECT_NE(ToText(*graph.get()).find(left), std::string::npos) << ToText(*graph.get());
  }
}

TEST(Optimiser, SamplesFindTheirOwnGradients) {
  constexpr struct {
    const char* y;
    const char* sample;
    bool isPlain;
  } kCases[] = {
      {"R[5] = IrDsy R[3]", "R[2] = IrSampleG_EXT R[3], R[4], R[5], 0i, 0i {resource 1, textureType 2}",
       true},
      {"R[5].xy__ = IrDsy R[3]", "R[2] = IrSampleG_EXT R[3], R[4], R[5], 0i, 0i {resource 1, textureType 2}",
       true},
      {"R[5] = IrDsy R[3].yxzw", "R[2] = IrSampleG_EXT R[3], R[4], R[5], 0i, 0i {resource 1, textureType 2}",
       false},
      {"R[5] = IrDsy -R[3]", "R[2] = IrSampleG_EXT R[3], R[4], R[5], 0i, 0i {resource 1, textureType 2}",
       false},
      {"R[5] = IrDsy R[3]", "R[2] = IrSampleG_EXT R[3], R[5], R[4], 0i, 0i {resource 1, textureType 2}",
       false},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.y);
    TestGraph graph;
    SetOptions(graph);
    ASSERT_EQ(
        ParseIR(
            "pixel\nresource 1 {declared, textureType 2}\nB0 ENTRY -> B1\nR[3] = IrAddFloat I_TID[0], 1.0\n"
            "R[4] = IrDsx R[3]\n" +
                std::string(test.y) + "\n" + test.sample + "\nEC[0] = IrExportFloat R[2]\nB1 EXIT\n",
            graph.get()),
        "");
    RunOptimiser(graph.get());
    const std::string text = ToText(*graph.get());
    EXPECT_EQ(text.find("IrFetchTextureMap ") != std::string::npos, test.isPlain) << text;
  }
}

// Textures have 64 x 32 x 8 texels. What the interpreter samples has its level in w.
TEST(Optimiser, SamplesFindTheirOwnLevels) {
  constexpr struct {
    int type;
    float level;
  } kTypes[] = {{1, 1.5f}, {2, 2}, {3, 2.5f}};
  for (const auto& test : kTypes) {
    SCOPED_TRACE(test.type);
    TestGraph graph(sc::SCCHIP_LARROW);
    ASSERT_EQ(ParseIR("compute\nuav 0 {kind 1}\nresource 1 {declared}\nB0 ENTRY -> B1\n"
                      "R[3] = IrUavLoad UAV[0], 0i {uav 0}\nR[4] = IrUavLoad UAV[0], 16i {uav 0}\n"
                      "R[2] = IrSampleG 3.0, R[3], -R[4] {resource 1, textureType " +
                          std::to_string(test.type) + "}\nUAV[0] = IrUavStore R[2], 0i {uav 0}\nB1 EXIT\n",
                      graph.get()),
              "");
    BuildSSA(graph.get());
    for (Block* block : graph->blocks)
      for (IRInst* inst : block->insts)
        if (inst->op() == IrSampleG) SampleByLevel(inst);
    Interp interp(graph.get());
    // In texels: sqrt(8) and less, 4, and sqrt(32).
    interp.uavs[0] = Bytes<float>({0.0441941738f, 0, 0.5f, 7, 0, 0.125f, 0.5f, 7});
    interp.Run({});
    const std::vector<float> texel = Numbers<float>(interp.uavs[0]);
    EXPECT_EQ(texel[0], 3);
    EXPECT_NEAR(texel[3], test.level, 1e-6f) << ToText(*graph.get());
  }
}

TEST(Optimiser, PlacesFetchesByTheirPaths) {
  constexpr struct {
    const char* before;
    const char* inside;
    const char* fetch;
    bool isInside;  // in the end
    const char* condition = "R[3]";
  } kCases[] = {
      {"", "R[4] = IrAddFloat R[3], 1.0\nR[2] = IrFetchTextureMap R[4] {resource 1}", "IrFetchTextureMap",
       false},
      {"", "R[2] = IrSampleLZ R[3] {resource 1}", "IrSampleLZ", true},
      {"R[4] = IrSampleLZ R[3] {resource 1}", "R[2] = IrMovFloat R[4]", "IrSampleLZ", true},
      {"R[4] = IrFetchTextureMap R[3] {resource 1}", "R[2] = IrMovFloat R[4]", "IrFetchTextureMap", false},
      {"R[4] = IrSampleLZ R[3] {resource 1}\nR[2] = IrMovFloat R[4]", "R[2] = IrAddFloat R[4], R[4].yzwx",
       "IrSampleLZ", false},
      {"R[5] = IrCbLoad cb[5], 2i\nR[4] = IrFetchTextureMap R[3] {resource 1}", "R[2] = IrMovFloat R[4]",
       "IrFetchTextureMap", true, "R[5]"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(std::string(test.before) + "\n" + test.inside);
    TestGraph graph;
    SetOptions(graph);
    ASSERT_EQ(ParseIR("pixel\nresource 1 {declared}\nB0 ENTRY -> B2\nR[3] = IrAddFloat I_TID[0], 1.0\nR[2] = "
                      "IrMovFloat R[3]\n" +
                          std::string(test.before) +
                          "\nB2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}\nIrCmp1D " +
                          test.condition + ".xxxx {relation int_ne}\nB3 -> B5\n" + test.inside +
                          "\nB4 -> B5\nB5 IF_FOOTER -> B6\nB6 -> B1\nEC[0] = IrExportFloat R[2]\nB1 EXIT\n",
                      graph.get()),
              "");
    RunOptimiser(graph.get());
    int depth = 0, found = -1;
    for (const Block* block : graph->blocks) {
      depth -= block->IsIfFooter();
      for (const IRInst* inst : block->insts)
        if (inst->info->name == std::string(test.fetch)) found = depth;
      depth += block->IsIfHeader();
    }
    EXPECT_EQ(found, test.isInside) << ToText(*graph.get());
  }
}

}  // namespace
}  // namespace ilc
