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

}  // namespace
}  // namespace ilc
