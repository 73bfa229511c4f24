// Chains of a vertex, a hull and a domain program, on each chip and with patches in each memory.
#include <gtest/gtest.h>

#include <cmath>

#include "vertices.h"
#include "wave/runtime_stages.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;
using wave::Vec4;

struct Way {
  wave::Chip chip;
  const char* memory;
  uint32_t stageFlags;
};
constexpr uint32_t kEither = 1 << 1, kOutside = 1 << 12;  // of SCCLIENT_OFFCHIP_HS

class KivilTessellation : public testing::TestWithParam<Way> {};

// Of three points it makes four, and of these the factors. The lanes of a patch share the instances of a
// phase.
const char kHull[] = R"(il_hs_2_0
dcl_num_icp3
dcl_num_ocp4
dcl_ts_domain_quad
dcl_ts_partition_integer
dcl_ts_output_primitive_line
dcl_literal l0, 3, 1, 0, 0
dcl_literal l1, 4, 0, 0, 0
hs_cp_phase
dcl_output_generic o0
dcl_output_generic o1
umod r0.x, vOutputControlPointID.x, l0.x
mov o0, vicp[r0.x][0]
add o1, vicp[2][1].xyxw, vicp[1][0]
endphase
hs_fork_phase 6
dcl_output_edge_tessfactor o0.x
dcl_output_edge_tessfactor o1.x
dcl_output_edge_tessfactor o2.x
dcl_output_edge_tessfactor o3.x
dcl_output_inside_tessfactor o4.x
dcl_output_inside_tessfactor o5.x
itof r0.x, vInstanceID.x
umod r0.y, vInstanceID.x, l0.x
add r0.x, r0.x, vocp[r0.y+1][0].x
ilt r1.x, vInstanceID.x, l1.x
if_logicalnz r1.x
  mov o[vInstanceID.x].x, r0.x
else
  mov o[vInstanceID.x+0].x, r0.x
endif
endphase
hs_join_phase 1
dcl_output_generic o6
add o[vInstanceID.x+6], vocp[3][1], vpc5.xxxx
endphase
end
)";

const char kDomain[] = R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
dcl_literal l0, 1, 2, 3, 0
mul r0, vicp[0][0], vDomain.xxxx
mad r0, vicp[3][1], vDomain.yyyy, r0
add r0, r0, vpc6
add o0, r0, vDomain.z
mov r1.x, l0.y
add o1, vpc[r1.x+1].xxxx, vicp[r1.x][0]
end
)";

TEST_P(KivilTessellation, PatchesArePassedOn) {
  const Way& way = GetParam();
  wave::ShaderClient client;
  client.chip = way.chip;
  client.adjust = [&](SCClientCompileState& state) { state.stageFlags |= way.stageFlags; };
  wave::TessellationPipeline pipeline(kPoints, kHull, kDomain, client);
  for (const uint32_t patches : {5u, 20u}) {
    for (const float threshold : {1e6f, 10.0f}) {
      SCOPED_TRACE(std::to_string(patches) + " patches, threshold " + std::to_string(threshold));
      Floats vertices;
      for (uint32_t i = 0; i < 12 * patches; ++i) vertices.push_back(static_cast<float>(i % 13));
      std::vector<wave::TessellationPipeline::Point> points;
      for (uint32_t i = 0; i < 100; ++i)
        points.push_back({i % patches, static_cast<float>(i) / 4, static_cast<float>(i % 7)});
      pipeline.vertexShader().bindVertices(0, vertices.data());
      pipeline.threshold = threshold;
      pipeline.run(patches, points);
      const bool isOutside = way.stageFlags == kOutside || (way.stageFlags == kEither && threshold < 100);
      EXPECT_EQ(pipeline.control, isOutside ? 1u << 31 : 0u);

      const auto vertex = [&](uint32_t patch, uint32_t v, uint32_t c) {
        return vertices[12 * patch + 4 * v + c];
      };
      const auto first = [&](uint32_t patch, uint32_t point, uint32_t c) {
        return vertex(patch, point % 3, c);
      };
      const auto second = [&](uint32_t patch, uint32_t c) {
        const uint32_t from = c == 2 ? 0 : c;
        return vertex(patch, 2, from) + vertex(patch, 2, 3 - from) + vertex(patch, 1, c);
      };
      const auto factor = [&](uint32_t patch, uint32_t n) {
        return static_cast<float>(n) + first(patch, n % 3 + 1, 0);
      };
      ASSERT_EQ(pipeline.factors.size(), 6 * patches);
      for (uint32_t i = 0; i < 6 * patches; ++i) EXPECT_EQ(pipeline.factors[i], factor(i / 6, i % 6)) << i;
      for (uint32_t i = 0; i < points.size(); ++i) {
        const uint32_t patch = points[i].patch;
        for (uint32_t c = 0; c < 4; ++c) {
          const float third = 1 - (points[i].u + points[i].v);
          const float constant = second(patch, c) + factor(patch, 5) + third;
          EXPECT_EQ(pipeline.results[i].position[c],
                    first(patch, 0, c) * points[i].u + second(patch, c) * points[i].v + constant)
              << "point " << i << ", channel " << c;
          EXPECT_EQ(pipeline.results[i].generic(1)[c], factor(patch, 3) + first(patch, 2, c))
              << "point " << i;
        }
      }
    }
  }
}

