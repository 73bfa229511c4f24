#pragma once
#include "sc/brig/control_directives.h"
#include "sc/client.h"

// What a finished shader of a PD-family chip looks like to the client: an output record for each stage, whose
// size stands in its first word, and the header in front of a kernel's code. The client supplies the record.

// ---- lists in the records ----

// What a user-data element holds. The numbers stand in the records.
enum SCUserDataClass : uint32_t {
  IMM_RESOURCE,
  IMM_SAMPLER,
  IMM_CONST_BUFFER,
  IMM_VERTEX_BUFFER,
  IMM_UAV,
  IMM_ALU_FLOAT_CONST,
  IMM_ALU_BOOL32_CONST,
  IMM_GDS_COUNTER_RANGE,
  IMM_GDS_MEMORY_RANGE,
  IMM_GWS_BASE,
  IMM_WORK_ITEM_RANGE,
  IMM_WORK_GROUP_RANGE,
  IMM_DISPATCH_ID,
  IMM_SCRATCH_BUFFER,
  IMM_HEAP_BUFFER,
  IMM_KERNEL_ARG,
  SUB_PTR_FETCH_SHADER,
  PTR_RESOURCE_TABLE,
  PTR_INTERNAL_RESOURCE_TABLE,
  PTR_SAMPLER_TABLE,
  PTR_CONST_BUFFER_TABLE,
  PTR_VERTEX_BUFFER_TABLE,
  PTR_SO_BUFFER_TABLE,
  PTR_UAV_TABLE,
  PTR_INTERNAL_GLOBAL_TABLE,
  PTR_EXTENDED_USER_DATA,
  PTR_INDIRECT_RESOURCE,
  PTR_INDIRECT_INTERNAL_RESOURCE,
  PTR_INDIRECT_UAV,
  IMM_CONTEXT_BASE,
  IMM_LDS_ESGS_SIZE,
  IMM_GLOBAL_OFFSET,
  IMM_GENERIC_USER_DATA,
};

// Scalar registers that the client has to fill before the shader starts.
struct _SC_PD_USER_DATA_ELEMENT {
  SCUserDataClass dataClass;
  uint32_t value;          // bits 0 to 23: slot, offset or count; the rest by class
  uint32_t firstRegister;  // of an extended element, its dword in the extended table
  uint32_t registerCount;  // bits 24 to 31, of an extended element: the table that holds it
};
static_assert(sizeof(_SC_PD_USER_DATA_ELEMENT) == 16);

// What a declared input or output is for.
enum SCUsage : uint8_t {
  SCUSAGE_POSITION,
  SCUSAGE_POINTSIZE,
  SCUSAGE_COLOR,
  SCUSAGE_BACKCOLOR,
  SCUSAGE_FOG,
  SCUSAGE_PRIMCOORD,
  SCUSAGE_GENERIC,
  SCUSAGE_CLIPDISTANCE,
  SCUSAGE_CULLDISTANCE,
  SCUSAGE_PRIMITIVEID,
  SCUSAGE_VERTEXID,
  SCUSAGE_INSTANCEID,
  SCUSAGE_ISFRONTFACE,
  SCUSAGE_LOD,
  SCUSAGE_COLORING,
  SCUSAGE_NODE_COLORING,
  SCUSAGE_NORMAL,
  SCUSAGE_RENDERTARGET_ARRAY_INDEX,
  SCUSAGE_VIEWPORT_ARRAY_INDEX,
  SCUSAGE_UNDEFINED,
  SCUSAGE_SAMPLE_INDEX,
  SCUSAGE_EDGE_TESSFACTOR,
  SCUSAGE_INSIDE_TESSFACTOR,
  SCUSAGE_DETAIL_TESSFACTOR,
  SCUSAGE_DENSITY_TESSFACTOR,
  SCUSAGE_STREAMID,
};

struct SCVertexInput {
  uint8_t usage;
  uint8_t usageIndex;
  uint16_t mask : 4;
  uint16_t reg : 8;
  uint16_t highestComponent : 2;
  uint16_t reserved : 2;
};
static_assert(sizeof(SCVertexInput) == 4);

