#include "ilc/chip/usage.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/parse.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

TEST(Usage, NamesWhatAProgramReads) {
  TestGraph graph;
  _SC_HWSHADER record = {};
  graph.compiler->output = &record;
  ASSERT_EQ(ParseIR(R"(compute
B0 ENTRY -> B1
  R[1] = IrCbLoad cb[5], 2i
  R[2].xy__ = IrFetchTextureMap R[1] {resource 40, sampler 3}
  R[2].__z_ = IrFetchTextureMap R[1] {resource 40, sampler 1}
  R[3] = IrFetchLoad R[1] {resource 41, sampler 2}
  R[4] = IrLdBuffer R[1] {resource 7}
B1 EXIT
)",
                    graph.get()),
            "");
  BuildSSA(graph.get());
  ReportUsage(graph.get());
  EXPECT_EQ(record.constBufUsage, 1u << 5);
  EXPECT_EQ(record.texResourceUsage[0], 1u << 7);
  EXPECT_EQ(record.texResourceUsage[1], 3u << 8);
  EXPECT_EQ(record.texSamplerUsage, 1u << 1 | 1u << 3);
  EXPECT_EQ(record.samplerResourceMapping[3][1], 1u << 8);
  EXPECT_EQ(record.samplerResourceMapping[2][1], 0u);
  EXPECT_EQ(record.numFetchesPerTexResource[40], 2);
  EXPECT_EQ(record.numFetchesPerTexResource[7], 0);
  EXPECT_EQ(record.dstChannelUsesPerResource[2][1], 3u << 8);
  EXPECT_EQ(record.dstChannelUsesPerResource[3][1], 1u << 9);
}

TEST(Usage, NamesAllThatAnIndexMayChoose) {
  TestGraph graph;
  _SC_HWSHADER record = {};
  graph.compiler->output = &record;
  ASSERT_EQ(ParseIR(R"(compute
B0 ENTRY -> B1
  R[2].xy__ = IrSample_L_EXT R[1], R[3].xxxx, R[3].yyyy {resource 5, sampler 3, indexedAccess}
B1 EXIT
)",
                    graph.get()),
            "");
  BuildSSA(graph.get());
  ReportUsage(graph.get());
  EXPECT_EQ(record.texResourceUsage[7], ~0u);
  EXPECT_EQ(record.fetch4ResourceUsage[0], 0u);
  EXPECT_EQ(record.texSamplerUsage, 0xFFFFu);
  EXPECT_EQ(record.samplerResourceMapping[15][7], ~0u);
  EXPECT_EQ(record.dstChannelUsesPerResource[1][0], ~0u);
  EXPECT_EQ(record.dstChannelUsesPerResource[2][0], 0u);
}

TEST(Usage, NamesWhatAlphaIsMadeOf) {
  TestGraph graph;
  _SC_HWSHADER record = {};
  graph.compiler->output = &record;
  ASSERT_EQ(ParseIR(R"(pixel
B0 ENTRY -> B1
  R[1] = IrFetchTextureMap R[9] {resource 1}
  R[2] = IrFetchTextureMap R[9] {resource 2}
  R[3] = IrFetchTextureMap R[1] {resource 3}
  R[4] = IrFetchTextureMap R[9] {resource 4}
  R[5] = IrFetchTextureMap R[9] {resource 40}
  R[6] = IrAddFloat R[2].wzyx, R[3]
  R[6].___w = IrDot4 R[5], R[5]
  R[6]._y__ = IrMovFloat R[4].yyyy
  R[7] = IrCndEInt R[1], R[6].xyzy, R[6].xyzw
B1 EXIT
  EC[0] = IrExportFloat R[7]
)",
                    graph.get()),
            "");
  BuildSSA(graph.get());
  ReportAlpha(graph.get());
  EXPECT_EQ(record.ResourcesAffectAlphaOutput[0], 1u << 4);
  EXPECT_EQ(record.ResourcesAffectAlphaOutput[1], 1u << 8);
}