// Factors lie behind other constants, some instances return early, and a join phase reads what the one before
// it left, in another lane and another round.
TEST_P(KivilTessellation, PhasesLeaveEachOtherTheirConstants) {
  constexpr uint32_t kPatches = 9, kInstances = 6, kJoined = 8;
  const Way& way = GetParam();
  wave::ShaderClient client;
  client.chip = way.chip;
  client.adjust = [&](SCClientCompileState& state) { state.stageFlags |= way.stageFlags; };
  wave::TessellationPipeline pipeline(kPoints, R"(il_hs_2_0
dcl_num_icp3
dcl_num_ocp4
dcl_ts_domain_quad
dcl_ts_partition_integer
dcl_ts_output_primitive_line
dcl_literal l0, 3, 7, 10.0, 100.0
hs_cp_phase
dcl_output_generic o0
mov o0, vicp[0][0]
endphase
hs_fork_phase 6
dcl_output_generic o0
dcl_output_generic o1
dcl_output_generic o2
dcl_output_generic o3
dcl_output_generic o4
dcl_output_generic o5
itof r0, vInstanceID.x
mov o[vInstanceID.x], r0
ilt r1.x, vInstanceID.x, l0.x
ret_logicalnz r1.x
add o[vInstanceID.x], r0, l0.z
endphase
hs_fork_phase 6
dcl_output_edge_tessfactor o6.x
dcl_output_edge_tessfactor o7.x
dcl_output_edge_tessfactor o8.x
dcl_output_edge_tessfactor o9.x
dcl_output_inside_tessfactor o10.x
dcl_output_inside_tessfactor o11.x
itof r0, vInstanceID.x
add o[vInstanceID.x+6].x, r0, vocp[0][0]
endphase
hs_join_phase 8
dcl_output_generic o12
dcl_output_generic o19
itof r0, vInstanceID.x
add o[vInstanceID.x+12], r0, l0.w
endphase
hs_join_phase 8
dcl_output_generic o20
dcl_output_generic o27
inegate r1.x, vInstanceID.x
iadd r1.x, r1.x, l0.y
mov o[vInstanceID.x+20], vpc[r1.x+12]
endphase
end
)",
                                      R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
ftoi r1.x, vDomain.x
mov o0, vpc[r1.x]
mov o1, vpc[r1.x+20]
end
)",
                                      client);
  Floats vertices;
  for (uint32_t i = 0; i < 12 * kPatches; ++i) vertices.push_back(static_cast<float>(1 + i % 13));
  pipeline.vertexShader().bindVertices(0, vertices.data());
  std::vector<wave::TessellationPipeline::Point> points;
  for (uint32_t i = 0; i < kJoined * kPatches; ++i)
    points.push_back({i / kJoined, static_cast<float>(i % kJoined), 0});
  pipeline.run(kPatches, points);
  ASSERT_EQ(pipeline.factors.size(), kInstances * kPatches);
  for (uint32_t i = 0; i < kInstances * kPatches; ++i)
    EXPECT_EQ(pipeline.factors[i], static_cast<float>(i % kInstances) + vertices[12 * (i / kInstances)]) << i;
  for (uint32_t i = 0; i < points.size(); ++i) {
    const uint32_t n = i % kJoined;
    if (n < kInstances) {
      EXPECT_EQ(pipeline.results[i].position[1], static_cast<float>(n < 3 ? n : 10 + n)) << i;
    }
    EXPECT_EQ(pipeline.results[i].generic(1)[2], static_cast<float>(107 - n)) << i;
  }
}