struct SCPixelInput {
  uint8_t usage;
  uint8_t usageIndex;
  uint16_t mask : 4;
  uint16_t reg : 8;
  uint16_t defaultValue : 2;  // 0 (0,0,0,0), 1 (0,0,0,1), 2 (1,1,1,0), 3 (1,1,1,1)
  uint16_t flatShading : 1;
  uint16_t linear : 1;
  uint8_t custom : 1;
  uint8_t secondDefaultValue : 2;
  uint8_t d16 : 1;
  uint8_t pair : 1;
  uint8_t reserved0 : 3;
  uint8_t reserved1[3];
};
static_assert(sizeof(SCPixelInput) == 8);

struct SCShaderOutput {
  uint8_t usage;
  uint8_t usageIndex;
  uint8_t parameter;
  uint8_t d16 : 1;
  uint8_t pair : 1;
  uint8_t reserved : 6;
};
static_assert(sizeof(SCShaderOutput) == 4);

// One element that is read from a list of elements, or from one for each vertex.
struct SCUsedConstant {
  uint8_t element;
  uint8_t mask;
  uint8_t reserved[2];
};
struct SCUsedElement {
  uint8_t vertex;
  uint8_t element;
  uint8_t mask;
  uint8_t reserved;
};
struct SCUsedElements {
  uint32_t indexUnknown;  // an element was read whose index isn't known
  uint32_t count;
  SCUsedElement entries[1024];
};
static_assert(sizeof(SCUsedElements) == 4104);

// ---- what all stages have ----

// What the wave's mode register starts with. The kernel code header has it, too.
struct SCFloatMode {
  enum Round : uint8_t { NEAREST, UP, DOWN, ZERO };
  enum Denorm : uint8_t { FLUSH_ALL, FLUSH_OUTPUT, FLUSH_SOURCE, FLUSH_NONE };

  uint8_t round32 : 2;
  uint8_t round16_64 : 2;
  uint8_t denorm32 : 2;
  uint8_t denorm16_64 : 2;
};
static_assert(sizeof(SCFloatMode) == 1);

struct _SC_PD_HWSHADER {
  _SC_HWSHADER head;
  void* objectHeader;  // the code with what stands before it; null when there is none
  uint32_t objectHeaderByteSize;
  uint32_t codeLenInByte;  // the object header included
  uint32_t reserved[2];
  uint32_t launchModeFlags;
  uint32_t userElementCount;
  _SC_PD_USER_DATA_ELEMENT* userElements;
  uint32_t extUserElementCount;
  _SC_PD_USER_DATA_ELEMENT* extUserElements;
  uint32_t NumVgprs;
  uint32_t NumSgprs;
  uint32_t FloatMode;  // an SCFloatMode
  uint32_t dx10Clamp;
  uint32_t IeeeMode;
  uint32_t usesPrimitiveId;
  uint32_t FlatPtr32;
  uint32_t ScratchSize;  // in words for each work-item
  uint32_t LDSByteSize;
  uint16_t ScratchWaveOffsetReg;     // 0xffff: none
  uint16_t privateSegmentBufferReg;  // 0xffff: none
  // Null and 0 without debug information.
  const char* debugDataName;
  const void* debugData;
  uint32_t debugDataSize;
  const char* scratchOffsetName;
  uint32_t* scratchOffsets;  // of the scratch buffers, in words
  uint32_t scratchOffsetsSize;
};
SC_OFFSET(_SC_PD_HWSHADER, objectHeader, 2464);
SC_OFFSET(_SC_PD_HWSHADER, codeLenInByte, 2476);
SC_OFFSET(_SC_PD_HWSHADER, launchModeFlags, 2488);
SC_OFFSET(_SC_PD_HWSHADER, userElements, 2496);
SC_OFFSET(_SC_PD_HWSHADER, extUserElementCount, 2504);
SC_OFFSET(_SC_PD_HWSHADER, extUserElements, 2512);
SC_OFFSET(_SC_PD_HWSHADER, NumVgprs, 2520);
SC_OFFSET(_SC_PD_HWSHADER, FloatMode, 2528);
SC_OFFSET(_SC_PD_HWSHADER, LDSByteSize, 2552);
SC_OFFSET(_SC_PD_HWSHADER, privateSegmentBufferReg, 2558);
SC_OFFSET(_SC_PD_HWSHADER, debugDataName, 2560);
SC_OFFSET(_SC_PD_HWSHADER, debugDataSize, 2576);
SC_OFFSET(_SC_PD_HWSHADER, scratchOffsetName, 2584);
SC_OFFSET(_SC_PD_HWSHADER, scratchOffsetsSize, 2600);
static_assert(sizeof(_SC_PD_HWSHADER) == 2608);

