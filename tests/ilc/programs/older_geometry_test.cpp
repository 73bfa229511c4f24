// Chains of a vertex program, a geometry program and its copy shader on the chips before the PD family.
#include <gtest/gtest.h>

#include "support/bytes.h"
#include "wave/runtime_older_stages.h"

namespace ilc {
namespace {

class OlderGeometry : public testing::TestWithParam<sc::TargetChip> {};

// Of triangle t, t % 4 + 1 lines are made, each from one of its corners. The last one would be too many.
TEST_P(OlderGeometry, VerticesAreMadeInLoops) {
  constexpr uint32_t kTriangles = 70, kMost = 7;
  wave::OlderGeometryPipeline pipeline(R"(il_vs_2_0
dcl_input_generic v0
dcl_output_position o0
dcl_output_generic o1
mov o0, v0
add o1, v0.wzyx, v0
end
)",
                                       R"(il_gs_2_0
dcl_input_primitive_triangle
dcl_output_topology_line_strip
dcl_max_output_vertex_count(7)
dcl_output_position o0
dcl_output_generic o2
dcl_output_viewport_array_index o3
dcl_literal l0, 0, 1, 3, 0x3F800000
iand r1.x, vPrimIndex.x, l0.z
mov r0.x, l0.x
whileloop
  ilt r0.y, r1.x, r0.x
  break_logicalnz r0.y
  umod r0.z, r0.x, l0.z
  mov o0, v[r0.z][0]
  mov o2, v[2][1]
  mov o3.x, r0.x
  emit
  add o0, v[r0.z][0], l0.wwww
  itof r2, r0.x
  mov o2.w, r2.x
  emitcut
  iadd r0.x, r0.x, l0.y
endloop
end
)",
                                       {GetParam()});
  for (const wave::OlderShader* shader : {&pipeline.vertexShader(), &pipeline.geometryShader()})
    EXPECT_EQ(shader->disassembly().find("ERROR"), std::string::npos) << shader->disassembly();
  std::vector<float> vertices;
  for (uint32_t i = 0; i < 12 * kTriangles; ++i) vertices.push_back(static_cast<float>(i % 23) - 5);
  pipeline.vertexShader().bindVertices(0, vertices.data());
  pipeline.run(3 * kTriangles, 3);
  size_t strip = 0;
  for (uint32_t t = 0; t < kTriangles; ++t) {
    for (uint32_t n = 0; n <= t % 4; ++n) {
      ASSERT_LT(strip, pipeline.strips.size());
      std::vector<wave::RasterVertex>& line = pipeline.strips[strip++];
      ASSERT_EQ(line.size(), 2 * n + 2 <= kMost ? 2u : 1u) << "triangle " << t;
      const float *corner = &vertices[12 * t + 4 * (n % 3)], *last = &vertices[12 * t + 8];
      for (uint32_t v = 0; v < line.size(); ++v) {
        SCOPED_TRACE("triangle " + std::to_string(t) + ", line " + std::to_string(n) + ", vertex " + std::to_string(v));
        EXPECT_EQ(kcl::loadAs<uint32_t>(&line[v][1][3]), n);  // the viewport
        EXPECT_EQ(line[v][32][0], line[v][1][3]);
        for (uint32_t c = 0; c < 4; ++c) {
          EXPECT_EQ(line[v][0][c], corner[c] + static_cast<float>(v));
          EXPECT_EQ(line[v][33][c], v == 1 && c == 3 ? static_cast<float>(n) : last[c] + last[3 - c]);
        }
      }
    }
  }
  EXPECT_EQ(strip, pipeline.strips.size());
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderGeometry,
                         testing::Values(sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& info) { return std::string(sc::FactsOf(info.param).name); });

}  // namespace
}  // namespace ilc