// Patches whose first factor is 0 have no points, but the chip may ask for some.
TEST_P(KivilTessellation, EmptyPatchesAreLeftOut) {
  constexpr uint32_t kPatches = 20, kIds = 30000;
  const Way& way = GetParam();
  wave::ShaderClient client;
  client.chip = way.chip;
  client.options = {SCOption_TRAVO_SPI_NULL_WAVE_WORKAROUND_BUG335260,
                    SCOption_MARBQUEN_SINGLE_VGT_PRIMID_WORKAROUND};
  client.adjust = [&](SCClientCompileState& state) { state.stageFlags |= way.stageFlags; };
  wave::TessellationPipeline pipeline(kPoints, kHull, R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
itof r0, vPrimIndex.x
mov o0.xy, vicp[0][0]
mov o1, r0
end
)",
                                      client);
  Floats vertices;
  for (uint32_t i = 0; i < 12 * kPatches; ++i) vertices.push_back(static_cast<float>(i % 13));
  pipeline.vertexShader().bindVertices(0, vertices.data());
  pipeline.numbersBegin = kIds;
  std::vector<wave::TessellationPipeline::Point> points;
  for (uint32_t p = 0; p < kPatches; ++p) {
    pipeline.numbers.push_back(700 + 3 * p);
    points.push_back({p, 0, 0});
  }
  pipeline.run(kPatches, points);
  uint32_t empty = 0;
  for (uint32_t p = 0; p < kPatches; ++p) {
    const Vec4& position = pipeline.results[p].position;
    const bool isEmpty = pipeline.factors[6 * p] == 0;
    empty += isEmpty;
    for (uint32_t c = 0; c < 4; ++c) {
      EXPECT_EQ(std::isnan(position[c]), isEmpty) << "patch " << p << ", channel " << c;
      if (isEmpty) continue;
      const float expected = c < 2 ? vertices[12 * p + c] : c == 3 ? 1.0f : 0.0f;
      EXPECT_EQ(position[c], expected) << "patch " << p << ", channel " << c;
      EXPECT_EQ(pipeline.results[p].generic(1)[c], static_cast<float>(700 + 3 * p)) << "patch " << p;
    }
  }
  EXPECT_EQ(empty, 2u);
}

// A geometry program behind it finds the primitive's number among the outputs.
TEST(KivilTessellations, GeometryProgramsAreToldTheNumber) {
  const auto outputsOf = [](const std::vector<SCOption>& options) {
    wave::ShaderClient client;
    client.options = options;
    client.adjust = [](SCClientCompileState& state) {
      state.hwShaderStage = SCHW_EXPORT;
      state.lsHsConstBufferId = 13;
    };
    const _SC_PD_HWSHADER_VS record = wave::Shader(kDomain, client).vertexRecord;
    return std::vector<uint32_t>{record.exportVertexSize, record.outputCount};
  };
  const std::vector<uint32_t> without = outputsOf({}),
                              with = outputsOf({SCOption_MARBQUEN_GS_PRIMID_WORKAROUND});
  EXPECT_EQ(with, (std::vector<uint32_t>{without[0] + 4, without[1] + 1}));
}

// The sizes of patches lie side by side, and are loaded together before the first of them is read.
TEST(KivilTessellations, SizesAreLoadedBeforeTheirReaders) {
  const std::string code =
      wave::Shader("il_ds_2_0\nadd o1, vpc[1].xxxx, vicp[2][0]\nend\n", wave::ShaderClient{}).disassembly();
  EXPECT_LT(code.rfind("s_buffer_load"), code.find("v_mul")) << code;
}

TEST(KivilTessellations, NumbersOfVerticesAreNoInputOfDomainPrograms) {
  EXPECT_THROW(
      wave::Shader("il_ds_2_0\ndcl_output_position o0\nmov o0, vIndex2\nend\n", wave::ShaderClient{}),
      std::runtime_error);
}

// No executor runs Quor's code, but the library can list it.
TEST(KivilTessellations, CompileForQuor) {
  for (const uint32_t flags : {0u, kEither, kOutside}) {
    wave::ShaderClient client;
    client.instructionSet = E_SC_INSTRUCTION_SET_QUOR;
    client.adjust = [flags](SCClientCompileState& state) { state.stageFlags |= flags; };
    wave::TessellationPipeline pipeline(kPoints, kHull, kDomain, client);
    for (const wave::Shader* shader :
         {&pipeline.vertexShader(), &pipeline.hullShader(), &pipeline.domainShader()}) {
      const std::string code = shader->disassembly();
      EXPECT_NE(code.find("s_endpgm"), std::string::npos);
      EXPECT_EQ(code.find("rror"), std::string::npos) << code;
    }
  }
}

std::vector<Way> Ways() {
  std::vector<Way> ways;
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel})
    for (const auto& [name, flags] :
         {std::pair{"Group", 0u}, std::pair{"Either", kEither}, std::pair{"Outside", kOutside}})
      ways.push_back({chip, name, flags});
  return ways;
}
INSTANTIATE_TEST_SUITE_P(Chips, KivilTessellation, testing::ValuesIn(Ways()), [](const auto& info) {
  return std::string(wave::nameOf(info.param.chip)) + info.param.memory;
});

}  // namespace
}  // namespace ilc
