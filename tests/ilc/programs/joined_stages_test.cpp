// What the records of a vertex and a pixel program tell of their outputs and inputs, by which the client
// joins them.
#include <gtest/gtest.h>

#include "wave/runtime_older_shader.h"
#include "wave/runtime_shader.h"

namespace ilc {
namespace {

// A usage with its index.
using Meanings = std::vector<std::pair<int, int>>;

constexpr char kVertices[] = R"(il_vs_2_0
dcl_literal l0, 0, 0x3F800000, 0x40000000, 0x40400000
mov oT0, l0
mov oT3, l0
mov oPriColor0, l0
mov oSecColor0, l0
mov oPriColor1, l0
end
)";
constexpr char kPixels[] = R"(il_ps_2_0
add r0, vT3, vT0
add r0, r0, vPriColor0
add r0, r0, vSecColor0
add r0, r0, vPriColor1
mov oC0, r0
end
)";
const Meanings kJoined = {
    {SCUSAGE_COLOR, 0}, {SCUSAGE_COLOR, 1}, {SCUSAGE_COLOR, 2}, {SCUSAGE_GENERIC, 0}, {SCUSAGE_GENERIC, 3}};

template <class List>
Meanings MeaningsIn(const List& list, uint32_t count) {
  Meanings meanings;
  for (uint32_t i = 0; i < count; ++i) meanings.emplace_back(list[i].usage, list[i].usageIndex);
  std::sort(meanings.begin(), meanings.end());
  return meanings;
}

class JoinedStages : public testing::TestWithParam<wave::Chip> {};

TEST_P(JoinedStages, HaveTheSameInBothRecords) {
  wave::Shader vertices(kVertices, {GetParam()}), pixels(kPixels, {GetParam()});
  EXPECT_EQ(MeaningsIn(vertices.vertexRecord.outputs, vertices.vertexRecord.outputCount), kJoined);
  EXPECT_EQ(MeaningsIn(pixels.pixelRecord.inputs, pixels.pixelRecord.inputCount), kJoined);
}
INSTANTIATE_TEST_SUITE_P(Chips, JoinedStages,
                         testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel));

class OlderJoinedStages : public testing::TestWithParam<sc::TargetChip> {};

TEST_P(OlderJoinedStages, HaveTheSameInBothRecords) {
  wave::OlderShaderClient client;
  client.chip = GetParam();
  wave::OlderShader vertices(kVertices, client), pixels(kPixels, client);
  const bool isMarb = GetParam() >= sc::SCCHIP_LARROW;
  const auto& outputs = isMarb ? vertices.records.vertex.info : vertices.records.dovrVertex.info;
  const auto& inputs = isMarb ? pixels.records.pixel.info : pixels.records.dovrPixel.info;
  EXPECT_EQ(MeaningsIn(outputs.outputs, outputs.outputCount), kJoined);
  EXPECT_EQ(MeaningsIn(inputs.inputs, inputs.inputCount), kJoined);
}
INSTANTIATE_TEST_SUITE_P(Chips, OlderJoinedStages,
                         testing::Values(sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW,
                                         sc::SCCHIP_ZINDAR));

}  // namespace
}  // namespace ilc
