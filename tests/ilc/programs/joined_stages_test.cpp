// What the records tell drivers, by which these join the stages.
#include <gtest/gtest.h>

#include "any_picture.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;

std::string NameOf(const testing::TestParamInfo<AnyChip>& info) { return info.param.Name(); }

class JoinedStages : public testing::TestWithParam<AnyChip> {
 protected:
  // The last corner's share of a value, at a pixel's place in the picture.
  static float At(const std::array<float, 3>& corners, uint32_t pixel) {
    const auto x = static_cast<float>(pixel % Picture::kWidth),
               y = static_cast<float>(pixel / Picture::kWidth);
    return corners[0] + (corners[1] - corners[0]) * (x + 0.5f) / Picture::kWidth +
           (corners[2] - corners[0]) * (y + 0.5f) / Picture::kHeight;
  }

  const std::vector<Floats> inputs_ = {{1, 2, 3, 4, 5, 9, 7, 8, 2, 4, 6, 8},
                                       {8, 1, 0, 2, 0, 1, 4, 2, 8, 1, 0, 2}};
};
INSTANTIATE_TEST_SUITE_P(Chips, JoinedStages, testing::ValuesIn(kAllChips), NameOf);

// The outputs come in another order than the inputs, two of these are missing, and some outputs aren't read.
TEST_P(JoinedStages, InputsAreTheOutputsOfTheSameMeaning) {
  Picture picture;
  picture.vertex = R"(il_vs_2_0
dcl_input_generic v0
dcl_input_generic v1
dcl_literal l0, 2.0, 4.0, 8.0, 16.0
mov oPos, v0
mov oT7, v1
mul oSecColor0, v0, l0.x
mul oPriColor0, v0, l0.y
mul oT3, v0, l0.z
mul oPriColor1, v0, l0.w
mov oT0, v0
end
)";
  const struct {
    const char* input;
    float factor;         // of the vertices' first input
    Floats missing = {};  // what is there if no vertex has it
  } kCases[] = {{"vT0", 1},
                {"vT3", 8},
                {"vPriColor0", 4},
                {"vPriColor1", 16},
                {"vSecColor0", 2},
                {"vSecColor1", 0, {0, 0, 0, 0}},
                {"vT1", 0, {0, 0, 0, 1}},
                {"vT2", 0, {1, 1, 1, 0}},
                {"vT4", 0, {1, 1, 1, 1}}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.input);
    std::string declaration;
    for (size_t c = 0; !test.missing.empty() && c < 4; ++c)
      declaration +=
          std::string(c == 0 ? "dclpi" : "") + "_" + "xyzw"[c] + (test.missing[c] != 0 ? "(1)" : "(0)");
    if (!declaration.empty()) declaration += std::string(" ") + test.input + "\n";
    picture.pixels = "il_ps_2_0\n" + declaration + "mov oC0, " + test.input + "\nend\n";
    const Floats target = picture.Draw(GetParam(), inputs_).targets.at(0);
    for (uint32_t i = 0; i < target.size(); ++i) {
      const uint32_t c = i % 4;
      const float value = At({inputs_[0][c], inputs_[0][4 + c], inputs_[0][8 + c]}, i / 4);
      EXPECT_EQ(target[i], test.missing.empty() ? test.factor * value : test.missing[c]) << i;
    }
  }
}

// Channels of an output may mean different things.
TEST_P(JoinedStages, OutputsShareARegister) {
  Picture picture;
  picture.vertex = R"(il_vs_2_0
dcl_input_generic v0
dcl_input_generic v1
dcl_output_position o0
dcl_output_generic o1.xy
dcl_output_clipdistance o1.zw
mov o0, v0
mov o1.xy, v0
mov o1.zw, v1
end
)";
  picture.pixels = R"(il_ps_2_0
dcl_input_generic_interp(linear) v1.xy
dcl_output_generic o0
mov o0, v1.xyxy
end
)";
  const Floats target = picture.Draw(GetParam(), inputs_).targets.at(0);
  for (uint32_t i = 0; i < target.size(); ++i) {
    const uint32_t c = i % 2;
    EXPECT_EQ(target[i], At({inputs_[0][c], inputs_[0][4 + c], inputs_[0][8 + c]}, i / 4)) << i;
  }
}

// The chip runs the program so many times for a primitive.
TEST_P(JoinedStages, PrimitivesHaveInstances) {
  Picture picture;
  picture.vertex = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n";
  picture.geometry = R"(il_gs_2_0
dcl_input_primitive_triangle
dcl_output_topology_triangle_strip
dcl_max_output_vertex_count(3)
dcl_num_instances 5
dcl_output_position o0
dcl_output_generic o2
itof r0, vInstanceID.x
mov o0, v[0][0]
mov o2, r0
emit
mov o0, v[1][0]
emit
mov o0, v[2][0]
emit
end
)";
  picture.pixels =
      "il_ps_2_0\ndcl_input_generic_interp(constant) v2\ndcl_output_generic o0\nmov o0, v2\nend\n";
  if (GetParam().IsPlain()) {
    EXPECT_THROW(picture.Draw(GetParam(), inputs_), std::runtime_error);
    return;
  }
  const std::vector<Floats> targets = picture.Draw(GetParam(), inputs_).targets;
  ASSERT_EQ(targets.size(), 5u);
  for (size_t i = 0; i < 5; ++i) EXPECT_EQ(targets[i], Floats(targets[i].size(), static_cast<float>(i)));
}

// ---- older chips: which resources the client has to look after ----

TEST(OlderRecords, TellOfTexturesAndCachedUavs) {
  const std::string head = R"(il_ps_2_0
dcl_output_generic o0
dcl_raw_uav_id(2)
dcl_resource_id(1)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(3)_type(cubemap)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(6)_type(cubemap)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_literal l0, 1.0, 0.0, 0.0, 0.0
dcl_literal l1, 0, 0, 0, 0
)";
  const struct {
    const char* statement;  // fills r0
    uint32_t cubes, cachedUavs;
    bool samplesLevels;
  } kCases[] = {
      {"sample_id(1)_sampler(0) r0, l0", 0, 0, false},
      {"sample_id(3)_sampler(0) r0, l0", 1 << 3, 0, false},
      {"sample_l_id(6)_sampler(0) r0, l0, l0.x", 1 << 6, 0, true},
      {"sample_l_id(1)_sampler(0) r0, l0, l0.x", 0, 0, true},
      {"sample_b_id(1)_sampler(0) r0, l0, l0.x", 0, 0, false},
      {"sample_c_l_id(1)_sampler(0) r0, l0, l0.x, l0.x", 0, 0, true},
      {"uav_raw_load_id(2)_cached r0, l1.x", 0, 1 << 2, false},
      {"uav_raw_load_id(2)_uncached r0, l1.x", 0, 0, false},
  };
  for (const sc::TargetChip chip : {sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR})
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.statement);
      const wave::OlderShader shader(head + test.statement + "\nmov o0, r0\nend\n", {chip});
      const _SC_MARB_HWSHADER_PS& record = shader.records.pixel;
      EXPECT_EQ(record.info.TexCubeMaskBits, test.cubes);
      EXPECT_EQ(record.common.cachedResourceConstMask, test.cachedUavs);
      EXPECT_EQ(record.common.usesSampleL, uint32_t{test.samplesLevels});
    }
}

}  // namespace
}  // namespace ilc
