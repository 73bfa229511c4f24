#include <gtest/gtest.h>

#include <cstring>

#include "finalizer/multi_binary/encoding.h"
#include "finalizer/older_output.h"
#include "frame/devices.h"
#include "kcl_shader.h"
#include "support/bytes.h"

namespace {

using Infos = std::vector<PEMabiProgramInfo>;
constexpr char kCode[] = "the code is here";
constexpr uint32_t kCodeSize = 16;

// The first row of an architecture for a family and chip number.
kclTargetInfo targetOf(uint32_t family, uint32_t chip, uint32_t arch = KCL_ARCH_KIVIL) {
  const kcl::Architecture& architecture = kcl::kArchitectures[arch];
  for (uint32_t i = 1; i < architecture.deviceCount; ++i)
    if (architecture.devices[i].familyId == family && architecture.devices[i].chipId == chip)
      return {sizeof(kclTargetInfo), arch, i};
  ADD_FAILURE() << "no chip " << chip << " of family " << family;
  return {};
}

struct Output {
  std::unique_ptr<uint8_t[]> record;
  uint64_t size = 1;

  template <class Record>
  const Record& as() const {
    return *reinterpret_cast<const Record*>(record.get());
  }
  uint32_t word(size_t offset) const { return kcl::loadAs<uint32_t>(record.get() + offset); }
};

// Converts an encoding that comes out of an image, between others.
Output convert(uint32_t machine, uint32_t type, const Infos& infos, const kclTargetInfo& target) {
  PEMabiMultiBinaryInfo record;
  PEMabiEncodingDescription description{};
  const PEMabiSymbol symbol = {"name", 0, 0};
  description.symbols = &symbol;
  description.symbolCount = 1;
  pemABIMultiBinaryAddEncoding(&record, &description);  // for a machine that no target has
  description.machine = machine;
  description.type = type;
  description.text = kCode;
  description.textSize = kCodeSize;
  description.programInfos = infos.data();
  description.programInfoCount = static_cast<uint32_t>(infos.size());
  pemABIMultiBinaryAddEncoding(&record, &description);
  description.type = 9;
  description.textSize = 1;
  pemABIMultiBinaryAddEncoding(&record, &description);

  const std::optional<std::vector<uint8_t>> image = kcl::pemabi::pack(record);
  EXPECT_EQ(pemABIMultiBinaryUnpack(&record, image->data()), 1);
  Output output;
  output.record.reset(reinterpret_cast<uint8_t*>(convertPEMABIToSCHWSHADER(&record, &output.size, &target)));
  return output;
}

TEST(ConvertEncoding, PicksOneForTheTarget) {
  const kclTargetInfo vessa = targetOf(110, 1);
  EXPECT_TRUE(isEncodingValidForTarget(&vessa, 26));
  EXPECT_FALSE(isEncodingValidForTarget(&vessa, 27));
  EXPECT_FALSE(isEncodingValidForTarget(&vessa, 7));
  const Output none = convert(27, 4, {}, vessa);
  EXPECT_EQ(none.record, nullptr);
  EXPECT_EQ(none.size, 0u);
  EXPECT_EQ(convert(26, 4, {}, targetOf(110, 1, KCL_ARCH_HSAIL)).record, nullptr);
  const Output first = convert(11, 4, {}, targetOf(81, 41));
  EXPECT_EQ(first.record, nullptr);
  EXPECT_EQ(first.size, 1u);
}

TEST(ConvertEncoding, MakesAComputeShader) {
  const Output output = convert(26, 4,
                                {{0x2E13, 5},
                                 {0x8000001D, 8},
                                 {0x80001000, 3},
                                 {0x80001005, 15},
                                 {0x80001006, 0xFF000002},
                                 {0x80001042, 30},
                                 {0x12345678, 1}},
                                targetOf(110, 1));
  ASSERT_TRUE(output.record);
  const auto& shader = output.as<_SC_PD_HWSHADER_CS>();
  EXPECT_EQ(output.size, 2632u + kCodeSize + 48);
  EXPECT_EQ(shader.common.head.recordSize, 2632u);
  EXPECT_EQ(shader.common.head.shaderStage, SC_STAGE_COMPUTE);
  EXPECT_EQ(shader.common.head.instructionSet, E_SC_INSTRUCTION_SET_VESSA);
  EXPECT_EQ(std::memcmp(shader.common.objectHeader, kCode, kCodeSize), 0);
  EXPECT_EQ(shader.common.codeLenInByte, kCodeSize);
  EXPECT_EQ(shader.common.NumSgprs, 30u);
  EXPECT_EQ(shader.COMPUTE_PGM_RSRC2.USER_SGPR, 2u);
  EXPECT_EQ(shader.NumThreadY, 8u);
  ASSERT_EQ(shader.common.userElementCount, 3u);
  EXPECT_EQ(shader.common.userElements[1].dataClass, IMM_KERNEL_ARG);
  EXPECT_EQ(shader.common.userElements[1].value, 2u);

  const Output most = convert(26, 4, {{0x80001000, 0xFFFFFFFF}}, targetOf(110, 1));
  EXPECT_EQ(most.size, 2632u + kCodeSize + 1024 * 16);
}

// The fields of these stages go on where those of a compute shader end. The code comes after them.
TEST(ConvertEncoding, KeepsCodeAndFieldsOfOtherStagesApart) {
  const Output pixel = convert(26, 0,
                               {{0xA192, 7},
                                {0x80000000, 2},
                                {0xA191, 9},
                                {0xA193, 9},
                                {0x8000104F, 77},
                                {0x80001100 + 319, 88},
                                {0x80001840, 99}},
                               targetOf(110, 1));
  ASSERT_TRUE(pixel.record);
  const auto& ps = pixel.as<_SC_PD_HWSHADER_PS>();
  EXPECT_EQ(ps.common.head.shaderStage, SC_STAGE_PIXEL);
  EXPECT_EQ(ps.common.head.recordSize, sizeof ps);
  EXPECT_EQ(ps.inputs[0].usage, 9);
  EXPECT_EQ(ps.inputs[1].usage, 0);  // came before the count
  EXPECT_EQ(ps.inputs[2].usage, 0);  // beyond the count
  EXPECT_EQ(ps.exports[7].position, 77);
  EXPECT_EQ(ps.exports[7].variants[9][3], 88u);
  EXPECT_EQ(ps.dx9TexCubeMask, 99u);
  EXPECT_EQ(std::memcmp(ps.common.objectHeader, kCode, kCodeSize), 0);

  const Output vertex = convert(26, 1, {{0x8000181F, 1}, {0x8000183F, 2}, {0xA2E5, 4}}, targetOf(110, 1));
  const auto& vs = vertex.as<_SC_PD_HWSHADER_VS>();
  EXPECT_EQ(vs.inputs[31].usage + vs.outputs[31].usage, 3);
  EXPECT_EQ(vs.VGT_STRMOUT_CONFIG.STREAMOUT_2_EN, 1u);
  EXPECT_EQ(std::memcmp(vs.common.objectHeader, kCode, kCodeSize), 0);
}

TEST(ConvertEncoding, KnowsTheOlderRecords) {
  const Infos infos = {{0x2301, 0x30000000}, {0x8000001E, 4},       {0xA1BB, 2},
                       {0x8000001B, 0x1FF},  {0xA191 + 31, 0x1FAB}, {0x80000000, 1}};
  const struct {
    uint32_t type;
    uint32_t stage;
    uint32_t size;
    std::vector<std::pair<size_t, uint32_t>> words;
  } cases[] = {
      {4, SC_STAGE_COMPUTE, 2784, {{8, 125}, {12, 3}, {2760, 2}, {2768, 4}, {2712, 0xFF}}},
      {0, SC_STAGE_PIXEL, 3632, {{8, 125}, {3496, 1}, {3564, 0xFF}, {2536 + 20 * 31, 0x1F1F0A0B}}},
      {1, SC_STAGE_VERTEX, 3928, {{8, 128}, {12, 0}, {2548, 0xFFFF0000}, {2548 + 8 * 31, 0xFFFF1F00}}},
      {2, SC_STAGE_VERTEX, 3928, {{8, 128}, {2548, 0}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.type);
    const Output output = convert(17, c.type, infos, targetOf(100, 1));
    ASSERT_TRUE(output.record);
    const auto& shader = output.as<kivcl::OlderOutput>();
    EXPECT_EQ(output.size, c.size + 33792 + 15360 + kCodeSize);
    EXPECT_EQ(shader.head.recordSize, c.size);
    EXPECT_EQ(shader.head.shaderStage, c.stage);
    EXPECT_EQ(shader.head.instructionSet, 9u);
    EXPECT_EQ(shader.CodeLen, kCodeSize);
    EXPECT_EQ(std::memcmp(shader.code, kCode, kCodeSize), 0);
    for (const auto& [offset, value] : c.words) EXPECT_EQ(output.word(offset), value) << offset;

    const auto* tables = output.record.get() + c.size;
    EXPECT_EQ(static_cast<const void*>(shader.head.internalConstants[2]), tables + 22528);
    EXPECT_EQ(static_cast<const void*>(shader.head.definedConstants[1]), tables + 33792 + 5120);
    EXPECT_EQ(output.word(96), 256u);
    EXPECT_EQ(output.word(136), 256u);
    EXPECT_EQ(tables[0] + tables[33792], 0);
  }
}

}  // namespace
