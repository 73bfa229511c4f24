#include <gtest/gtest.h>

#include "sc/emit/device_code.h"

namespace {

TEST(Exports, TakeTheirFormatsShape) {
  const char* all = "color2, v4, v5, v6 = exp v0, v1, v2, v3 {channels 15}";
  const struct {
    SCTargetChip chip;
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
      // The shader's last export happens in any case.
      {SCCHIP_VESSA, all, SPI_SHADER_ZERO, ""},
      {SCCHIP_VESSA, std::string(all) + "\ns_waitcnt #0\ns_endpgm", SPI_SHADER_ZERO,
       "exp null, off, off, off, off vm\n"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text + " as " + std::to_string(c.format));
    DeviceCode code(c.chip, c.text);
    const auto* inst = code.cfg->GetMainEntry()->insts.First()->As<SCInstExport>();
    code.assembler.SCGenerateCompressedExport(code.assembler.emitter, inst, c.format);
    EXPECT_EQ(code.assembler.emitter.Position(), c.chip == SCCHIP_VESSA ? 4u : 6u);
    std::string listing = code.Listing();
    for (size_t nop; (nop = listing.find("s_nop 0x0000\n")) != std::string::npos;) listing.erase(nop, 13);
    EXPECT_EQ(listing, c.listing);
  }
}

}  // namespace
