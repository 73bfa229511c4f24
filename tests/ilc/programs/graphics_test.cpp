// Vertex and pixel programs, on each chip.
#include <gtest/gtest.h>

#include <cmath>

#include "wave/runtime_shader.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;

class KivilGraphics : public testing::TestWithParam<wave::Chip> {
 protected:
  const wave::ShaderClient client_ = {GetParam()};
};

// ---- pixels ----

constexpr uint32_t kWidth = 13, kHeight = 7;
constexpr float kBefore = -9;  // in targets

// Inputs 0 to 2 at the corners (0,0), (kWidth,0) and (0,kHeight).
const Floats kCorners[] = {{1, 2, 3, 4, 14, 2, 29, 4, 1, 9, 3, 60},
                           {5, 6, 7, 8, 1, 1, 1, 1, 2, 2, 2, 2},
                           {0, 0, 1, 1, 26, 0, 1, 1, 0, 14, 1, 1}};

struct Pixel {
  uint32_t x, y;
  // Input n there, or elsewhere in the pixel.
  float Input(int n, int c, float inX = 0.5f, float inY = 0.5f) const {
    const Floats& at = kCorners[n];
    const auto channel = static_cast<size_t>(c);
    return at[channel] + (at[4 + channel] - at[channel]) * (static_cast<float>(x) + inX) / kWidth +
           (at[8 + channel] - at[channel]) * (static_cast<float>(y) + inY) / kHeight;
  }
};

const std::string kInputs = R"(il_ps_2_0
dcl_input_generic_interp(linear) v0
dcl_input_generic_interp(constant) v1
dcl_input_generic_interp(linear_centroid) v2
dcl_input_position v3
dcl_output_generic o0
dcl_output_generic o1
dcl_literal l0, 0, 1, 3, 4
)";

// What a program leaves in each of two targets.
std::vector<Floats> Draw(const wave::ShaderClient& client, const std::string& body) {
  std::vector<Floats> targets(2, Floats(4 * kWidth * kHeight, kBefore));
  wave::Shader shader(kInputs + body + "end\n", client);
  shader.centroid = {0.25f, 0.75f};
  for (uint32_t n = 0; n < 3; ++n) shader.bindInput(n, kCorners[n].data());
  for (uint32_t n = 0; n < 2; ++n) shader.bindTarget(n, targets[n].data());
  shader.run({kWidth, kHeight});
  return targets;
}

template <class Expected>
void Compare(const Floats& target, Expected&& expected) {
  for (uint32_t y = 0; y < kHeight; ++y)
    for (uint32_t x = 0; x < kWidth; ++x)
      for (int c = 0; c < 4; ++c)
        ASSERT_NEAR(target[4 * (y * kWidth + x) + static_cast<uint32_t>(c)], expected(Pixel{x, y}, c), 1e-3)
            << "pixel " << x << ", " << y << ", channel " << c;
}

// Also those with pixels of their quad killed or missing have the right derivatives.
TEST_P(KivilGraphics, PixelsHaveInputsAndNeighbours) {
  const std::vector<Floats> targets = Draw(client_, R"(mov r2.x, l0.x
ftoi r6.xy, v3.xy
iand r7.x, r6.y, l0.y
whileloop
  ige r3.x, r2.x, l0.w
  break_logicalnz r3.x
  imul r4.x, r2.x, l0.z
  ieq r5.x, r6.x, r4.x
  iand r5.x, r5.x, r7.x
  discard_logicalnz r5.x
  iadd r2.x, r2.x, l0.y
endloop
dsx r8, v0
add o0, v0, v1
mul o1.xy, r8, v1
add o1.zw, v2.xxxy, r8.zzzw
)");
  const auto isKilled = [](const Pixel& p) { return p.y % 2 == 1 && p.x % 3 == 0 && p.x < 12; };
  Compare(targets[0], [&](const Pixel& p, int c) {
    return isKilled(p) ? kBefore : p.Input(0, c) + kCorners[1][static_cast<size_t>(c)];
  });
  const float slopes[] = {1, 0, 2, 0};
  Compare(targets[1], [&](const Pixel& p, int c) {
    if (isKilled(p)) return kBefore;
    return c < 2 ? slopes[c] * kCorners[1][static_cast<size_t>(c)] : p.Input(2, c - 2, 0.25f, 0.75f) + slopes[c];
  });
}

// What is killed stays so behind the if and the loop, and writes no memory.
TEST_P(KivilGraphics, KilledPixelsStayKilled) {
  std::vector<uint32_t> stored(64 * kHeight);
  Floats target(4 * kWidth * kHeight, kBefore);
  wave::Shader shader(kInputs + R"(dcl_raw_uav_id(0)
dcl_literal l1, 2, 6, 64, 5
ftoi r0.xy, v3.xy
ult r1.x, r0.x, l1.y
if_logicalnz r1.x
  iand r1.x, r0.x, l0.y
  discard_logicalz r1.x
endif
umad r2.x, r0.y, l1.z, r0.x
ishl r2.x, r2.x, l1.x
uav_raw_store_id(0) mem.x, r2.x, l1.w
itof o0, r0.xyxy
end
)",
                      client_);
  shader.bind(IMM_UAV, 0, stored.data(), stored.size() * sizeof(uint32_t));
  shader.bindTarget(0, target.data());
  shader.run({kWidth, kHeight});
  const auto isKilled = [](const Pixel& p) { return p.x < 6 && p.x % 2 == 0; };
  Compare(target, [&](const Pixel& p, int c) {
    return isKilled(p) ? kBefore : static_cast<float>(c % 2 == 0 ? p.x : p.y);
  });
  for (uint32_t i = 0; i < stored.size(); ++i)
    EXPECT_EQ(stored[i], i % 64 < kWidth && !isKilled({i % 64, i / 64}) ? 5u : 0u) << i;
}

