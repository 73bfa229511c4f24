// Chains of a vertex, a hull and a domain program on Marb and Quen.
#include <gtest/gtest.h>

#include "../listing.h"
#include "support/bytes.h"
#include "vertices.h"
#include "wave/runtime_older_stages.h"

namespace ilc {
namespace {

class OlderTessellation : public testing::TestWithParam<sc::TargetChip> {};

// The results go to the rasterizer or to a geometry program. On Quen patches can leave the chip.
TEST_P(OlderTessellation, PatchesArePassedOn) {
  enum Way { ToRasterizer, ToGeometry, Near, Far };
  for (const Way way : {ToRasterizer, ToGeometry, Near, Far}) {
    if (way >= Near && GetParam() != sc::SCCHIP_ZINDAR) continue;
    const bool mode = way == ToGeometry;
    constexpr uint32_t kPatches = 13;
    wave::OlderShaderClient client = {GetParam()};
    client.domainExportMode = mode;
    if (mode) client.options = {SCOption_MARBQUEN_GS_PRIMID_WORKAROUND};
    if (way == Far) client.options = {SCOption_KEEP_CALLS};
    client.hsMode = way >= Near;
    wave::OlderTessellationPipeline pipeline(kPoints, kHull, kDomain, client);
    for (const wave::OlderShader* shader :
         {&pipeline.vertexShader(), &pipeline.hullShader(), &pipeline.domainShader()})
      EXPECT_EQ(ErrorsIn(shader->disassembly()), "") << shader->disassembly();
    std::vector<float> vertices;
    for (uint32_t i = 0; i < 12 * kPatches; ++i) vertices.push_back(static_cast<float>(i % 13));
    std::vector<wave::TessellationPipeline::Point> points;
    for (uint32_t i = 0; i < 100; ++i)
      points.push_back({i % kPatches, static_cast<float>(i) / 4, static_cast<float>(i % 7)});
    pipeline.vertexShader().bindVertices(0, vertices.data());
    pipeline.threshold = way == Far ? 10.0f : 1e6f;
    pipeline.run(kPatches, points);
    EXPECT_EQ(pipeline.liesOutside, way == Far);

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
    const auto idSlot = static_cast<uint32_t>(pipeline.domainShader().records.vertex.u32PrimIdExportSlot);
    EXPECT_EQ(idSlot, mode ? 2u : 0u);
    for (uint32_t i = 0; i < points.size(); ++i)
      for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t patch = points[i].patch;
        if (mode) {
          EXPECT_EQ(pipeline.left[i].at(4 * idSlot + c), wave::kFirstPrimitive + patch);
        }
        const float position =
            mode ? kcl::loadAs<float>(&pipeline.left[i].at(c)) : pipeline.results[i].position[c];
        const float parameter =
            mode ? kcl::loadAs<float>(&pipeline.left[i].at(4 + c)) : pipeline.results[i].generic(1)[c];
        EXPECT_EQ(position, pointOf(patch, 0, c) * points[i].u + pointOf(patch, 3, c) * points[i].v);
        EXPECT_EQ(parameter, factorOf(patch, 4) + pointOf(patch, 1, c)) << i;
      }
  }
}

// The chip wants the factors of small patches in another order.
TEST_P(OlderTessellation, FactorsOfSmallPatchesComeTogether) {
  constexpr uint32_t kPatches = 7;
  wave::OlderTessellationPipeline pipeline(kPoints, R"(il_hs_2_0
dcl_num_icp1
dcl_num_ocp2
dcl_ts_domain_tri
dcl_ts_partition_integer
dcl_ts_output_primitive_triangle_cw
hs_cp_phase
dcl_output_generic o0
mov o0, vicp[0][0]
endphase
hs_fork_phase 1
dcl_output_edge_tessfactor o0.x
dcl_output_edge_tessfactor o1.x
dcl_output_edge_tessfactor o2.x
dcl_output_inside_tessfactor o3.x
mov r0, vocp[1][0]
mov o0.x, r0.x
mov o1.x, r0.y
mov o2.x, r0.z
mov o3.x, r0.w
endphase
end
)",
                                           "il_ds_2_0\ndcl_output_position o0\nmov o0, vicp[0][0]\nend\n",
                                           {GetParam()});
  std::vector<float> vertices;
  for (uint32_t i = 0; i < 4 * kPatches; ++i) vertices.push_back(static_cast<float>(i));
  pipeline.vertexShader().bindVertices(0, vertices.data());
  pipeline.run(kPatches, {{0, 0, 0}});
  EXPECT_EQ(pipeline.factors, vertices);
}