// ---- compute ----

struct SC_COMPUTE_PGM_RSRC2 {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t TGID_X_EN : 1;
  uint32_t TGID_Y_EN : 1;
  uint32_t TGID_Z_EN : 1;
  uint32_t TG_SIZE_EN : 1;
  uint32_t TIDIG_COMP_CNT : 2;
  uint32_t EXCP_EN_MSB__OX__FN : 2;
  uint32_t LDS_SIZE : 9;
  uint32_t EXCP_EN : 7;
  uint32_t reserved : 1;
};
static_assert(sizeof(SC_COMPUTE_PGM_RSRC2) == 4);

struct _SC_PD_HWSHADER_CS {
  _SC_PD_HWSHADER common;
  SC_COMPUTE_PGM_RSRC2 COMPUTE_PGM_RSRC2;
  uint32_t NumGDSBytes;
  uint32_t NumThreadX;
  uint32_t NumThreadY;
  uint32_t NumThreadZ;
  uint32_t bOrderedAppendEnable;
};
SC_OFFSET(_SC_PD_HWSHADER_CS, COMPUTE_PGM_RSRC2, 2608);
SC_OFFSET(_SC_PD_HWSHADER_CS, bOrderedAppendEnable, 2628);
static_assert(sizeof(_SC_PD_HWSHADER_CS) == 2632);

// Stands in front of a kernel's machine code.
struct kiv_kernel_code_t {
  uint64_t size_bytes;
  char device_vendor[16];
  char device_name[16];  // without an end when it fills the field
  uint32_t hsail_version_major;
  uint32_t hsail_version_minor;
  uint8_t hsail_profile;        // 0 base, 1 full
  uint8_t hsail_machine_model;  // 0 small, 1 large
  uint16_t hsail_target_options;
  uint32_t workgroup_group_segment_byte_size;
  uint64_t kernarg_segment_byte_size;
  uint32_t workitem_private_segment_byte_size;
  uint32_t workgroup_fbarrier_count;
  uint8_t wavefront_size;
  uint8_t optimization_level;
  uint8_t reserved0[6];
  hsa_control_directives_t control_directives;
  uint32_t kiv_version_major;
  uint32_t kiv_version_minor;
  int32_t target_chip;  // an E_SC_INSTRUCTION_SET_
  uint16_t wavefront_sgpr_count;
  uint16_t workitem_vgpr_count;
  uint64_t kernarg_segment_arguments_byte_size;
  uint64_t max_scratch_backing_memory_byte_size;
  uint64_t kernel_code_entry_byte_offset;
  uint32_t gds_segment_byte_size;

  // What lies in registers when the kernel starts. They are filled in the order of kKernelInputs.
  uint32_t enable_sgpr_private_segment_buffer : 1;
  uint32_t enable_sgpr_dispatch_ptr : 1;
  uint32_t enable_sgpr_queue_ptr : 1;
  uint32_t enable_sgpr_kernarg_segment_ptr : 1;
  uint32_t enable_sgpr_dispatch_id : 1;
  uint32_t enable_sgpr_flat_scratch_init : 1;
  uint32_t enable_sgpr_grid_workgroup_count_x : 1;
  uint32_t enable_sgpr_grid_workgroup_count_y : 1;
  uint32_t enable_sgpr_grid_workgroup_count_z : 1;
  uint32_t reserved1 : 7;
  uint32_t enable_sgpr_workgroup_id_x : 1;
  uint32_t enable_sgpr_workgroup_id_y : 1;
  uint32_t enable_sgpr_workgroup_id_z : 1;
  uint32_t enable_sgpr_workgroup_info : 1;
  uint32_t enable_sgpr_private_segment_wave_byte_offset : 1;
  uint32_t enable_vgpr_workitem_id : 2;  // 0: x, 1: x and y, 2: x, y and z
  uint32_t enable_trap_handler : 1;

  uint32_t enable_dx10_clamp : 1;
  uint32_t enable_ieee_mode : 1;
  uint32_t enable_ordered_append_gds : 1;
  uint32_t private_element_size : 2;  // a power of two, from 2 bytes on
  uint32_t is_debug_supported : 1;
  uint32_t reserved2 : 2;

