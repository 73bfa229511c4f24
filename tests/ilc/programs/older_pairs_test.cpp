// Vertex programs of the older chips that another program goes on with.
#include <gtest/gtest.h>

#include "wave/runtime_older_shader.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;
using wave::OlderShaderClient;

class OlderPairs : public testing::TestWithParam<sc::TargetChip> {
 protected:
  OlderPairs() { client_.chip = GetParam(); }

  OlderShaderClient client_;
};

const std::string kGeometry = R"(il_gs_2_0
dcl_output_topology_triangle_strip
dcl_output_position o0
dcl_output_generic o1
dcl_literal l0, 0x40000000, 0x40400000, 0x40800000, 0x40A00000
)";

// Each program asks for its own under the same numbers, and the client says where they lie. Both have a
// buffer in the program, and an array.
TEST_P(OlderPairs, HaveResourcesOfTheirOwn) {
  const auto withReads = [](const std::string& head, const std::string& constants, const std::string& body) {
    return head + R"(dcl_cb cb0[1]
dcl_raw_srv_id(0)
dcl_resource_id(1)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_literal l9, 0, 1, 0x3FA00000, 0x3F000000
)" + constants +
           R"(
srv_raw_load_id(0) r1.x, l9.x
mov r1.y, cb0[0].x
sample_l_id(1)_sampler(0) r2, l9.zwxx, l9.x
mov r1.z, r2.x
ftoi r3.x, cb0[0].y
mov r4, icb[r3.x]
mov x0[r3.x], r4
mov r1.w, x0[r3.x].x
)" + body;
  };
  const std::string first =
      withReads("il_vs_2_0\ndcl_output_position o0\ndcl_output_generic o1\n",
                "dcl_indexed_temp_array x0[3]\ndcl_immed_cbcount = 8\n0 0 0 0\n1092616192 0 0 0\n",
                "mov o0, r1\nmov o1, r1\nend\n");
  const std::string second =
      withReads("il_vs_2_0\ndcl_input_generic v1\ndcl_output_position o0\ndcl_output_generic o1\n",
                "dcl_indexed_temp_array x0[2]\ndcl_immed_cbcount = 8\n0 0 0 0\n1094713344 0 0 0\n",
                "mov o0, v1\nmov o1, r1\nend\n");
  const struct {
    uint32_t flags;
    OlderShaderClient::Starts first, second;
    Floats expected[2];
  } kCases[] = {
      {0, {}, {3, 2, 4}, {{100, 200, 1, 10}, {100, 200, 1, 12}}},
      {0, {3, 2, 4}, {}, {{103, 204, 2, 10}, {103, 204, 2, 12}}},
      {1 << 1, {}, {3, 2, 4}, {{100, 200, 1, 10}, {103, 204, 2, 12}}},
      {1 << 2, {3, 0, 0}, {0, 2, 4}, {{103, 200, 1, 10}, {100, 204, 2, 12}}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    client_.second = second;
    client_.mergeFlags = test.flags;
    client_.firstStarts = test.first;
    client_.secondStarts = test.second;
    wave::OlderShader shader(first, client_);
    float words[] = {100, 103}, constants[][4] = {{200, 1, 0, 0}, {204, 1, 0, 0}};
    Floats texels = {1, 0, 0, 0, 2, 0, 0, 0}, results[2] = {Floats(4), Floats(4)};
    for (uint32_t i = 0; i < 2; ++i) {
      shader.bind(IMM_RESOURCE, 3 * i, &words[i], 4);
      shader.bind(IMM_CONST_BUFFER, 4 * i, constants[i], 16);
      shader.bindImage(IMM_RESOURCE, 1 + 3 * i, {wave::ImageType::Plane, {2, 1}}, texels.data());
      shader.bindExport(32 * i, results[i].data());
    }
    shader.bindSampler(0, {wave::Addressing::Repeat, wave::Filter::Nearest, true});
    shader.bindSampler(2, {wave::Addressing::Edge, wave::Filter::Nearest, true});
    shader.run({1});
    for (int i = 0; i < 2; ++i) EXPECT_EQ(results[i], test.expected[i]) << "program " << i;
  }
  client_.firstStarts.samplers = 31;
  EXPECT_NO_THROW(wave::OlderShader(first, client_));
  for (const OlderShaderClient::Starts starts :
       {OlderShaderClient::Starts{0, 32, 0}, {~0u, 0, 0}, {0, 0, 1u << 31}}) {
    client_.firstStarts = starts;
    EXPECT_THROW(wave::OlderShader(first, client_), std::runtime_error);
  }
}