// The vertices know the numbers of their patches, or the hull program cuts down what the chip tells.
TEST_P(OlderTessellation, PrimitivesKeepTheirNumbers) {
  constexpr uint32_t kPatches = 11, kFirstPatch = 7, kIds = 20000, kDivisor = 104, kIndexBuffer = 20;
  enum Way { ByChip, ByVertices, ByIndices, ByHull };
  for (const Way way : {ByChip, ByVertices, ByIndices, ByHull}) {
    SCOPED_TRACE(way);
    if ((way == ByVertices || way == ByIndices) && GetParam() != sc::SCCHIP_ZINDAR) continue;
    wave::OlderShaderClient client = {GetParam()};
    if (way == ByHull) client.options = {SCOption_MARBQUEN_SINGLE_VGT_PRIMID_WORKAROUND};
    if (way == ByVertices || way == ByIndices) client.options = {SCOption_QUEN_DUAL_VGT_PRIMID_WORKAROUND};
    if (way == ByIndices) client.indexBuffer = kIndexBuffer;
    wave::OlderTessellationPipeline pipeline(kPoints, R"(il_hs_2_0
dcl_num_icp3
dcl_num_ocp1
dcl_ts_domain_isoline
dcl_ts_partition_integer
dcl_ts_output_primitive_line
hs_cp_phase
dcl_output_generic o0
itof r0, vPrimIndex.x
add o0, vicp[2][0], r0
endphase
hs_fork_phase 1
dcl_output_edge_tessfactor o0.x
dcl_output_edge_tessfactor o1.x
mov r0, vocp[0][0]
mov o0.x, r0.x
mov o1.x, r0.y
endphase
end
)",
                                             R"(il_ds_2_0
dcl_output_position o0
dcl_output_generic o1
itof r0, vPrimIndex.x
mov o0, vicp[0][0]
mov o1, r0
end
)",
                                             client);
    for (const wave::OlderShader* shader :
         {&pipeline.vertexShader(), &pipeline.hullShader(), &pipeline.domainShader()})
      EXPECT_EQ(ErrorsIn(shader->disassembly()), "") << shader->disassembly();
    std::vector<float> vertices;
    for (uint32_t i = 0; i < 12 * (kPatches + kFirstPatch); ++i)
      vertices.push_back(static_cast<float>(i % 29));
    pipeline.vertexShader().bindVertices(0, vertices.data());
    pipeline.firstVertex = 3 * kFirstPatch;
    pipeline.primitiveIds = {kIds, 8, 3, kDivisor};
    // The last vertex has no index.
    constexpr uint32_t kBegin = 5;
    std::vector<uint32_t> indices(kBegin + 3 * (kPatches + kFirstPatch));
    const auto indexOf = [&](uint32_t vertex) { return way != ByIndices ? vertex : vertex * 5 % 48; };
    for (uint32_t i = kBegin; i < indices.size(); ++i) indices[i] = indexOf(i - kBegin);
    if (way == ByIndices) {
      pipeline.vertexShader().bind(IMM_RESOURCE, kIndexBuffer, indices.data(), 4 * indices.size());
      pipeline.indices = {1, kBegin, static_cast<uint32_t>(indices.size()) - 1, 0};
    }
    std::vector<wave::TessellationPipeline::Point> points;
    for (uint32_t i = 0; i < kPatches; ++i) points.push_back({i, 0, 0});
    pipeline.run(kPatches, points);
    for (uint32_t p = 0; p < kPatches; ++p) {
      const uint32_t told = wave::kFirstPrimitive + p;
      const auto id = static_cast<float>(way == ByChip   ? told
                                         : way == ByHull ? told % kDivisor
                                                         : kFirstPatch + p);
      const uint32_t last = 3 * (kFirstPatch + p) + 2;
      const uint32_t vertex = way == ByIndices && p == kPatches - 1 ? 0 : indexOf(last);
      for (uint32_t c = 0; c < 4; ++c) {
        EXPECT_EQ(pipeline.results[p].position[c], vertices[4 * vertex + c] + id) << "patch " << p;
        EXPECT_EQ(pipeline.results[p].generic(1)[c], id) << "patch " << p;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderTessellation, testing::Values(sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& info) { return std::string(sc::FactsOf(info.param).name); });

}  // namespace
}  // namespace ilc
