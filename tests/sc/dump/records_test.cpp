/*
 * Checks the exact text that DumpHwShaderData prints for compute, vertex, domain, pixel, geometry
 * and hull shader records. Each test takes a zeroed record from recordOf, fills fields and whole
 * registers with telling bit patterns, and compares the dump with a literal. One test covers the
 * part that all stages share; the others cut that part out through stageDataOf, so they depend
 * only on their own stage's lines. Many fields print nothing while they are zero, so a test sets
 * what it wants to see.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "sc/dump/printed.h"
#include "support/bytes.h"

using namespace sc;

namespace {

// Fills a bit-field register from one word, so a test can set all bits at once without naming the
// fields. The assertion stops a type of another size from being written partly or past its end.
template <class Register>
void setRegister(Register& target, uint32_t word) {
  static_assert(sizeof target == sizeof word);
  std::memcpy(&target, &word, sizeof word);
}

// What a stage has besides the common part.
std::string stageDataOf(const _SC_HWSHADER& shader) {
  std::string text = dataOf(shader);
  // The cut ends with this exact line, so the record must leave constBufUsage at zero. Whatever is
  // printed after it, such as constants, stays in the result.
  const std::string last = "; constBufUsage           = 0x00000000\n";
  // The match starts at the newline before codeLenInByte, so the blank line there goes too and
  // "(common)" follows directly on the stage's first part. If codeLenInByte were missing, replace
  // would throw.
  const size_t first = text.find("\ncodeLenInByte");
  return text.replace(first, text.find(last) + last.size() - first, "(common)\n");
}

// Constant records hold raw words, so a float goes in as its bit pattern: 1.5f becomes 0x3FC00000.
uint32_t bitsOf(float value) { return kcl::loadAs<uint32_t>(&value); }

TEST(DumpHwShaderData, PrintsWhatAllStagesHave) {
  auto shader = recordOf<_SC_PD_HWSHADER_CS>(SC_STAGE_COMPUTE);
  _SC_PD_USER_DATA_ELEMENT elements[] = {
      {IMM_RESOURCE, 17, 5, 1},
      {PTR_RESOURCE_TABLE, 5u << 24, 7, 3},
      {IMM_ALU_FLOAT_CONST, 3u << 20 | 9u << 2 | 2, 8, 1},
      {IMM_KERNEL_ARG, 0x81000000, 9, 1},
      {PTR_INDIRECT_UAV, 1u << 31 | 3u << 24, 10, 2},
      {PTR_INDIRECT_RESOURCE, 1u << 24, 10, 2},
      {IMM_DISPATCH_ID, 4, 12, 2},
      {static_cast<SCUserDataClass>(33), 4, 14, 1},
  };
  // Here the third value is an offset in dwords rather than a register. The fourth holds a length
  // in its low bits and, from bit 24, the number printed before the index: 9 with length 4 gives
  // 9:12, and 3 gives 3[0].
  _SC_PD_USER_DATA_ELEMENT extended[] = {{PTR_EXTENDED_USER_DATA, 2, 9, 3u << 24 | 4},
                                         {IMM_SAMPLER, 1, 4, 1}};
  // One entry serves the float, int and bool lists. The float list prints all four words, the int
  // list the first three and the bool list the first. The raw 7, read as a float, is the denormal
  // 9.80909e-45.
  SCDefinedConstant defined[] = {{4, bitsOf(1.5f), bitsOf(-2), bitsOf(1e20f), 7}};
  // The last word prints as 0.25 in the float list but as its pattern, 0x3E800000, in the int and
  // bool lists.
  SCInternalConstant internal[] = {{5, 1, 2, 0, 3, 0, bitsOf(0.25f), {}}};
  _SC_PD_HWSHADER& common = shader.common;
  common.codeLenInByte = 40;
  common.objectHeaderByteSize = 4;
  // Bits 0 to 8 give the nine TRUE lines, and bit 10 comes out as reserved = 1. Bit 9 stays clear,
  // because it asks for the kernel code header, which this record doesn't have.
  common.launchModeFlags = 0x5ff;
  common.userElementCount = std::size(elements);
  common.userElements = elements;
  common.extUserElementCount = std::size(extended);
  common.extUserElements = extended;
  common.NumVgprs = 1;
  common.NumSgprs = 2;
  common.FloatMode = 3;
  common.IeeeMode = 4;
  common.FlatPtr32 = 5;
  common.ScratchSize = 6;
  common.LDSByteSize = 7;
  common.ScratchWaveOffsetReg = 8;
  _SC_HWSHADER& head = common.head;
  // Entries that are zero print nothing. One entry is set in each array, at different places, to
  // show that the index is printed with it.
  head.texResourceUsage[7] = 1;
  head.fetch4ResourceUsage[0] = 2;
  head.uavResourceUsage[31] = 3;
  head.uavReadOnlyUsage[30] = 4;
  head.texSamplerUsage = 5;
  head.constBufUsage = 6;
  // A word covers 32 constants, so word 7 starts at 7 * 32 = 224 and is labelled i224 to i255. The
  // dump lists the bool constants first, whatever the order of these lines.
  head.fConstantUsage.words[0] = 7;
  head.bConstantUsage.words[0] = 8;
  head.iConstantUsage.words[7] = 9;
  head.fArrayConstantUsage.words[1] = 10;
  for (int kind = 0; kind < 3; ++kind) {
    head.definedConstantCounts[kind] = head.internalConstantCounts[kind] = 1;
    head.definedConstants[kind] = defined;
    head.internalConstants[kind] = internal;
  }
  // COMPUTE_PGM_RSRC2 is zero here, and still its USER_SGPR line is expected, while its other
  // fields are left out.
  EXPECT_EQ(dataOf(head), R"(; ----------------- CS Data ------------------------

codeLenInByte        = 40 bytes;
objectHeaderByteSize = 4 bytes;

; launchModeFlags    = 0x000005FF
immediateSupport     = TRUE
srdTableSupport      = TRUE
immediateSupportExt  = TRUE
srdTableSupportExt   = TRUE
indirectResource     = TRUE;
indirectIntResource  = TRUE;
indirectUav          = TRUE;
externalInterface    = TRUE;
sevenDwordImageSRD   = TRUE;
reserved             = 0x00000001;

userElementCount     = 8;
;  userElements[0]      = IMM_RESOURCE 17, s5
;  userElements[1]      = PTR_RESOURCE_TABLE, Element=6 dwords, s[7:9]
;  userElements[2]      = IMM_ALU_FLOAT_CONST, 3:9 in z, s8
;  userElements[3]      = IMM_KERNEL_ARG, DirectiveOffset=2164260864, s9
;  userElements[4]      = PTR_INDIRECT_UAV, Pointer=4 dword descriptor, Element=4 dwords, s[10:11]
;  userElements[5]      = PTR_INDIRECT_RESOURCE, Pointer=2 dword address, Element=2 dwords, s[10:11]
;  userElements[6]      = IMM_DISPATCH_ID, s[12:13]
;  userElements[7]      = ???, s14
extUserElementCount  = 2;
;  extUserElements 3[0] = PTR_EXTENDED_USER_DATA, ReferencedExtUserElements=2, offset 9:12 dwords
;  extUserElements 0[1] = IMM_SAMPLER 1, offset 4 dwords
NumVgprs             = 1;
NumSgprs             = 2;
FloatMode            = 3;
IeeeMode             = 4;
FlatPtr32            = 5;
ScratchSize          = 6 dwords/thread;
LDSByteSize          = 7 bytes/workgroup (compile time only);
ScratchWaveOffsetReg = s8;
; texResourceUsage[7]     = 0x00000001
; fetch4ResourceUsage[0]  = 0x00000002
; uavResourceUsage[31]  = 0x00000003
; uavReadOnlyUsage[30]  = 0x00000004
; texSamplerUsage         = 0x00000005
; constBufUsage           = 0x00000006
;bConstantUsage[b0 to b31]  = 0x00000008
;fConstantUsage[c0 to c31]  = 0x00000007
;fArrayConstantUsage[c32 to c63]  = 0x0000000A
;iConstantUsage[i224 to i255]  = 0x00000009
;Def'ed float constants:
;  c[4] = (1.5, -2, 1e+20, 9.80909e-45)
;Def'ed int constants:
;  i[4] = (0x3FC00000, 0xC0000000, 0x60AD78EC)
;Def'ed int constants:
;  b[4] = 0x3FC00000
;Internal float constants:
;  c[5] = comp: 1, src_type: 2, src_num: 3, src_val: 0.25
;Internal int constants:
;  i[5] = comp: 1, src_type: 2, src_num: 3, src_val: 0x3E800000
;Internal bool constants:
;  b[5] = comp: 1, src_type: 2, src_num: 3, src_val: 0x3E800000

;COMPUTE_PGM_RSRC2       = 0x00000000
COMPUTE_PGM_RSRC2:USER_SGPR      = 0
)");
}

TEST(DumpHwShaderData, PrintsKernelsWithTheirHeader) {
  auto shader = recordOf<_SC_PD_HWSHADER_CS>(SC_STAGE_COMPUTE);
  // All bits but the top one are set, so each listed field shows its largest value, which tells
  // its width: USER_SGPR prints 31 for five bits, LDS_SIZE 511 for nine.
  setRegister(shader.COMPUTE_PGM_RSRC2, 0x7fffffff);
  shader.NumGDSBytes = 1;
  shader.NumThreadX = 64;
  shader.NumThreadY = 2;
  shader.NumThreadZ = 3;
  // The field prints as a flag, so 9 becomes TRUE.
  shader.bOrderedAppendEnable = 9;

  kiv_kernel_code_t header = {};
  // 5 * 2^32 = 21474836480 has nothing in its low half, so a dump that printed 32 bits would show
  // 0.
  header.size_bytes = uint64_t{5} << 32;
  std::memcpy(header.device_vendor, "KIV", 3);
  // The sixteen characters are copied without a terminating null, and the expected line must end
  // right after the last of them.
  std::memcpy(header.device_name, "sixteen letters!", 16);
  header.hsail_version_minor = 95;
  header.hsail_profile = 1;
  // Model 2 has no name in the dump and prints as UNKNOWN, while profile 1 prints as FULL.
  header.hsail_machine_model = 2;
  header.hsail_target_options = 0xab;
  header.workgroup_group_segment_byte_size = 11;
  header.kernarg_segment_byte_size = 12;
  header.workitem_private_segment_byte_size = 13;
  header.workgroup_fbarrier_count = 14;
  header.wavefront_size = 64;
  header.optimization_level = 2;
  header.kiv_version_major = 3;
  header.target_chip = E_SC_INSTRUCTION_SET_QUOR;
  header.wavefront_sgpr_count = 15;
  header.workitem_vgpr_count = 16;
  header.max_scratch_backing_memory_byte_size = 17;
  header.kernel_code_entry_byte_offset = 256;
  header.gds_segment_byte_size = 18;
  // Sets a whole word of packed flags at once, with bit 21 as the only clear one. The offset of
  // 236 bytes is written out by hand, so it has to follow any change in the header's layout before
  // that point.
  kcl::storeAs<uint32_t>(reinterpret_cast<uint8_t*>(&header) + 236,
                         0xffdfffff);  // what the registers hold, and modes
  header.enable_exception_ieee_754_fp_invalid_operation = 1;
  header.enable_exception_memory_violation = 1;
  // This reserved value is expected with a capital 0X, the one of float_mode_reserved with a small
  // 0x.
  header.enable_exception_reserved = 0x1a;
  // The order is rounding for 32 bits, rounding for 16 and 64 bits, then denormals in the same
  // order. Four different values make a swapped pair visible.
  header.float_mode = {SCMODE_ZERO, SCMODE_UP, SCMODE_FLUSH_OUTPUT, SCMODE_FLUSH_NONE};
  header.float_mode_reserved = 0x1b;
  header.debug_wavefront_private_segment_offset_sgpr = 19;
  // The buffer takes four registers, so 20 prints as 20:23.
  header.debug_private_segment_buffer_sgpr = 20;

  hsa_control_directives_t& controls = header.control_directives;
  // Ten bits for the ten directives printed below. require_no_partial_workgroups gets no value of
  // its own here, so its TRUE comes from this mask.
  controls.enabled = 0x3ff;
  // 0x25 has bits 0, 2 and 5 set: the first and third names, and UNKNOWN for the bit after the
  // last name. 0x1f on the next line sets the five bits that have names.
  controls.enable_break_exceptions = 0x25;
  controls.enable_detect_exceptions = 0x1f;
  controls.max_dynamic_group_size = 21;
  controls.max_flat_grid_size = 22;
  controls.max_flat_workgroup_size = 23;
  controls.requested_workgroups_per_cu = 24;
  // Six different values, 25 to 27 and 28 to 30, so that neither the two arrays nor their elements
  // can be mixed up unnoticed.
  for (uint32_t i = 0; i < 3; ++i) {
    controls.required_grid_size[i] = 25 + i;
    controls.required_workgroup_size[i] = 28 + i;
  }
  controls.required_dim = 3;

  shader.common.objectHeader = &header;
  // The header is decoded only if this size matches the 256 bytes that the dump expects; the end
  // of this test tries another size.
  shader.common.objectHeaderByteSize = sizeof header;
  shader.common.codeLenInByte = sizeof header;
  // Bit 9 alone makes the dump go on to the kernel code header.
  shader.common.launchModeFlags = 1u << 9;
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- CS Data ------------------------
(common)

;COMPUTE_PGM_RSRC2       = 0x7FFFFFFF
COMPUTE_PGM_RSRC2:SCRATCH_EN     = 1
COMPUTE_PGM_RSRC2:USER_SGPR      = 31
COMPUTE_PGM_RSRC2:TRAP_PRESENT   = 1
COMPUTE_PGM_RSRC2:TGID_X_EN      = 1
COMPUTE_PGM_RSRC2:TGID_Y_EN      = 1
COMPUTE_PGM_RSRC2:TGID_Z_EN      = 1
COMPUTE_PGM_RSRC2:TG_SIZE_EN     = 1
COMPUTE_PGM_RSRC2:TIDIG_COMP_CNT = 3
COMPUTE_PGM_RSRC2:EXCP_EN_MSB__OX__FN = 3
COMPUTE_PGM_RSRC2:LDS_SIZE       = 511
COMPUTE_PGM_RSRC2:EXCP_EN        = 127
NumGDSBytes                      = 1
NumThreadX                       = 64
NumThreadY                       = 2
NumThreadZ                       = 3
bOrderedAppendEnable             = TRUE
; ----------------- HSA Kernel Code Header ------------------------
size_bytes                                     = 21474836480
device_vendor                                  = KIV
device_name                                    = sixteen letters!
hsail_version_major                            = 0
hsail_version_minor                            = 95
hsail_profile                                  = FULL
hsail_machine_model                            = UNKNOWN
hsail_target_options                           = 0xAB
kernarg_segment_byte_size                      = 12
workgroup_group_segment_byte_size              = 11
workitem_private_segment_byte_size             = 13
workgroup_fbarrier_count                       = 14
wavefront_size                                 = 64
optimization_level                             = 2
;Control Directives:
  enable_break_exceptions = [INVALID_OPERATON, OVERFLOW, UNKNOWN]
  enable_detect_exceptions = [INVALID_OPERATON, DIVIDE_BY_ZERO, OVERFLOW, UNDERFLOW, INEXACT]
  max_dynamic_group_size = 21
  max_flat_grid_size = 22
  max_flat_workgroup_size = 23
   requested_workgroups_per_cu = 24
   required_grid_size = (25, 26, 27)
   required_workgroup_size = (28, 29, 30)
   required_dim = 3
   require_no_partial_workgroups = TRUE
; ----------------- HSA KIV Kernel Code Header ------------------------
kiv_version_major                              = 3
kiv_version_minor                              = 0
target_chip                                    = Quor
wavefront_sgpr_count                           = 15
workitem_vgpr_count                            = 16
kernarg_segment_arguments_byte_size            = 0
max_scratch_backing_memory_byte_size           = 17
kernel_code_entry_byte_offset                  = 256
gds_segment_byte_size                          = 18
enable_sgpr_private_segment_buffer             = TRUE
enable_sgpr_dispatch_ptr                       = TRUE
enable_sgpr_queue_ptr                          = TRUE
enable_sgpr_kernarg_segment_ptr                = TRUE
enable_sgpr_dispatch_id                        = TRUE
enable_sgpr_flat_scratch_init                  = TRUE
enable_sgpr_grid_workgroup_count_x             = TRUE
enable_sgpr_grid_workgroup_count_y             = TRUE
enable_sgpr_grid_workgroup_count_z             = TRUE
enable_sgpr_workgroup_id_x                     = TRUE
enable_sgpr_workgroup_id_y                     = TRUE
enable_sgpr_workgroup_id_z                     = TRUE
enable_sgpr_workgroup_info                     = TRUE
enable_sgpr_private_segment_wave_byte_offset   = TRUE
enable_vgpr_workitem_id                        = X, Y, Z
enable_trap_handler                            = TRUE
enable_dx10_clamp                              = TRUE
enable_ieee_mode                               = TRUE
enable_ordered_append_gds                      = TRUE
private_element_size                           = 16 bytes
is_debug_supported                             = TRUE
enable_exception_ieee_754_fp_invalid_operation = TRUE
enable_exception_memory_violation              = TRUE
enable_exception_reserved                      = 0X1A
float_mode_round_32                            = ROUND_TO_ZERO
float_mode_round_16_64                         = ROUND_TO_PLUS_INFINITY
float_mode_denorm_32                           = FLUSH_OUTPUT
float_mode_denorm_16_64                        = FLUSH_NONE
float_mode_reserved                            = 0x1B
debug_wavefront_private_segment_offset_sgpr    = 19
debug_private_segment_buffer_sgpr              = 20:23
)");

  // With 192 bytes the dump must not read the header's fields, though the pointer is still set.
  // One message takes the place of both header sections.
  shader.common.objectHeaderByteSize = 192;
  const std::string text = dataOf(shader.common.head);
  // The searched line is 40 characters long with its newline, so the comparison starts right after
  // it and runs to the end of the dump.
  EXPECT_EQ(
      text.substr(text.find("bOrderedAppendEnable             = TRUE\n") + 40),
      "; Unable to display HSA/KIV Kernel Code Header as objectHeaderByteSize does not match expected size "
      "of 256 bytes\n");
}

TEST(DumpHwShaderData, PrintsDomainShaders) {
  auto shader = recordOf<_SC_PD_HWSHADER_VS>(SC_STAGE_DOMAIN);
  shader.inputCount = 2;
  // The fourth value is the first register and the fifth the number of registers after it: 5 and 2
  // print as v[5:7]. The next input has 0 there and prints as v200 alone, and its usage 26 has no
  // name.
  shader.inputs[0] = {SCUSAGE_VERTEXID, 1, 15, 5, 2, 0};
  shader.inputs[1] = {26, 0, 1, 200, 0, 0};
  shader.outputCount = 1;
  shader.outputs[0] = {SCUSAGE_POSITION, 2, 3, 1, 1, 0};
  shader.patchConstantCount = 1;
  shader.patchConstants[0] = {4, 5, {}};
  // The flag replaces the list of control points by "Unknown usage". The hull shader test, which
  // leaves it clear and has no points, gets "No used input control point" instead.
  shader.controlPoints.indexUnknown = 1;
  // Every second bit is set, so neighbouring one-bit fields differ: SO_BASE1_EN and SO_BASE3_EN
  // appear, and the clear ones between them print nothing. USER_SGPR lies in bits 1 to 5, which
  // read 10101, or 21.
  setRegister(shader.SPI_SHADER_PGM_RSRC2_VS, 0xaaaaaaaa);
  setRegister(shader.PA_CL_VS_OUT_CNTL, 0x55555555);
  // The fields of this register print even at zero, as VS_EXPORTS_FOG = 0 shows. VS_EXPORT_COUNT
  // is bits 1 to 5 of 0x78, which is 28.
  setRegister(shader.SPI_VS_OUT_CONFIG, 0x12345678);
  // Four bits belong to each position export, lowest first, so the digits come out as 1, 2, 3, 4.
  shader.SPI_SHADER_POS_FORMAT = 0x4321;
  // Bits 8 to 11 hold the mask 11 and bits 4 to 6 the stream 7. Only one of the two is printed,
  // depending on USE_RAST_STREAM_MASK. The low digit 5 turns on streams 0 and 2.
  setRegister(shader.VGT_STRMOUT_CONFIG, 0x80000b75);
  shader.vgprCompCnt = 1;
  shader.exportVertexSize = 2;
  shader.lsStride = 3;
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- VS Data ------------------------
; Input Semantic Mappings
;   [0] vertexid, usageIdx  1, channelMask 15, v[5:7]
;   [1] ???, usageIdx  0, channelMask  1, v200
; Output Semantic Mappings
;   [0] position, usageIdx  2, paramIdx 3 d16 pair
; ----------------- DS Data ------------------------
; Input Patch Constant Usage
;   [0] numberIdx  4, channelMask  5
; Input Control Point Usage
;   Unknown usage
(common)

; SPI_SHADER_PGM_RSRC2_VS = 0xAAAAAAAA
SSPRV:USER_SGPR             = 21
SSPRV:OC_LDS_EN             = 1
SSPRV:SO_BASE1_EN           = 1
SSPRV:SO_BASE3_EN           = 1
SSPRV:EXCP_EN               = 341
; PA_CL_VS_OUT_CNTL       = 0x55555555
PCVOC:CLIP_DIST_ENA_0       = 1
PCVOC:CLIP_DIST_ENA_2       = 1
PCVOC:CLIP_DIST_ENA_4       = 1
PCVOC:CLIP_DIST_ENA_6       = 1
PCVOC:CULL_DIST_ENA_0       = 1
PCVOC:CULL_DIST_ENA_2       = 1
PCVOC:CULL_DIST_ENA_4       = 1
PCVOC:CULL_DIST_ENA_6       = 1
PCVOC:USE_VTX_POINT_SIZE    = 1
PCVOC:USE_VTX_RENDER_TARGET_INDX   = 1
PCVOC:USE_VTX_KILL_FLAG     = 1
PCVOC:VS_OUT_CCDIST0_VEC_ENA   = 1
PCVOC:VS_OUT_MISC_SIDE_BUS_ENA   = 1
; SPI_VS_OUT_CONFIG       = 0x12345678
SVOC:VS_EXPORT_COUNT        = 28
SVOC:VS_HALF_PACK           = 1
SVOC:VS_EXPORTS_FOG         = 0
SVOC:VS_OUT_FOG_VEC_ADDR    = 22
; SPI_SHADER_POS_FORMAT     = 0x00004321
SSPF:POS0_EXPORT_FORMAT     = 1
SSPF:POS1_EXPORT_FORMAT     = 2
SSPF:POS2_EXPORT_FORMAT     = 3
SSPF:POS3_EXPORT_FORMAT     = 4
VGT_STRMOUT_CONFIG = 0x80000b75
VGT_STRMOUT_CONFIG:RAST_STREAM_MASK = 11
VGT_STRMOUT_CONFIG:STREAMOUT_0_EN = 1
VGT_STRMOUT_CONFIG:STREAMOUT_1_EN = 0
VGT_STRMOUT_CONFIG:STREAMOUT_2_EN = 1
VGT_STRMOUT_CONFIG:STREAMOUT_3_EN = 0
vgprCompCnt = 1
exportVertexSize = 2
lsStride = 3
)");

  // Vertex shaders lack the middle part.
  shader.common.head.shaderStage = SC_STAGE_VERTEX;
  // The dump still has to come back with this count, which goes far beyond the two inputs filled
  // above. The checks below look at other parts of the text.
  shader.inputCount = UINT32_MAX;
  // The rest of the register stays as it was, so the dump now shows the stream number 7 instead of
  // the mask.
  shader.VGT_STRMOUT_CONFIG.USE_RAST_STREAM_MASK = 0;
  const std::string text = dataOf(shader.common.head);
  EXPECT_EQ(text.find("DS Data"), std::string::npos);
  EXPECT_NE(text.find("VGT_STRMOUT_CONFIG:RAST_STREAM = 7\n"), std::string::npos);
}

TEST(DumpHwShaderData, PrintsPixelShaders) {
  auto shader = recordOf<_SC_PD_HWSHADER_PS>(SC_STAGE_PIXEL);
  shader.inputCount = 2;
  // The fifth value chooses the default, 3 for {1,1,1,1}, and the ninth the default of the pair's
  // second half, 2 for {1,1,1,0}.
  shader.inputs[0] = {SCUSAGE_COLOR, 1, 15, 2, 3, 1, 1, 1, 2, 1, 1, 0, {}};
  // The ninth value is 2 here as well, but this input is no d16 pair, so no DefaultVal2 may
  // appear.
  shader.inputs[1] = {SCUSAGE_FOG, 0, 1, 3, 0, 0, 0, 0, 2, 0, 0, 0, {}};
  // The 24 set bits fill the six fields exactly: 1 + 5 + 1 + 1 + 8 + 8.
  setRegister(shader.SPI_SHADER_PGM_RSRC2_PS, 0x00ffffff);
  shader.SPI_SHADER_Z_FORMAT = 9;
  setRegister(shader.SPI_PS_IN_CONTROL, 0xffff);
  // Bits 0 and 15 are the first and the last input named in the expected text, and the clear ones
  // between them are left out.
  shader.SPI_PS_INPUT_ADDR = 0x8001;
  // Conservative Z is bits 13 and 14, of which only the upper is set, so it prints as 2. Z_ORDER
  // is bits 4 and 5 with the lower one set, hence 1.
  setRegister(shader.DB_SHADER_CONTROL, 0x5555);
  // Each output has four bits, so the lowest and the highest digit stand for outputs 0 and 7.
  shader.CB_SHADER_MASK = 0xf000000f;
  shader.posFloatLocation = 4;
  // Expected as 1, since the dump treats it as a flag; dx9TexCubeMask below keeps its value.
  shader.runAtSampleRate = 5;
  shader.dx9TexCubeMask = 6;
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- PS Data ------------------------
; Input Semantic Mappings
;   [0] color, usageIdx  1, channelMask 15, param2 d16 pair, DefaultVal={1,1,1,1}, DefaultVal2={1,1,1,0} FlatShade Linear Custom
;   [1] fog, usageIdx  0, channelMask  1, param3, DefaultVal={0,0,0,0}
(common)

; SPI_SHADER_PGM_RSRC2_PS = 0x00FFFFFF
SSPRP:SCRATCH_EN            = 1
SSPRP:USER_SGPR             = 31
SSPRP:TRAP_PRESENT          = 1
SSPRP:WAVE_CNT_EN           = 1
SSPRP:EXTRA_LDS_SIZE        = 255
SSPRP:EXCP_EN               = 255
; SPI_SHADER_Z_FORMAT     = 0x00000009
SPZF:Z_EXPORT_FORMAT        = 9; SPI_SHADER_32_ABGR
; SPI_PS_IN_CONTROL       = 0x0000FFFF
SPIC:NUM_INTERP             = 63
SPIC:PARAM_GEN              = 1
SPIC:FOG_ADDR               = 127
SPIC:BC_OPTIMIZE_DISABLE    = 1
SPIC:PASS_FOG_THROUGH_PS    = 1
; SPI_PS_INPUT_ADDR       = 0x00008001
SPIA:PERSP_SAMPLE_ENA       = 1
SPIA:POS_FIXED_PT_ENA       = 1
; DB_SHADER_CONTROL       = 0x00005555
DB:Z_EXPORT_ENABLE       = 1
DB:STENCIL_OP_VAL_EXPORT_ENABLE   = 1
DB:Z_ORDER                  = 1
DB:KILL_ENABLE              = 1
DB:MASK_EXPORT_ENABLE       = 1
DB:EXEC_ON_NOOP             = 1
DB:DEPTH_BEFORE_SHADER      = 1
DB:CONSERVATIVE_Z_EXPORT    = 2; EXPORT_GREATER_THAN_Z
; CB_SHADER_MASK          = 0xF000000F
CB:OUTPUT0_ENABLE           = 15
CB:OUTPUT7_ENABLE           = 15

posFloatLocation            = 4

runAtSampleRate = 1

dx9TexCubeMask           = 0x00000006
)");
}

TEST(DumpHwShaderData, PrintsGeometryShaders) {
  auto shader = recordOf<_SC_PD_HWSHADER_GS>(SC_STAGE_GEOMETRY);
  shader.inputs.count = 1;
  shader.inputs.entries[0] = {2, 13, 7, 0};
  setRegister(shader.SPI_SHADER_PGM_RSRC2_GS, 0xffff);
  // Three types lie at bits 0, 8 and 16, but the fourth starts at bit 22 and shares a byte with
  // the third: 0xc2 splits into 2 in its low six bits and 3 above them. Bit 31 is the flag for a
  // type per stream.
  setRegister(shader.VGT_GS_OUT_PRIM_TYPE, 0x80c20201);
  // Bit 0 is the enable and the count starts at bit 2: 0x1fd >> 2 = 127. The clear bit 1 shows
  // that it isn't taken into the count.
  setRegister(shader.VGT_GS_INSTANCE_CNT, 0x1fd);
  shader.maxOutputVertexCount = 3;
  // Streams of size zero are skipped, so the one line printed must carry index 2.
  shader.streamVertexSize[2] = 4;
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- GS Data ------------------------
; Input Usage
;   [0] vertexIdx  2, elementIdx 13, channelMask  7
(common)

; SPI_SHADER_PGM_RSRC2_GS = 0x0000FFFF
SSPRP::SCRATCH_EN         = 1
SSPRP::USER_SGPR          = 31
SSPRP::TRAP_PRESENT       = 1
SSPRP::EXCP_EN            = 511
; VGT_GS_OUT_PRIM_TYPE    = 0x80C20201
VGOPT:OUTPRIM_TYPE        = 1
VGOPT:OUTPRIM_TYPE_1      = 2
VGOPT:OUTPRIM_TYPE_2      = 2
VGOPT:OUTPRIM_TYPE_3      = 3
VGOPT:UNIQUE_TYPE_PER_STREAM = 1
; VGT_GS_INSTANCE_CNT     = 0x000001FD
VGIC:ENABLE               = 1
VGIC:CNT                  = 127
; maxOutputVertexCount     = 3
; streamVertexSize[2] = 4

)");
}

TEST(DumpHwShaderData, PrintsHullShaders) {
  auto shader = recordOf<_SC_PD_HWSHADER_HS>(SC_STAGE_HULL);
  // The 18 set bits fill the fields exactly: 1 + 5 + 1 + 1 + 1 + 9. Inputs and control points stay
  // empty, which brings out the two "No used" lines.
  setRegister(shader.SPI_SHADER_PGM_RSRC2_HS, 0x3ffff);
  EXPECT_EQ(stageDataOf(shader.common.head), R"(; ----------------- HS Data ------------------------
; Input Usage
;   No used inputs
; Input Control Point Usage
;   No used input control point
(common)

; SPI_SHADER_PGM_RSRC2_HS = 0x0003FFFF
SSPRH:SCRATCH_EN            = 1
SSPRH:USER_SGPR             = 31
SSPRH:TRAP_PRESENT          = 1
SSPRH:OC_LDS_EN             = 1
SSPRH:TG_SIZE_EN            = 1
SSPRH:EXCP_EN              = 511
)");
}

}  // namespace
