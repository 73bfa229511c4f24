/*
 * Fills hardware shader records by hand and compares the text printed for them: the common
 * statistics, the data of compute, vertex and pixel stages, and the listings of a geometry shader
 * and its copy shader. The printer receives just the head inside a record and reaches the rest by
 * the stage, instruction set and size noted there, so these have to agree with the record's type.
 * The tests take a zeroed record from olderRecordOf(), set a few fields and look for the matching
 * lines.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "kcl_shader_dovr.h"
#include "sc/dump/printed.h"

using namespace sc;

namespace {

constexpr uint32_t kOmba = 1, kLarrow = 7, kZindar = 9;  // instruction sets

// Unset fields are 0, which the expected texts rely on. recordSize covers the whole Record and not
// just its head, since a record that is too short for its instruction set is refused.
template <class Record>
Record olderRecordOf(SCShaderStage stage, uint32_t instructionSet) {
  Record record = {};
  record.common.head.recordSize = sizeof record;
  record.common.head.shaderStage = stage;
  record.common.head.instructionSet = instructionSet;
  return record;
}

// What a stage has besides the common part.
std::string stageDataOf(const _SC_HWSHADER& shader) {
  std::string text = dataOf(shader);
  // The final line of the common part. Its wording has to follow the printer's, as the cut below
  // depends on it.
  const std::string last = "ResourcesAffectAlphaOutput[7]  = 0x00000000\n";
  const size_t first = text.find("\nGprPoolSize");
  // The common part must be present: without GprPoolSize first is npos, and replace throws
  // out_of_range, which fails the test.
  return text.replace(first, text.find(last) + last.size() - first, "(common)\n");
}

TEST(OlderRecords, WhatAllStagesHave) {
  auto shader = olderRecordOf<_SC_MARB_HWSHADER_CS>(SC_STAGE_COMPUTE, kLarrow);
  _SC_DOVR_HWSHADER& common = shader.common;
  common.head.statistics.GprPoolSize = -1;
  common.CodeLen = 128;
  common.PGM_END_CF = 3;
  // Expected as 3.7: the second decimal is dropped, not rounded up to 3.8.
  common.AluPacking = 3.75f;
  common.usesSampleL = 1;
  // Elements that are 0 print nothing, so the lines for this table and the next two are expected
  // directly below one another.
  common.head.samplerResourceMapping[31][7] = 5;
  common.head.numFetchesPerTexResource[255] = 6;
  common.head.dstChannelUsesPerResource[3][7] = 7;
  common.head.constantBufferUseCount = 17;  // one more than there is room for
  // Index 15 is the last entry there is. It has to be printed while the total still says 17; its
  // fields read buffer 1, element 2, comp 3, usage 4.
  common.head.constantBufferUses[15] = {1, 2, 3, 4};
  common.head.bConstantUsage.words[1] = 8;
  const std::string text = dataOf(common.head);
  for (const char* line :
       {"\nGprPoolSize = -1\nCodeLen                 = 128;Bytes\nPGM_END_CF              = 3; words(64 "
        "bit)\n",
        "SAMPLE_L/SAMPLE_C_L found in the shader\n;AluPacking              = 3.7\n",
        "; samplerResourceMapping[31][7] = 0x00000005\n; numFetchesPerTexResource[255] = 0x00000006\n"
        "; dstChannelUsesPerResource[3][7] = 0x00000007\nResourcesAffectAlphaOutput[0]  = 0x00000000\n",
        ";ConstBuff Const Usages (total 17):\n;  cb0[0]",
        "\n;  cb1[2] = comp: 3, usage: 4\n;bConstantUsage[b32 to b63]"})
    EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text;
}

TEST(OlderRecords, DescribeComputePrograms) {
  auto dovr = olderRecordOf<_SC_DOVR_HWSHADER_CS>(SC_STAGE_COMPUTE, kOmba);
  // The fields start at bits 0, 8, 24 and 29, in the order of the lines expected below; together
  // they make 0x23000207.
  dovr.SQ_PGM_RESOURCES = 7 | 2 << 8 | 3 << 24 | 1 << 29;
  dovr.hasSlowSetup = 1;
  dovr.NumThreadPerGroup = 64;
  EXPECT_EQ(stageDataOf(dovr.common.head), R"(; ----------------- CS Data ------------------------
; Input Semantic Mappings
;    No input mappings
(common)

;SQ_PGM_RESOURCES        = 0x23000207
SQ_PGM_RESOURCES:NUM_GPRS     = 7
SQ_PGM_RESOURCES:STACK_SIZE           = 2
SQ_PGM_RESOURCES:FETCH_CACHE_LINES    = 3
SQ_PGM_RESOURCES:PRIME_CACHE_ENABLE   = 1
; CS Setup Mode = Slow (i.e setup R0.xyzw)
; NumThreadPerGroup = 64
; IsMaxNumWavePerSIMD = false
; SetBufferForNumGroup = false

)");

  auto marb = olderRecordOf<_SC_MARB_HWSHADER_CS>(SC_STAGE_COMPUTE, kZindar);
  marb.info.inputCount = 1;
  marb.info.inputs[0].gpr = 1;
  // SIZE is just the lower part of the register, so 0x10010 prints as 0x10.
  marb.SQ_LDS_ALLOC = 0x10010;
  marb.uavs.UavRtnBufInfoTbl[11] = {4, 1, 3, 0};
  // Differs from entry 11 in its stride of 0 alone, and that keeps it out of the text.
  marb.uavs.UavRtnBufInfoTbl[10] = {0, 1, 3, 0};
  marb.uavs.RatOpIsUsed = 0x800;
  marb.NumThreadPerGroup_x = 8;
  marb.SetBufferForNumGroup = 1;
  EXPECT_EQ(stageDataOf(marb.common.head), R"(; ----------------- CS Data ------------------------
; Input Semantic Mappings
IN R1 = Thread Info. V0
(common)

;SQ_PGM_RESOURCES        = 0x00000000
SQ_PGM_RESOURCES:NUM_GPRS     = 0
SQ_PGM_RESOURCES:STACK_SIZE           = 0
SQ_PGM_RESOURCES:PRIME_CACHE_ENABLE   = 0
;SQ_PGM_RESOURCES_2      = 0x00000000
SQ_LDS_ALLOC:SIZE        = 0x00000010
; UavRtnBufInfoTbl[11] stride = 4 isTypedUav = 1 dataType = 3
; RatOpIsUsed = 0x800
; NumThreadPerGroup_x = 8
; SetBufferForNumGroup = true
)");
}

TEST(OlderRecords, DescribeVertexPrograms) {
  auto shader = olderRecordOf<_SC_DOVR_HWSHADER_VS>(SC_STAGE_VERTEX, kOmba);
  // Printed as 1, because VS_EXPORT_COUNT holds the number of exports less one.
  shader.info.exportCount = 2;
  shader.info.inputCount = 1;
  // Usage 6 with index 1 reads generic1; the next two numbers give R2 and V3.
  shader.info.inputs[0] = {6, 1, 2, 3, 0, {}};
  shader.info.outputCount = 2;
  // Reads SLOT4 = color1.xy_1: usage 2, index 1, slot 4, then the selects, where 8 prints as _ and
  // 7 as 1. In the next output a single select without a name replaces the whole swizzle by
  // !UNDEFINED!.
  shader.info.outputs[0] = {2, 1, 4, 0, {0, 1, 8, 7}};
  shader.info.outputs[1] = {21, 0, 5, 0, {0, 1, 9, 7}};  // neither the usage nor the third select has a name
  shader.info.isPointSprite = 1;
  shader.PA_CL_VS_OUT_CNTL = 1 | 1 << 9 | 1 << 24;
  // Bit 1 prints under Mergable as GS-A and bit 16 under Not Mergable as flow control.
  shader.MergeFlags = 2 | 1 << 16;
  // Printed as 1: the text tells whether streaming is on, not the value stored.
  shader.streamOut.enable = 3;
  shader.streamOut.declarationCount = 1;
  shader.streamOut.declarations[0] = {1, 2, 3, 15, 0};
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- VS Data ------------------------
; 
; Input Semantic Mappings
VIN R2 = IL_generic1 original V3;(vertex number for GS-B merging 0)
; 
; Output Semantic Mappings
SLOT4 = color1.xy_1
SLOT5 = !UNDEFINED!0.!UNDEFINED!

VS_EXPORT_COUNT         = 1
MemExportSize           = 0; Bytes
VsOutSemanticMode       = UNKNOWN!!
GS_MODE                 = PointSprite
UsesVertexId            = 0
UsesPrimId              = 0
(common)

;SQ_PGM_RESOURCES        = 0x00000000
SQ_PGM_RESOURCES:NUM_GPRS     = 0
SQ_PGM_RESOURCES:STACK_SIZE           = 0
SQ_PGM_RESOURCES:FETCH_CACHE_LINES    = 0
SQ_PGM_RESOURCES:PRIME_CACHE_ENABLE   = 0
PA_CL_VS_OUT_CNTL       = 0x01000201
CLIP_DIST_ENA0  = 0
CULL_DIST_ENA1  = 1
VS_OUT_MISC_SIDE_BUS_ENA   = 1
MergeFlags              = 0x00010002 
;    Mergable: GS-A
;    Not Mergable: GS has flow control
; 
StreamOutEnable = 1 
StreamOutDecls = 1
STREAM   0: index = 1, memOffset = 2, outputSlot = 3, writeMask = 0xF
StreamOutStride = ( 0, 0, 0, 0 ) ; DWORDs
)");
}

TEST(OlderRecords, PixelInputsAreParametersOnMarb) {
  // The same record is printed for both instruction sets; the input is named PARAM3 on kLarrow and
  // R3 on kZindar.
  for (const uint32_t set : {kLarrow, kZindar}) {
    auto shader = olderRecordOf<_SC_MARB_HWSHADER_PS>(SC_STAGE_PIXEL, set);
    shader.info.inputCount = 1;
    shader.info.inputs[0] = {6, 2, 3, 1, 1, 1, 0, 1, 0, {0, 1, 2, 2}};
    // Reads as two colors and Z: 5 is 2 * 2 for the colors plus 1 for Z.
    shader.SQ_PGM_EXPORTS_PS = 5;
    shader.CB_SHADER_MASK = 0xf0;
    const std::string text = dataOf(shader.common.head);
    const std::string input = set == kLarrow ? "IN    PARAM3" : "IN    R3";
    EXPECT_NE(text.find(input + " = generic2 V0.xyzz   DefaultVal={0,0,0,1} FlatShade lsample Centroid\n"),
              std::string::npos);
    EXPECT_NE(text.find("PS_EXPORT_MODE = 0x00000005 ; (2 colors + Z)\n"), std::string::npos);
    // Each output has four bits, so 0xf0 is output 1 with the value 15. Output 0 has none set and
    // gets no line.
    EXPECT_NE(text.find("; CB_SHADER_MASK       = 0x000000F0\nCB:OUTPUT1_ENABLE       = 15\n; DB_SHADER"),
              std::string::npos);
  }
}

TEST(OlderRecords, ShortRecordsAreRefused) {
  auto shader = olderRecordOf<_SC_DOVR_HWSHADER_CS>(SC_STAGE_COMPUTE, kOmba);
  // The record now claims an instruction set with a larger compute record, while recordSize still
  // gives the smaller size. The message has to be the whole output, with no field printed before
  // it.
  shader.common.head.instructionSet = kLarrow;
  EXPECT_EQ(dataOf(shader.common.head), "The shader's record is damaged: it is too short.\n");
}

TEST(OlderRecords, CodeIsListedWithItsCopyShader) {
  auto shader = olderRecordOf<_SC_MARB_HWSHADER_GS>(SC_STAGE_GEOMETRY, kLarrow);
  // The copy shader lacks bit 31, so NO_BARRIER in its line tells the two listings apart.
  const uint32_t code[] = {0, 1u << 31 | 1 << 21}, copy[] = {0, 1 << 21};
  // Lengths are in bytes: 8 is the single control-flow word of each array, which also ends the
  // program by its bit 21.
  shader.common.CodeLen = shader.info.copyCodeLen = 8;
  Printed printed;
  DumpHwShader(&printed, &shader.common.head, code, copy, Printed::print);
  EXPECT_EQ(printed.text, R"(
; --------  Disassembly --------------------
00 NOP 
END_OF_PROGRAM


Copy_Shader; --------  Disassembly --------------------
00 NOP NO_BARRIER 
END_OF_PROGRAM

)");
  EXPECT_EQ(printed.tags, "cs");
}

}  // namespace