  uint16_t enable_exception_ieee_754_fp_invalid_operation : 1;
  uint16_t enable_exception_fp_denormal_source : 1;
  uint16_t enable_exception_ieee_754_fp_division_by_zero : 1;
  uint16_t enable_exception_ieee_754_fp_overflow : 1;
  uint16_t enable_exception_ieee_754_fp_underflow : 1;
  uint16_t enable_exception_ieee_754_fp_inexact : 1;
  uint16_t enable_exception_int_divide_by_zero : 1;
  uint16_t enable_exception_address_watch : 1;
  uint16_t enable_exception_memory_violation : 1;
  uint16_t enable_exception_reserved : 7;

  SCFloatMode float_mode;
  uint8_t float_mode_reserved;
  uint16_t debug_wavefront_private_segment_offset_sgpr;  // 0xffff: none
  uint16_t debug_private_segment_buffer_sgpr;            // the first of four; 0xffff: none
  uint8_t reserved3[8];
};
SC_OFFSET(kiv_kernel_code_t, hsail_version_major, 40);
SC_OFFSET(kiv_kernel_code_t, kernarg_segment_byte_size, 56);
SC_OFFSET(kiv_kernel_code_t, wavefront_size, 72);
SC_OFFSET(kiv_kernel_code_t, control_directives, 80);
SC_OFFSET(kiv_kernel_code_t, kiv_version_major, 192);
SC_OFFSET(kiv_kernel_code_t, target_chip, 200);
SC_OFFSET(kiv_kernel_code_t, kernarg_segment_arguments_byte_size, 208);
SC_OFFSET(kiv_kernel_code_t, kernel_code_entry_byte_offset, 224);
SC_OFFSET(kiv_kernel_code_t, gds_segment_byte_size, 232);
SC_OFFSET(kiv_kernel_code_t, float_mode, 242);
SC_OFFSET(kiv_kernel_code_t, debug_wavefront_private_segment_offset_sgpr, 244);
SC_OFFSET(kiv_kernel_code_t, reserved3, 248);
static_assert(sizeof(kiv_kernel_code_t) == 256);

// ---- vertex and domain ----

struct SC_SPI_SHADER_PGM_RSRC2_VS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t OC_LDS_EN : 1;
  uint32_t SO_BASE0_EN : 1;
  uint32_t SO_BASE1_EN : 1;
  uint32_t SO_BASE2_EN : 1;
  uint32_t SO_BASE3_EN : 1;
  uint32_t SO_EN : 1;
  uint32_t EXCP_EN : 9;
  uint32_t reserved0 : 2;
  uint32_t WAVE_CNT_EN : 1;
  uint32_t reserved1 : 7;
};

struct SC_PA_CL_VS_OUT_CNTL {
  uint32_t CLIP_DIST_ENA : 8;  // a bit for each distance
  uint32_t CULL_DIST_ENA : 8;
  uint32_t USE_VTX_POINT_SIZE : 1;
  uint32_t USE_VTX_EDGE_FLAG : 1;
  uint32_t USE_VTX_RENDER_TARGET_INDX : 1;
  uint32_t USE_VTX_VIEWPORT_INDX : 1;
  uint32_t USE_VTX_KILL_FLAG : 1;
  uint32_t VS_OUT_MISC_VEC_ENA : 1;
  uint32_t VS_OUT_CCDIST0_VEC_ENA : 1;
  uint32_t VS_OUT_CCDIST1_VEC_ENA : 1;
  uint32_t VS_OUT_MISC_SIDE_BUS_ENA : 1;
  uint32_t USE_VTX_GS_CUT_FLAG : 1;
  uint32_t reserved : 6;
};

struct SC_SPI_VS_OUT_CONFIG {
  uint32_t reserved0 : 1;
  uint32_t VS_EXPORT_COUNT : 5;
  uint32_t VS_HALF_PACK : 1;
  uint32_t VS_EXPORTS_FOG : 1;
  uint32_t VS_OUT_FOG_VEC_ADDR : 5;
  uint32_t reserved1 : 19;
};

struct SC_VGT_STRMOUT_CONFIG {
  uint32_t STREAMOUT_0_EN : 1;
  uint32_t STREAMOUT_1_EN : 1;
  uint32_t STREAMOUT_2_EN : 1;
  uint32_t STREAMOUT_3_EN : 1;
  uint32_t RAST_STREAM : 3;
  uint32_t reserved0 : 1;
  uint32_t RAST_STREAM_MASK : 4;
  uint32_t reserved1 : 19;
  uint32_t USE_RAST_STREAM_MASK : 1;
};

