// What clients can print of graphics programs for the chips before the PD family, whole and damaged.
#include <gtest/gtest.h>

#include <memory>

#include "sc/dump/printed.h"
#include "vertices.h"
#include "wave/runtime_older_stages.h"

namespace ilc {
namespace {

const char kPixels[] = R"(il_ps_2_0
dcl_input_position v3
dcl_input_generic_interp(linear_centroid) v1
dcl_output_generic o0
dcl_output_generic o1.xy
dcl_resource_id(2)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
sample_resource(2)_sampler(1) r0, v1
mov o0, r0
mov o1.xy, v3
mov oDepth, r0.x
end
)";

const char kGeometry[] = R"(il_gs_2_0
dcl_input_primitive_triangle
dcl_output_topology_line_strip
dcl_max_output_vertex_count(7)
dcl_output_position o0
dcl_output_generic o2
mov o0, v[0][0]
mov o2, v[2][1]
emit
end
)";

// Programs of all stages that the chip has.
class OlderOutput : public testing::TestWithParam<sc::TargetChip> {
 protected:
  OlderOutput() : pixels_(kPixels, {GetParam()}), geometry_(kVertices, kGeometry, {GetParam()}) {
    shaders_ = {&pixels_, &geometry_.vertexShader(), &geometry_.geometryShader()};
    if (sc::FactsOf(GetParam()).generation < sc::SCGEN_MARB) return;
    patches_ = std::make_unique<wave::OlderTessellationPipeline>(kVertices, kHull, kDomain,
                                                                 wave::OlderShaderClient{GetParam()});
    shaders_.insert(shaders_.end(), {&patches_->hullShader(), &patches_->domainShader()});
  }
  static const _SC_DOVR_HWSHADER& RecordOf(const wave::OlderShader* shader) {
    return shader->records.vertex.common;
  }

  wave::OlderShader pixels_;
  wave::OlderGeometryPipeline geometry_;
  std::unique_ptr<wave::OlderTessellationPipeline> patches_;
  std::vector<const wave::OlderShader*> shaders_;
};

TEST_P(OlderOutput, RecordsTellWhatProgramsAre) {
  const std::vector<const char*> lines[] = {
      {" = generic1 V", " Centroid\n", "CB_SHADER_MASK       = 0x000000FF\n",
       "DB:Z_EXPORT_ENABLE           = 1\n", "PS_EXPORT_MODE = 0x00000005 ; (2 colors + Z)\n"},
      {"SLOT1 = generic1.xyzw\n", "MemExportSize           = 32; Bytes\n",
       "GS_MODE                 = SCENARIO_G\n"},
      {"MemExportVertexSize     = 12;DWORDs\n", "MaxOutputVertexCount    = 7\n",
       "OUTPRIM_TYPE         = 1\n"},
      {"u32HsNumInputCP = 3\nu32HsNumOutputCP = 4\n", "u32HsTessFactorStride= 24\n"},
      {"SLOT0 = generic1.xyzw\n", "VS_EXPORT_COUNT         = 0\n", "GS_MODE                 = OFF\n"}};
  for (size_t i = 0; i < shaders_.size(); ++i) {
    const std::string text = dataOf(RecordOf(shaders_[i]).head);
    for (const char* line : lines[i]) EXPECT_NE(text.find(line), std::string::npos) << line << text;
  }
}

std::string CodeText(const _SC_HWSHADER& record, const void* code) {
  Printed printed;
  DumpHwShader(&printed, &record, code, nullptr, Printed::print);
  return printed.text;
}

// Each ends with its memory, so that nothing can be read behind it unnoticed.
TEST_P(OlderOutput, DamagedCodeIsListedOrRefused) {
  for (const wave::OlderShader* shader : shaders_) {
    _SC_DOVR_HWSHADER record = RecordOf(shader);
    const auto* words = static_cast<const uint32_t*>(record.code);
    const std::vector<uint32_t> code(words, words + record.CodeLen / sizeof *words);
    ASSERT_NE(CodeText(record.head, code.data()).find("END_OF_PROGRAM"), std::string::npos);
    for (size_t i = 0; i < code.size(); ++i) {
      for (size_t bit = i % 5; bit < 32; bit += 5) {
        std::vector<uint32_t> flipped = code;
        flipped[i] ^= 1u << bit;
        ASSERT_FALSE(CodeText(record.head, flipped.data()).empty());
      }
      const std::vector<uint32_t> cut(code.begin(), code.begin() + static_cast<ptrdiff_t>(i) + 1);
      _SC_DOVR_HWSHADER shorter = record;
      shorter.CodeLen = static_cast<uint32_t>(cut.size() * sizeof *words);
      ASSERT_FALSE(CodeText(shorter.head, cut.data()).empty());
    }
  }
}

// The lists that a record points to are the client's, and so is its size.
TEST_P(OlderOutput, DamagedRecordsArePrintedOrRefused) {
  for (const wave::OlderShader* shader : shaders_) {
    const _SC_HWSHADER& head = RecordOf(shader).head;
    const auto* words = reinterpret_cast<const uint32_t*>(&head);
    const std::vector<uint32_t> record(words, words + head.recordSize / sizeof *words);
    const auto print = [](const std::vector<uint32_t>& damaged) {
      return dataOf(*reinterpret_cast<const _SC_HWSHADER*>(damaged.data()));
    };
    const size_t firstList = offsetof(_SC_HWSHADER, internalConstantCapacities) / sizeof *words;
    const size_t behindLists = offsetof(_SC_HWSHADER, fConstantUsage) / sizeof *words;
    for (size_t i = 0; i < record.size(); ++i) {
      if (i == 0 || (i >= firstList && i < behindLists)) continue;
      for (const uint32_t bits : {1u, 0x80000000u, 0xFFFFFFFFu}) {
        std::vector<uint32_t> flipped = record;
        flipped[i] ^= bits;
        print(flipped);
      }
    }
    for (size_t size = sizeof head / sizeof *words; size < record.size(); ++size) {
      std::vector<uint32_t> cut(record.begin(), record.begin() + static_cast<ptrdiff_t>(size));
      cut[0] = static_cast<uint32_t>(size * sizeof *words);
      ASSERT_EQ(print(cut), "The shader's record is damaged: it is too short.\n");
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderOutput,
                         testing::Values(sc::SCCHIP_DRALL, sc::SCCHIP_TARSK, sc::SCCHIP_LARROW,
                                         sc::SCCHIP_ZINDAR),
                         [](const auto& info) { return std::string(sc::FactsOf(info.param).name); });

}  // namespace
}  // namespace ilc
