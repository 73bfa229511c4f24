// Chains of a vertex, a hull and a domain program on Marb and Quen.
#include <gtest/gtest.h>

#include "wave/runtime_older_stages.h"

namespace ilc {
namespace {

class OlderTessellation : public testing::TestWithParam<sc::TargetChip> {};

// Of three points a hull program makes four, and of these the factors.
TEST_P(OlderTessellation, PatchesArePassedOn) {
  constexpr uint32_t kPatches = 13;
  wave::OlderTessellationPipeline pipeline(R"(il_vs_2_0
dcl_input_generic v0
dcl_output_position o0
dcl_output_generic o1.xyw
mov o0, v0
add o1.xyw, v0.wzyx, v0
end
)",
                                           R"(il_hs_2_0
dcl_num_icp3
dcl_num_ocp4
dcl_ts_domain_quad
dcl_ts_partition_integer
dcl_ts_output_primitive_line
dcl_literal l0, 3, 1, 0, 0
hs_cp_phase
dcl_output_generic o0
umod r0.x, vOutputControlPointID.x, l0.x
add o0, vicp[r0.x][0], vicp[2][1].xyxw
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
mov o[vInstanceID.x].x, r0.x
endphase
end
)",
                                           R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
mul r0, vicp[0][0], vDomain.xxxx
mad o0, vicp[3][0], vDomain.yyyy, r0
add o1, vpc4.xxxx, vicp[1][0]
end
)",
                                           {GetParam()});
  for (const wave::OlderShader* shader : {&pipeline.vertexShader(), &pipeline.hullShader(), &pipeline.domainShader()})
    EXPECT_EQ(shader->disassembly().find("ERROR"), std::string::npos) << shader->disassembly();
  std::vector<float> vertices;
  for (uint32_t i = 0; i < 12 * kPatches; ++i) vertices.push_back(static_cast<float>(i % 13));
  std::vector<wave::TessellationPipeline::Point> points;
  for (uint32_t i = 0; i < 100; ++i)
    points.push_back({i % kPatches, static_cast<float>(i) / 4, static_cast<float>(i % 7)});
  pipeline.vertexShader().bindVertices(0, vertices.data());
  pipeline.run(kPatches, points);

  const auto pointOf = [&](uint32_t patch, uint32_t n, uint32_t c) {
    const float *own = &vertices[12 * patch + 4 * (n % 3)], *last = &vertices[12 * patch + 8];
    const uint32_t from = c == 2 ? 0 : c;
    return own[c] + last[from] + last[3 - from];
  };
  const auto factorOf = [&](uint32_t patch, uint32_t n) {
    return static_cast<float>(n) + pointOf(patch, n % 3 + 1, 0);
  };
  ASSERT_EQ(pipeline.factors.size(), 6 * kPatches);
  for (uint32_t i = 0; i < 6 * kPatches; ++i) EXPECT_EQ(pipeline.factors[i], factorOf(i / 6, i % 6)) << i;
  for (uint32_t i = 0; i < points.size(); ++i)
    for (uint32_t c = 0; c < 4; ++c) {
      const uint32_t patch = points[i].patch;
      EXPECT_EQ(pipeline.results[i][0][c], pointOf(patch, 0, c) * points[i].u + pointOf(patch, 3, c) * points[i].v);
      EXPECT_EQ(pipeline.results[i][32][c], factorOf(patch, 4) + pointOf(patch, 1, c)) << i;
    }
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderTessellation, testing::Values(sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& info) { return std::string(sc::FactsOf(info.param).name); });

}  // namespace
}  // namespace ilc