struct _SC_PD_HWSHADER_VS {
  _SC_PD_HWSHADER common;
  uint32_t inputCount;
  SCVertexInput inputs[32];  // the client gives usages, the shader what it does with them
  uint32_t outputCount;
  SCShaderOutput outputs[32];
  SC_SPI_SHADER_PGM_RSRC2_VS SPI_SHADER_PGM_RSRC2_VS;
  SC_PA_CL_VS_OUT_CNTL PA_CL_VS_OUT_CNTL;
  SC_SPI_VS_OUT_CONFIG SPI_VS_OUT_CONFIG;
  uint32_t SPI_SHADER_POS_FORMAT;  // 4 bits for each of four exports
  SC_VGT_STRMOUT_CONFIG VGT_STRMOUT_CONFIG;
  uint32_t vgprCompCnt;
  uint32_t exportVertexSize;
  uint32_t lsStride;
  uint32_t vsCompilerFlag;
  // Domain shaders.
  uint32_t patchConstantUnknown;  // one was read whose index isn't known
  uint32_t patchConstantCount;
  SCUsedConstant patchConstants[32];
  SCUsedElements controlPoints;
};
SC_OFFSET(_SC_PD_HWSHADER_VS, inputs, 2612);
SC_OFFSET(_SC_PD_HWSHADER_VS, outputs, 2744);
SC_OFFSET(_SC_PD_HWSHADER_VS, SPI_SHADER_PGM_RSRC2_VS, 2872);
SC_OFFSET(_SC_PD_HWSHADER_VS, vsCompilerFlag, 2904);
SC_OFFSET(_SC_PD_HWSHADER_VS, patchConstants, 2916);
SC_OFFSET(_SC_PD_HWSHADER_VS, controlPoints, 3044);
static_assert(sizeof(_SC_PD_HWSHADER_VS) == 7152);

// ---- geometry ----

struct SC_SPI_SHADER_PGM_RSRC2_GS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 16;
};

struct SC_VGT_GS_OUT_PRIM_TYPE {
  uint32_t OUTPRIM_TYPE : 6;
  uint32_t reserved0 : 2;
  uint32_t OUTPRIM_TYPE_1 : 6;
  uint32_t reserved1 : 2;
  uint32_t OUTPRIM_TYPE_2 : 6;
  uint32_t OUTPRIM_TYPE_3 : 6;
  uint32_t reserved2 : 3;
  uint32_t UNIQUE_TYPE_PER_STREAM : 1;
};

struct SC_VGT_GS_INSTANCE_CNT {
  uint32_t ENABLE : 1;
  uint32_t reserved0 : 1;
  uint32_t CNT : 7;
  uint32_t reserved1 : 23;
};

struct _SC_PD_HWSHADER_GS {
  _SC_PD_HWSHADER common;
  SC_SPI_SHADER_PGM_RSRC2_GS SPI_SHADER_PGM_RSRC2_GS;
  SC_VGT_GS_OUT_PRIM_TYPE VGT_GS_OUT_PRIM_TYPE;
  SC_VGT_GS_INSTANCE_CNT VGT_GS_INSTANCE_CNT;
  _SC_PD_HWSHADER_VS copyShader;
  uint32_t maxOutputVertexCount;
  uint32_t streamVertexSize[4];
  uint32_t gsCompilerFlag;
  SCUsedElements inputs;
};
SC_OFFSET(_SC_PD_HWSHADER_GS, copyShader, 2624);
SC_OFFSET(_SC_PD_HWSHADER_GS, maxOutputVertexCount, 9776);
SC_OFFSET(_SC_PD_HWSHADER_GS, inputs, 9800);
static_assert(sizeof(_SC_PD_HWSHADER_GS) == 13904);

// ---- hull ----

struct SC_SPI_SHADER_PGM_RSRC2_HS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t OC_LDS_EN : 1;
  uint32_t TG_SIZE_EN : 1;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 14;
};