// Within an if, too, all of a quad's pixels are there for their neighbours.
TEST_P(KivilGraphics, DerivativesWithinIfs) {
  const std::vector<Floats> targets = Draw(client_, R"(mul r5, v0, v0
ftoi r0.xy, v3.xy
iand r1.x, r0.x, l0.y
mov r2, v1
if_logicalnz r1.x
  dsy_fine r2, r5
  fwidth r3, v0
  add r2, r2, r3
endif
mov o0, r2
mov o1, v2
)");
  Compare(targets[0], [&](const Pixel& p, int c) {
    if (p.x % 2 == 0) return kCorners[1][static_cast<size_t>(c)];
    const uint32_t top = p.y & ~1u;
    const auto square = [&](uint32_t y) { return std::pow(Pixel{p.x, y}.Input(0, c), 2.0f); };
    const float across = p.Input(0, c, 1.5f) - p.Input(0, c), down = p.Input(0, c, 0.5f, 1.5f) - p.Input(0, c);
    return square(top + 1) - square(top) + std::abs(across) + std::abs(down);
  });
}

// ---- vertices ----

TEST_P(KivilGraphics, VerticesHavePositionsDistancesAndParameters) {
  constexpr uint32_t kVertices = 70;
  Floats inputs[2], positions[4], parameters[5];
  for (uint32_t i = 0; i < 4 * kVertices; ++i) {
    inputs[0].push_back(static_cast<float>(i % 11));
    inputs[1].push_back(static_cast<float>(i % 7) / 2);
  }
  wave::Shader shader(R"(il_vs_2_0
dcl_input_generic v0
dcl_input_generic v4
dcl_input_vertexid v2
dcl_input_instanceid v3
dcl_output_position o0
dcl_output_clipdistance o1
dcl_output_clipdistance o2
dcl_output_pointsize o5
dcl_output_generic o3
dcl_literal l0, 0x3F800000, 0x40000000, 0, 0
add o0.xyz, v0, v4
mul o1, v0, l0.y
sub o2.xy, v0, v4
itof r0, v2.x
itof o5.x, v3.x
add o3, v4, r0
end
)",
                      client_);
  shader.instance = 3;
  shader.bindVertices(0, inputs[0].data());
  shader.bindVertices(4, inputs[1].data());
  for (uint32_t n = 0; n < 4; ++n) {
    positions[n].resize(4 * kVertices);
    shader.bindExport(n, positions[n].data());
  }
  for (uint32_t n = 0; n < 5; ++n) {
    parameters[n].resize(4 * kVertices);
    shader.bindExport(32 + n, parameters[n].data());
  }
  shader.run({kVertices});

  EXPECT_EQ(shader.vertexRecord.PA_CL_VS_OUT_CNTL.CLIP_DIST_ENA, 0x3Fu);
  EXPECT_EQ(shader.vertexRecord.PA_CL_VS_OUT_CNTL.USE_VTX_POINT_SIZE, 1u);
  EXPECT_EQ(shader.vertexRecord.SPI_SHADER_POS_FORMAT, 0x4444u);
  uint32_t place = 5;
  for (uint32_t n = 0; n < shader.vertexRecord.outputCount; ++n) {
    const SCShaderOutput& output = shader.vertexRecord.outputs[n];
    if (output.usage == SCUSAGE_GENERIC && output.usageIndex == 3) place = output.parameter;
  }
  ASSERT_LT(place, 5u);
  for (uint32_t i = 0; i < 4 * kVertices; ++i) {
    const float a = inputs[0][i], b = inputs[1][i];
    const uint32_t channel = i % 4;
    EXPECT_EQ(positions[0][i], channel < 3 ? a + b : 1) << i;
    EXPECT_EQ(positions[1][i], channel == 0 ? 3 : 0) << i;
    EXPECT_EQ(positions[2][i], 2 * a) << i;
    EXPECT_EQ(positions[3][i], channel < 2 ? a - b : 0) << i;
    EXPECT_EQ(parameters[place][i], b + static_cast<float>(i / 4)) << i;
  }
}

// ---- limits ----

std::string Repeated(int count, const char* declaration, const char* instruction) {
  std::string declarations, instructions;
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(i);
    declarations += declaration + number + "\n";
    instructions += instruction + number + "\n";
  }
  return declarations + instructions;
}

TEST_P(KivilGraphics, LimitsOfTheClientsRecordsAreErrors) {
  const char* add = "add r0, r0, v";
  const auto compile = [&](const std::string& text) { wave::Shader(text + "end\n", client_); };
  const std::string inputs = Repeated(32, "dcl_input_generic v", add);
  const std::string more = Repeated(33, "dcl_input_generic v", add);
  EXPECT_NO_THROW(compile("il_ps_2_0\n" + inputs + "mov oC0, r0\n"));
  EXPECT_THROW(compile("il_ps_2_0\n" + more + "mov oC0, r0\n"), std::runtime_error);
  EXPECT_NO_THROW(compile("il_vs_2_0\n" + inputs + "mov oPos, r0\n"));
  EXPECT_THROW(compile("il_vs_2_0\n" + more + "mov oPos, r0\n"), std::runtime_error);
}

INSTANTIATE_TEST_SUITE_P(Chips, KivilGraphics,
                         testing::Values(wave::Chip::Vessa, wave::Chip::Sabrel, wave::Chip::Brimmel),
                         [](const auto& info) { return std::string(wave::nameOf(info.param)); });

}  // namespace
}  // namespace ilc
