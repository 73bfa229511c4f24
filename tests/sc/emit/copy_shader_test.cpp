/*
 * Generates the vertex shader that copies a geometry shader's outputs to the exports, and compares
 * its listing and the registers of its record. A test declares outputs with Output and stream-out
 * with StreamOut, adjusts info and state, and then calls Generate, which reads all of these; the
 * checks on copy and elements are valid only after that. Outputs come from a buffer or, with
 * SCCLIENT_ONCHIP_GS, from the data share.
 */
#include <gtest/gtest.h>

#include "sc/emit/device_code.h"

using namespace sc;

namespace {

// A geometry shader with outputs, and the shader that copies them.
class CopyShader : public testing::Test {
 protected:
  void SetUp() override {
    compiler->output = &record.head;
    // The generator writes the copy shader's user elements here, and the tests read them back from
    // the array.
    state.copyShaderUserElements = elements;
    info = compiler->irArena.New<SCShaderInfoGS>(compiler.get());
    info->maxOutputVertices = 4;
  }

  void Output(SCUsage usage, uint32_t slot, uint32_t mask) {
    _SC_PD_SHADERDCL dcl = {};
    dcl.usage = usage;
    dcl.parameter = slot;
    dcl.mask = mask;
    info->SetOutputDcl(dcl);
  }
  void StreamOut(uint32_t slot, uint32_t offset, uint32_t mask) {
    // The third value is the buffer, here number 1. The offset is in dwords, while the
    // instructions in the listing count bytes.
    state.streamDcls[state.streamDclCount++] = {slot, offset, 1, mask, 0};
  }

  std::string Generate() {
    info->GenerateCopyVS(&copy);
    EXPECT_EQ(copy.common.codeLenInByte % 4, 0u);
    // objectHeader points at the code itself, whose length is in bytes, so it is divided by 4 to
    // count words.
    return ListingOf(SCCHIP_SABREL, static_cast<const uint32_t*>(copy.common.objectHeader),
                     copy.common.codeLenInByte / 4);
  }

  TestCompiler compiler;
  // Refers into compiler, so it has to stay declared after it.
  SCClientCompileState& state = compiler.state;
  _SC_PD_HWSHADER record = {};
  _SC_PD_HWSHADER_VS copy = {};
  _SC_PD_USER_DATA_ELEMENT elements[2] = {};
  SCShaderInfoGS* info = nullptr;
};

TEST_F(CopyShader, ExportsZerosWhenThereIsNothing) {
  // A position and a parameter are exported even without outputs, with v1 as the zero for all
  // components.
  EXPECT_EQ(Generate(), R"(s_load_dwordx4 s[12:15], s[0:1], 0x20
v_lshlrev_b32 v0, 2, v0
s_waitcnt 0x0000
v_mov_b32 v1, 0
exp pos0, v1, v1, v1, v1 done
exp param0, v1, v1, v1, v1
s_endpgm )"
                        "\n");
  EXPECT_EQ(copy.common.NumVgprs, 2u);
  EXPECT_EQ(copy.common.userElementCount, 1u);
  EXPECT_EQ(elements[0].dataClass, PTR_INTERNAL_GLOBAL_TABLE);
  EXPECT_EQ(copy.SPI_SHADER_POS_FORMAT, 4u);
}

// The position and what belongs to it come first. Offsets that don't fit get a scalar register.
TEST_F(CopyShader, FetchesAndExportsOutputs) {
  // The generic output is declared first but must be fetched and exported after the position. In
  // this layout a component takes 256 bytes and a slot 1024, so slot 40 starts at 0xa000, beyond
  // the 12 bits of an instruction's offset. Point size and viewport index share slot 40: they are
  // fetched once, into v6 and v8, and exported both in pos1 and as a parameter.
  Output(SCUSAGE_GENERIC, 2, 3);
  Output(SCUSAGE_POSITION, 0, 15);
  Output(SCUSAGE_POINTSIZE, 40, 1);
  Output(SCUSAGE_VIEWPORT_ARRAY_INDEX, 40, 4);
  EXPECT_EQ(Generate(), R"(s_load_dwordx4 s[12:15], s[0:1], 0x20
v_lshlrev_b32 v0, 2, v0
s_waitcnt 0x0000
buffer_load_dword v2, v0, s[12:15], 0 offen glc slc
buffer_load_dword v3, v0, s[12:15], 0 offen offset:256 glc slc
buffer_load_dword v4, v0, s[12:15], 0 offen offset:512 glc slc
buffer_load_dword v5, v0, s[12:15], 0 offen offset:768 glc slc
s_mov_b32 s4, 0x0000a000
buffer_load_dword v6, v0, s[12:15], s4 offen glc slc
buffer_load_dword v8, v0, s[12:15], s4 offen offset:512 glc slc
s_movk_i32 s4, 0x0800
buffer_load_dword v10, v0, s[12:15], s4 offen glc slc
buffer_load_dword v11, v0, s[12:15], s4 offen offset:256 glc slc
s_waitcnt 0x0000
v_mov_b32 v1, 0
exp pos1, v6, v1, v1, v8
exp pos0, v2, v3, v4, v5 done
exp param0, v6, v1, v8, v1
exp param1, v10, v11, v1, v1
s_waitcnt 0x0000
s_endpgm )"
                        "\n");
  // v0 and v1, then four registers for each of the three slots, even where components are unused:
  // 2 + 3 * 4 = 14.
  EXPECT_EQ(copy.common.NumVgprs, 14u);
  // One digit for each position export, pos0 and pos1.
  EXPECT_EQ(copy.SPI_SHADER_POS_FORMAT, 0x44u);
  EXPECT_TRUE(copy.PA_CL_VS_OUT_CNTL.USE_VTX_VIEWPORT_INDX);
}

