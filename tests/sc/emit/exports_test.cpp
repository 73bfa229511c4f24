#include <gtest/gtest.h>

#include "sc/emit/device_code.h"

using namespace sc;

namespace {

struct PixelShader {
  explicit PixelShader(const std::string& instructions)
      : code(SCCHIP_SABREL, instructions, InfoOf<SCShaderInfoPS>) {
    info = static_cast<SCShaderInfoPS*>(code.compiler->shaderInfo);
  }

  DeviceCode code;
  SCShaderInfoPS* info;
};

TEST(Exports, TakeTheirFormatsShape) {
  const char* all = "color2, v4, v5, v6 = exp v0, v1, v2, v3 {channels 15}";
  const struct {
    TargetChip chip;
    std::string text;
    SPI_SHADER_EX_FORMAT format;
    const char* listing;  // without the instructions that only fill up
  } cases[] = {
      {SCCHIP_VESSA, all, SPI_SHADER_32_R, "exp mrt2, v0, off, off, off\n"},
      {SCCHIP_VESSA, all, SPI_SHADER_32_AR, "exp mrt2, v0, v3, off, off\n"},
      {SCCHIP_BRIMMEL, all, SPI_SHADER_32_ABGR, "exp mrt2, v0, v1, v2, v3\n"},
      {SCCHIP_VESSA, all, SPI_SHADER_SINT16_ABGR,
       "v_cvt_pk_i16_i32 v4, v0, v1\nv_cvt_pk_i16_i32 v5, v2, v3\nexp mrt2, v4, v4, v5, v5 compr\n"},
      // Equal pairs are packed once, and no value is overwritten that is still to be packed.
      {SCCHIP_BRIMMEL, "color2, v4, v5, v6 = exp v0, v1, v0, v1 {channels 15}", SPI_SHADER_FP16_ABGR,
       "v_cvt_pkrtz_f16_f32 v4, v0, v1\nexp mrt2, v4, v4, v4, v4 compr\n"},
      {SCCHIP_BRIMMEL, "color2, v2, v3, v6 = exp v0, v1, v2, v3 {channels 15}", SPI_SHADER_FP16_ABGR,
       "v_cvt_pkrtz_f16_f32 v6, v0, v1\nv_cvt_pkrtz_f16_f32 v2, v2, v3\nexp mrt2, v6, v6, v2, v2 compr\n"},
      {SCCHIP_VESSA, "color2, v4 = exp _, _, _, v3 {channels 8}", SPI_SHADER_FP16_ABGR,
       "v_cvt_pkrtz_f16_f32 v4, v3, v3\nexp mrt2, off, off, v4, v4 compr\n"},
      {SCCHIP_VESSA, "color2, v4 = exp _, _, _, _", SPI_SHADER_FP16_ABGR,
       "exp mrt2, off, off, off, off compr\n"},
      // The shader's last export happens in any case.
      {SCCHIP_VESSA, all, SPI_SHADER_ZERO, ""},
      {SCCHIP_VESSA, std::string(all) + "\ns_waitcnt #0\ns_endpgm", SPI_SHADER_ZERO,
       "exp null, off, off, off, off vm\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text + " as " + std::to_string(c.format));
    DeviceCode code(c.chip, c.text);
    const auto* inst = code.cfg->GetMainEntry()->insts.First()->As<SCInstExport>();
    code.assembler.GenerateCompressedExport(code.assembler.emitter, inst, c.format);
    EXPECT_EQ(code.assembler.emitter.Position(), c.chip == SCCHIP_VESSA ? 4u : 6u);
    std::string listing = code.Listing();
    for (size_t nop; (nop = listing.find("s_nop 0x0000\n")) != std::string::npos;) listing.erase(nop, 13);
    EXPECT_EQ(listing, c.listing);
  }
}

// The client replaces the code when it knows the target's format.
TEST(Exports, PixelShadersHaveAllVariants) {
  PixelShader shader("v9 = v_mov_b32 #0\n color2, v4 = exp v0, v1, _, _ {channels 3}\n s_endpgm");
  const std::string listing = shader.code.Listing();
  EXPECT_EQ(shader.code.assembler.colorTarget, 2);
  for (const SCExportPatchTable& table : shader.info->exports)
    EXPECT_EQ(table.position, &table == &shader.info->exports[2] ? 1 : -1);
  const auto& variants = shader.info->exports[2].variants;
  EXPECT_EQ(listing, "v_mov_b32 v9, 0\n" + ListingOf(SCCHIP_SABREL, variants[SPI_SHADER_FP16_ABGR], 4) +
                         "s_endpgm \n");
  EXPECT_EQ(ListingOf(SCCHIP_SABREL, variants[SPI_SHADER_32_GR] + 2, 2), "exp mrt2, v0, v1, off, off vm\n");
  // Packing, the export and the program's end; what only fills up doesn't count.
  EXPECT_EQ(shader.info->statistics->instructions, 4u);
}

TEST(Exports, DepthHasTheFormatOfWhatGoesWithIt) {
  PixelShader shader("z0 = exp v0, v1, _, _ {channels 3}\n s_endpgm");
  shader.info->exportsDepth = shader.info->exportsStencilTest = true;
  EXPECT_NE(shader.code.Listing().find("exp mrtz, v0, v1, off, off vm\n"), std::string::npos);
  EXPECT_EQ(shader.code.assembler.depthExport, 2);
}

TEST(Exports, TheProgramEndsWithoutPixels) {
  PixelShader shader("s4:8 = killnz s6:8, s8:8\n s_endpgm");
  EXPECT_EQ(shader.code.Listing(),
            "s_andn2_b64 s[4:5], s[8:9], s[6:7]\ns_cbranch_scc0 label_0002\ns_endpgm \n");
  ASSERT_EQ(shader.code.assembler.exitBranches.size(), 1u);
  EXPECT_EQ(shader.code.assembler.exitBranches[0], 1u);
}

}  // namespace