// The program runs for each corner of a point's square. Here each of four vertices is another one's.
TEST_P(OlderPairs, MakeFourCornersOfAPoint) {
  const char* const first = R"(il_vs_2_0
dcl_input_generic v0
dcl_output_position o0
dcl_output_generic o3
mov o0, v0
mov o3, v0.wzyx
end
)";
  const std::string head = kGeometry + "dcl_input_primitive_point\ndcl_max_output_vertex_count(4)\n";
  const auto vertex = [](const std::string& factor) {
    return "mul o0, v[0][0], " + factor + "\nmul o1, v[0][3], " + factor + "\nemit\n";
  };
  const std::string loop = R"(dcl_literal l1, 0x3F800000, 0, 0, 0
mov r1.x, l0.x
whileloop
  ge r2.x, r1.x, l0.w
  break_logicalnz r2.x
)";
  const struct {
    std::string body;
    Floats factors;  // by corners
  } kCases[] = {
      {vertex("l0.x") + vertex("l0.y") + vertex("l0.z") + vertex("l0.w") + "cut\n", {4, 2, 3, 5}},
      {loop + vertex("r1.x") + "add r1.x, r1.x, l1.x\nendloop\n", {4, 2, 3, 2}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.body);
    client_.second = head + test.body + "end\n";
    client_.mergeFlags = 1 << 3;
    wave::OlderShader shader(first, client_);
    Floats inputs(16), positions(16), parameters(16);
    for (uint32_t i = 0; i < 16; ++i) inputs[i] = static_cast<float>(i + 1);
    shader.bindVertices(0, inputs.data());
    shader.bindExport(0, positions.data());
    shader.bindExport(32, parameters.data());
    shader.run({4});
    for (uint32_t i = 0; i < 16; ++i) {
      EXPECT_EQ(positions[i], inputs[i] * test.factors[i / 4]) << i;
      EXPECT_EQ(parameters[i], inputs[i ^ 3] * test.factors[i / 4]) << i;
    }
  }
}

// The client knows which reads want the vertex that they name: these are the first four.
TEST_P(OlderPairs, ReadOtherVerticesOfATriangle) {
  const char* const first = R"(il_vs_2_0
dcl_input_generic v0
dcl_input_generic v4
dcl_output_position o0
dcl_output_generic o3
dcl_literal l0, 0x40000000, 0, 0, 0
mov r0, v0
lt r1.x, v0.x, v4.x
if_logicalnz r1.x
  mul r0, v0, l0.x
endif
mov o0, v0
add o3, r0, v4
end
)";
  client_.second = kGeometry + R"(dcl_input_primitive_triangle
dcl_max_output_vertex_count(3)
sub r0, v[1][0], v[0][0]
sub r1, v[2][3], v[1][3]
mul r0, r0, r1
mov o0, v[0][0]
add o1, v[0][3], r0
emit
mov o0, v[1][0]
add o1, v[1][3], r0
emit
mov o0, v[2][0]
add o1, v[2][3], r0
emit
end
)";
  client_.mergeFlags = 1 << 2;
  client_.foreignReads = 0xF;
  wave::OlderShader shader(first, client_);
  constexpr uint32_t kVertices = 12;
  Floats inputs[2], positions(4 * kVertices), parameters(4 * kVertices);
  for (uint32_t i = 0; i < 4 * kVertices; ++i) {
    inputs[0].push_back(static_cast<float>(i * 5 % 11));
    inputs[1].push_back(static_cast<float>(i * 3 % 7));
  }
  for (uint32_t n = 0; n < 2; ++n) shader.bindVertices(4 * n, inputs[n].data());
  shader.bindExport(0, positions.data());
  shader.bindExport(32, parameters.data());
  shader.run({kVertices});
  const auto output = [&](uint32_t vertex, uint32_t c) {
    const bool isDoubled = inputs[0][4 * vertex] < inputs[1][4 * vertex];
    return (isDoubled ? 2 : 1) * inputs[0][4 * vertex + c] + inputs[1][4 * vertex + c];
  };
  for (uint32_t v = 0; v < kVertices; ++v)
    for (uint32_t c = 0; c < 4; ++c) {
      const uint32_t corner = v / 3 * 3;
      EXPECT_EQ(positions[4 * v + c], inputs[0][4 * v + c]);
      EXPECT_EQ(parameters[4 * v + c],
                output(v, c) + (inputs[0][4 * corner + 4 + c] - inputs[0][4 * corner + c]) *
                                   (output(corner + 2, c) - output(corner + 1, c)))
          << "vertex " << v << ", channel " << c;
    }
  client_.mergeFlags = 1 << 1;
  EXPECT_THROW(wave::OlderShader(first, client_), std::runtime_error) << "each is by itself";
}