// Components that lie side by side in the buffer, and in the vector, are stored together.
TEST_F(CopyShader, StreamsOutFromTheDataShare) {
  state.stageFlags = SCCLIENT_STREAM_IO | SCCLIENT_ONCHIP_GS;
  Output(SCUSAGE_POSITION, 0, 15);
  // Dwords 5 and 6 take x and y, which lie in v3 and v4, so one store at byte 20 writes both.
  // Dword 7 follows on in the buffer, but its component w is in v6, so it needs a store of its own
  // at byte 28.
  StreamOut(0, 5, 1);
  StreamOut(0, 6, 2);
  StreamOut(0, 7, 8);
  const std::string listing = Generate();
  for (const char* expected : {"s_mov_b32 m0, 0x00010000\n", "s_load_dwordx4 s[16:19], s[2:3], 0x04\n",
                               "ds_read_b32 v6, v2 offset:12\n", "exp pos0, v3, v4, v5, v6 done\n",
                               "tbuffer_store_format_xy v[3:4], v1, s[16:19], s6 idxen offset:20 glc slc",
                               "tbuffer_store_format_x v6, v1, s[16:19], s6 idxen offset:28 glc slc"})
    EXPECT_NE(listing.find(expected), std::string::npos) << expected << "in\n" << listing;
  EXPECT_EQ(elements[0].dataClass, IMM_LDS_ESGS_SIZE);
  EXPECT_EQ(elements[1].dataClass, PTR_SO_BUFFER_TABLE);
  EXPECT_TRUE(copy.SPI_SHADER_PGM_RSRC2_VS.SO_BASE1_EN);
}

// A vertex runs the code of its own stream only, and only one stream reaches the rasterizer.
TEST_F(CopyShader, TellsStreamsApart) {
  Output(SCUSAGE_POSITION, 0, 1);
  Output(SCUSAGE_GENERIC, 1, 1);
  Output(SCUSAGE_GENERIC, 2, 1);  // of another stream
  info->severalStreams = true;
  // Streams 1 and 2; stream 0 is inactive and gets no code.
  info->activeStreams = 0b110;
  info->rasterizerStream = 2;
  // The output declared last, in slot 2, goes to stream 1, which therefore fetches from 2 * 1024 =
  // 2048.
  info->streams[1].dcls[0] = info->outputDcls.back();
  info->streams[1].dclCount = 1;
  info->streams[2].dclCount = 2;
  // s10 takes the vertex's stream from the top byte of s2, and each block is skipped if the number
  // differs. Stream 1 fetches but exports nothing, as it isn't the rasterizer's stream.
  EXPECT_EQ(Generate(), R"(s_load_dwordx4 s[12:15], s[0:1], 0x20
v_lshlrev_b32 v0, 2, v0
s_lshr_b32 s10, s2, 24
s_waitcnt 0x0000
s_cmpk_eq_u32 s10, 0x0001
s_cbranch_scc0 label_000A
buffer_load_dword v2, v0, s[12:15], 0 offen offset:2048 glc slc
s_waitcnt 0x0000
s_waitcnt 0x0000
s_cmpk_eq_u32 s10, 0x0002
s_cbranch_scc0 label_0017
buffer_load_dword v2, v0, s[12:15], 0 offen glc slc
buffer_load_dword v6, v0, s[12:15], 0 offen offset:1024 glc slc
s_waitcnt 0x0000
v_mov_b32 v1, 0
exp pos0, v2, v3, v4, v5 done
exp param0, v6, v1, v1, v1
s_waitcnt 0x0000
s_endpgm )"
                        "\n");
  EXPECT_TRUE(copy.SPI_SHADER_PGM_RSRC2_VS.SO_EN);
  EXPECT_EQ(copy.VGT_STRMOUT_CONFIG.RAST_STREAM, 2u);
}

}  // namespace