struct _SC_PD_HWSHADER_HS {
  _SC_PD_HWSHADER common;
  SC_SPI_SHADER_PGM_RSRC2_HS SPI_SHADER_PGM_RSRC2_HS;
  uint32_t tessellation0[5];
  uint32_t tessFactorBytes;
  uint32_t tessDomain;
  uint32_t tessellation5[4];
  SCUsedElements inputs;
  SCUsedElements controlPoints;
};
SC_OFFSET(_SC_PD_HWSHADER_HS, tessFactorBytes, 2632);
SC_OFFSET(_SC_PD_HWSHADER_HS, inputs, 2656);
SC_OFFSET(_SC_PD_HWSHADER_HS, controlPoints, 6760);
static_assert(sizeof(_SC_PD_HWSHADER_HS) == 10864);

// ---- pixel ----

struct SC_SPI_SHADER_PGM_RSRC2_PS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t WAVE_CNT_EN : 1;
  uint32_t EXTRA_LDS_SIZE : 8;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 7;
};

struct SC_SPI_PS_IN_CONTROL {
  uint32_t NUM_INTERP : 6;
  uint32_t PARAM_GEN : 1;
  uint32_t FOG_ADDR : 7;
  uint32_t BC_OPTIMIZE_DISABLE : 1;
  uint32_t PASS_FOG_THROUGH_PS : 1;
  uint32_t reserved : 16;
};

struct SC_DB_SHADER_CONTROL {
  uint32_t Z_EXPORT_ENABLE : 1;
  uint32_t STENCIL_TEST_VAL_EXPORT_ENABLE : 1;
  uint32_t STENCIL_OP_VAL_EXPORT_ENABLE : 1;
  uint32_t reserved0 : 1;
  uint32_t Z_ORDER : 2;
  uint32_t KILL_ENABLE : 1;
  uint32_t COVERAGE_TO_MASK_ENABLE : 1;
  uint32_t MASK_EXPORT_ENABLE : 1;
  uint32_t EXEC_ON_HIER_FAIL : 1;
  uint32_t EXEC_ON_NOOP : 1;
  uint32_t ALPHA_TO_MASK_DISABLE : 1;
  uint32_t DEPTH_BEFORE_SHADER : 1;
  uint32_t CONSERVATIVE_Z_EXPORT : 2;
  uint32_t reserved1 : 17;
};

// How a pixel's values are packed for the target that receives them.
enum SPI_SHADER_EX_FORMAT : uint32_t {
  SPI_SHADER_ZERO,
  SPI_SHADER_32_R,
  SPI_SHADER_32_GR,
  SPI_SHADER_32_AR,
  SPI_SHADER_FP16_ABGR,
  SPI_SHADER_UNORM16_ABGR,
  SPI_SHADER_SNORM16_ABGR,
  SPI_SHADER_UINT16_ABGR,
  SPI_SHADER_SINT16_ABGR,
  SPI_SHADER_32_ABGR,
};

// Where a colour target's export stands in the code, and what may stand there instead, by format.
struct SCExportPatchTable {
  int32_t position;  // in words; -1: the target has no export
  uint32_t variants[10][6];
};
static_assert(sizeof(SCExportPatchTable) == 244);

struct _SC_PD_HWSHADER_PS {
  _SC_PD_HWSHADER common;
  uint32_t inputCount;
  SCPixelInput inputs[32];
  SC_SPI_SHADER_PGM_RSRC2_PS SPI_SHADER_PGM_RSRC2_PS;
  uint32_t SPI_SHADER_Z_FORMAT;
  SC_SPI_PS_IN_CONTROL SPI_PS_IN_CONTROL;
  uint32_t SPI_PS_INPUT_ADDR;
  SC_DB_SHADER_CONTROL DB_SHADER_CONTROL;
  uint32_t CB_SHADER_MASK;  // 4 bits for each of eight targets
  uint32_t posFloatLocation;
  uint32_t runAtSampleRate;
  uint32_t exportCodeSize;  // words of one variant
  SCExportPatchTable exports[8];
  uint32_t dx9TexCubeMask;
};
SC_OFFSET(_SC_PD_HWSHADER_PS, inputs, 2612);
SC_OFFSET(_SC_PD_HWSHADER_PS, SPI_SHADER_PGM_RSRC2_PS, 2868);
SC_OFFSET(_SC_PD_HWSHADER_PS, exports, 2904);
SC_OFFSET(_SC_PD_HWSHADER_PS, dx9TexCubeMask, 4856);
static_assert(sizeof(_SC_PD_HWSHADER_PS) == 4864);