// Each lane takes its own output of the first program.
TEST_P(OlderPairs, ReachInputsByAnIndex) {
  const char* const first = R"(il_vs_2_0
dcl_input_generic v0
dcl_input_vertexid v1
dcl_output_position o0
dcl_output_generic o1
dcl_output_generic o2
dcl_literal l0, 1, 0, 0, 0
mov o0, v0
add o1, v0, v0
iand r0, v1.x, l0.x
mov o2, r0
end
)";
  const std::string seconds[] = {
      "il_vs_2_0\ndcl_output_position o0\ndcl_output_generic o1\n"
      "mov r1, v2\nmov o0, v[r1.x]\nmov o1, v[r1.x+0].wzyx\nend\n",
      kGeometry +
          "dcl_input_primitive_point\ndcl_max_output_vertex_count(1)\n"
          "mov r1, v[0][2]\nmov o0, v[0][r1.x]\nmov o1, v[0][r1.x+0].wzyx\nemit\nend\n"};
  for (const std::string& second : seconds) {
    client_.second = second;
    wave::OlderShader shader(first, client_);
    constexpr uint32_t kVertices = 6;
    Floats inputs(4 * kVertices), positions(4 * kVertices), parameters(4 * kVertices);
    for (uint32_t i = 0; i < inputs.size(); ++i) inputs[i] = static_cast<float>(i + 1);
    shader.bindVertices(0, inputs.data());
    shader.bindExport(0, positions.data());
    shader.bindExport(32, parameters.data());
    shader.run({kVertices});
    for (uint32_t i = 0; i < inputs.size(); ++i) {
      const float factor = i / 4 % 2 ? 2 : 1;
      EXPECT_EQ(positions[i], factor * inputs[i]) << i;
      EXPECT_EQ(parameters[i], factor * inputs[i ^ 3]) << i;
    }
  }
}

// A triangle's vertices may each be made of one, which the client has to say. Otherwise they would be lost.
TEST_P(OlderPairs, LoseNoVertices) {
  const char* const first = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n";
  const std::string emitEach = "mov o0, v[0][0]\nemit\nmov o0, v[1][0]\nemit\nmov o0, v[2][0]\nemit\nend\n";
  const std::string sum = "add o0, v[0][0], v[1][0]\nemit\nend\n";
  const struct {
    const char* what;
    std::string primitive, body;
    uint32_t flags, foreignReads;
    bool works;
  } kCases[] = {
      {"each by itself", "triangle", emitEach, 1 << 1, 0, true},
      {"nobody says so", "triangle", emitEach, 0, 0, false},
      {"two of one", "point", "mov o0, v[0][0]\nemit\nemit\nend\n", 0, 0, false},
      {"one of three", "triangle", sum, 0, 0, false},
      {"one and a neighbour", "triangle", sum, 1 << 1, 2, false},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.what);
    client_.second = kGeometry + "dcl_input_primitive_" + test.primitive +
                     "\ndcl_max_output_vertex_count(3)\n" + test.body;
    client_.mergeFlags = test.flags;
    client_.foreignReads = test.foreignReads;
    if (test.works)
      EXPECT_NO_THROW(wave::OlderShader(first, client_));
    else
      EXPECT_THROW(wave::OlderShader(first, client_), std::runtime_error);
  }
}

// The client gets its word back from a geometry program that stands alone.
TEST_P(OlderPairs, TellWhichReadsWereForeign) {
  if (sc::FactsOf(GetParam()).generation >= sc::SCGEN_MARB) GTEST_SKIP() << "the record has no place for it";
  client_.foreignReads = 5;
  const wave::OlderShader shader(
      kGeometry + "dcl_input_primitive_point\ndcl_max_output_vertex_count(1)\nmov o0, v[0][0]\nemit\nend\n",
      client_);
  EXPECT_EQ(shader.records.dovrGeometry.MergeFlags, 0u);
  EXPECT_EQ(shader.records.dovrGeometry.MergeFetchFlags, 5u);
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderPairs,
                         testing::Values(sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW,
                                         sc::SCCHIP_ZINDAR),
                         [](const auto& info) { return std::string(sc::FactsOf(info.param).name); });

}  // namespace
}  // namespace ilc