// What older chips' clients can prepare.
TEST(Usage, NamesConstantsThatDecide) {
  TestGraph graph(sc::SCCHIP_LARROW);
  _SC_HWSHADER record = {};
  graph.compiler->output = &record;
  graph->buffers.constantRegisters = 6;
  ASSERT_EQ(ParseIR(R"(compute
B0 ENTRY -> B2
  R[1] = IrCbLoad cb[6], 9i
  R[2] = IrCbLoad cb[3], 40i
  R[3].x___ = IrLogIEEE R[2].xxxx
  R[3].x___ = IrMulFloat R[3], R[1]
  R[4].x___ = IrExp R[3].xxxx
  R[5].x___ = IrLogIEEE R[2].yyyy
  R[5].x___ = IrMulFloat R[5], R[1]
  R[4]._y__ = IrExp R[5].xxxx
  R[6].x___ = IrMovFloat 0.0
  R[7].x___ = IrInt2F R[2].zzzz
B2 LOOP_HEADER (B0, B6) -> B3 {footer B6, exit B7, while, breaks 1}
  IrWhileStart
B3 IF_HEADER (B2) -> B4, B5 {then B4, else B5, footer B8}
  IrCmp2 R[6].xxxx, R[7].xxxx {relation ge}
B4 (B3) -> B9
B9 BREAK (B4) -> B7 {loop B2, ifs 1}
B5 (B3) -> B8
B8 IF_FOOTER (B5) -> B6
  R[6].x___ = IrAddFloat R[6], 1.0
B6 LOOP_FOOTER (B8) -> B2
B7 POST_LOOP_FOOTER (B9) -> B1
B1 EXIT (B7)
)",
                    graph.get()),
            "");
  BuildSSA(graph.get());
  ReportUsage(graph.get());
  EXPECT_EQ(record.powerCount, 1u);
  EXPECT_EQ(record.powerConstants.words[0], 1u << 9);
  ASSERT_EQ(record.constantBufferUseCount, 1u);
  EXPECT_EQ(record.constantBufferUses[0].buffer, 3u);
  EXPECT_EQ(record.constantBufferUses[0].index, 40u);
  EXPECT_EQ(record.constantBufferUses[0].component, 2u);
}

// A constant that an if compares with a number.
TEST(Usage, NamesWhatConstantsAreComparedFor) {
  const struct {
    const char* test;
    uint32_t use;  // 0: it isn't told
  } kCases[] = {{"IrSetNEInt R[1].zzzz, 7i", 1},
                {"IrSetGEInt R[1].zzzz, 7i", 2},
                {"IrSetGTUint R[1].zzzz, 7i", 3},
                {"IrSetGTInt R[1].zzzz, R[1].xxxx", 0},
                {"IrSetGTFloat R[1].zzzz, 7i", 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.test);
    TestGraph graph(sc::SCCHIP_LARROW);
    _SC_HWSHADER record = {};
    graph.compiler->output = &record;
    graph->buffers.constantRegisters = 6;
    ASSERT_EQ(ParseIR(std::string(R"(compute
B0 ENTRY -> B2
  R[1] = IrCbLoad cb[3], 40i
  R[2].x___ = )") + c.test +
                          R"(
B2 IF_HEADER (B0) -> B3, B4 {then B3, else B4, footer B5}
  IrCmp1D R[2].xxxx {relation int_ne}
B3 (B2) -> B5
  R[3] = IrMovFloat R[1]
B4 (B2) -> B5
B5 IF_FOOTER (B3, B4) -> B1
B1 EXIT (B5)
)",
                      graph.get()),
              "");
    BuildSSA(graph.get());
    ReportUsage(graph.get());
    ASSERT_EQ(record.constantBufferUseCount, c.use != 0);
    if (c.use == 0) continue;
    const SCConstantBufferUse& use = record.constantBufferUses[0];
    EXPECT_EQ(use.buffer, 3u);
    EXPECT_EQ(use.index, 40u);
    EXPECT_EQ(use.component, 2u);
    EXPECT_EQ(use.use, c.use);
  }
}

}  // namespace
}  // namespace ilc
