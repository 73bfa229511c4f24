/* What a finished shader looks like to a runtime: an output record for each stage, whose size stands in its
 * first word, and the header in front of a kernel's code. The image that kclGetDeviceBinary gives begins with
 * an _SC_PD_HWSHADER_CS; it need not be aligned. Its pointers mean nothing, but for `objectHeader`, which is
 * an offset in the image. For C99 and C++. */
#ifndef KCL_SHADER_H
#define KCL_SHADER_H

#include <stdint.h>

// ---- the head of every record ----

// Instruction sets, as SCGetInstructionSet numbers them.
typedef enum E_SC_INSTRUCTION_SET_ {
  E_SC_INSTRUCTION_SET_UNKNOWN = 0,
  E_SC_INSTRUCTION_SET_DRALL = 3,
  E_SC_INSTRUCTION_SET_TARSK = 4,
  E_SC_INSTRUCTION_SET_LARROW = 7,
  E_SC_INSTRUCTION_SET_ZINDAR = 9,
  E_SC_INSTRUCTION_SET_VESSA = 11,
  E_SC_INSTRUCTION_SET_SABREL = 12,
  E_SC_INSTRUCTION_SET_BRIMMEL = 13,
  E_SC_INSTRUCTION_SET_QUOR = 14,
} E_SC_INSTRUCTION_SET_;

typedef enum SCShaderStage {
  SC_STAGE_VERTEX = 0,
  SC_STAGE_PIXEL = 1,
  SC_STAGE_GEOMETRY = 2,
  SC_STAGE_COMPUTE = 3,
  SC_STAGE_HULL = 4,
  SC_STAGE_DOMAIN = 5,
} SCShaderStage;

// A bit for each of 256 constants.
typedef struct _SC_CONSTANTUSAGE {
  uint32_t words[8];
} _SC_CONSTANTUSAGE;

// Counts of a finished shader.
typedef struct SingleShaderStats {
  uint32_t instructions;
  uint32_t vectorRegisters;
  uint32_t clauseRegisters;  // on older chips, beside the others: they live within a clause
  int32_t GprPoolSize;       // on older chips
  uint32_t reserved0[4];
  uint32_t vectorAlu;
  uint32_t vectorMemory;
  uint32_t dataShare;
  uint32_t exports;
  uint32_t scalar;
  uint32_t reserved1;
  uint32_t scalarRegisters;
  uint32_t reserved2[3];
  // On older chips: a bit for each constant buffer that is read by fetches, and through the constant cache.
  uint32_t fetchedConstBuffers;
  uint32_t cachedConstBuffers;
} SingleShaderStats;

// Constants that the shader defines, and those that the compiler made. Floats are kept as their bits. A
// shader that reads constant registers by an index may reach those that it defines: only then are they
// listed, and the client has to set them there.
typedef struct SCDefinedConstant {
  uint32_t number;
  uint32_t x, y, z, w;
} SCDefinedConstant;
typedef struct SCInternalConstant {
  uint32_t number;
  uint32_t component;
  uint32_t sourceType;
  uint32_t reserved0;
  uint32_t sourceNumber;
  uint32_t reserved1;
  uint32_t value;
  uint32_t reserved2[4];
} SCInternalConstant;

// A component of a constant buffer, and what the shader does with it.
typedef struct SCConstantBufferUse {
  uint32_t buffer : 8;
  uint32_t index : 14;
  uint32_t component : 2;
  uint32_t use : 8;
} SCConstantBufferUse;

// The head that the output records of all chips and stages share. The client supplies the record.
typedef struct _SC_HWSHADER {
  uint32_t recordSize;
  SingleShaderStats statistics;
  uint32_t reserved0;
  // Lists of floats, integers and booleans, in the client's memory. Loops on the older chips fill the second
  // internal one, with integer constants that the client has to set.
  uint32_t internalConstantCapacities[3];
  uint32_t internalConstantCounts[3];
  SCInternalConstant* internalConstants[3];
  uint32_t definedConstantCapacities[3];
  uint32_t definedConstantCounts[3];
  SCDefinedConstant* definedConstants[3];
  const void* tables;
  uint32_t tablesSize;
  _SC_CONSTANTUSAGE fConstantUsage;
  _SC_CONSTANTUSAGE bConstantUsage;
  _SC_CONSTANTUSAGE iConstantUsage;
  _SC_CONSTANTUSAGE fArrayConstantUsage;
  _SC_CONSTANTUSAGE powerConstants;  // float constants that something is raised to the power of
  uint32_t shaderStage;
  uint32_t instructionSet;
  // A bit for each slot.
  uint32_t texResourceUsage[8];
  uint32_t fetch4ResourceUsage[8];
  uint32_t uavResourceUsage[32];
  uint32_t uavReadOnlyUsage[32];
  uint32_t texSamplerUsage;
  uint32_t constBufUsage;
  // The rest is known of shaders that came as token streams.
  uint32_t samplerResourceMapping[32][8];  // for each sampler the resources that are read with it
  uint32_t powerCount;                     // of such powers
  SCConstantBufferUse constantBufferUses[16];
  uint32_t constantBufferUseCount;
  uint32_t ResourcesAffectAlphaOutput[8];
  uint16_t numFetchesPerTexResource[256];
  uint32_t dstChannelUsesPerResource[4][8];  // for x, y, z and w the resources that fill them
  uint32_t reserved4;
} _SC_HWSHADER;

// ---- lists in the records ----

// What a user-data element holds. The numbers stand in the records.
typedef enum SCUserDataClass {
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
} SCUserDataClass;

// Scalar registers that the client has to fill before the shader starts.
typedef struct _SC_PD_USER_DATA_ELEMENT {
  SCUserDataClass dataClass;
  uint32_t value;          // bits 0 to 23: slot, offset or count; the rest by class
  uint32_t firstRegister;  // of an extended element, its dword in the extended table
  uint32_t registerCount;  // bits 24 to 31: the extended table that holds it, from 1 on, or 0
} _SC_PD_USER_DATA_ELEMENT;

// What a declared input or output is for.
typedef enum SCUsage {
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
} SCUsage;

typedef struct SCVertexInput {
  uint8_t usage;
  uint8_t usageIndex;
  uint16_t mask : 4;
  uint16_t reg : 8;
  uint16_t highestComponent : 2;
  uint16_t reserved : 2;
} SCVertexInput;

typedef struct SCPixelInput {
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
} SCPixelInput;

typedef struct SCShaderOutput {
  uint8_t usage;
  uint8_t usageIndex;
  uint8_t parameter;
  uint8_t d16 : 1;
  uint8_t pair : 1;
  uint8_t reserved : 6;
} SCShaderOutput;

// One element that is read from a list of elements, or from one for each vertex.
typedef struct SCUsedConstant {
  uint8_t element;
  uint8_t mask;
  uint8_t reserved[2];
} SCUsedConstant;
typedef struct SCUsedElement {
  uint8_t vertex;
  uint8_t element;
  uint8_t mask;
  uint8_t reserved;
} SCUsedElement;
typedef struct SCUsedElements {
  uint32_t indexUnknown;  // an element was read whose index isn't known
  uint32_t count;
  SCUsedElement entries[1024];
} SCUsedElements;

// ---- what all stages have ----

typedef enum SCModeRound { SCMODE_NEAREST, SCMODE_UP, SCMODE_DOWN, SCMODE_ZERO } SCModeRound;
typedef enum SCModeDenorm {
  SCMODE_FLUSH_ALL,
  SCMODE_FLUSH_OUTPUT,
  SCMODE_FLUSH_SOURCE,
  SCMODE_FLUSH_NONE
} SCModeDenorm;

// What the wave's mode register starts with. The kernel code header has it, too.
typedef struct SCFloatMode {
  uint8_t round32 : 2;
  uint8_t round16_64 : 2;
  uint8_t denorm32 : 2;
  uint8_t denorm16_64 : 2;
} SCFloatMode;

typedef struct _SC_PD_HWSHADER {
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
} _SC_PD_HWSHADER;

// ---- compute ----

typedef struct SC_COMPUTE_PGM_RSRC2 {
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
} SC_COMPUTE_PGM_RSRC2;

typedef struct _SC_PD_HWSHADER_CS {
  _SC_PD_HWSHADER common;
  SC_COMPUTE_PGM_RSRC2 COMPUTE_PGM_RSRC2;
  uint32_t NumGDSBytes;
  uint32_t NumThreadX;
  uint32_t NumThreadY;
  uint32_t NumThreadZ;
  uint32_t bOrderedAppendEnable;
} _SC_PD_HWSHADER_CS;

// Which of the record's fields are set.
typedef enum HsaControl {
  HSACONTROL_BREAK_EXCEPTIONS = 1u << 0,
  HSACONTROL_DETECT_EXCEPTIONS = 1u << 1,
  HSACONTROL_MAX_DYNAMIC_GROUP_SIZE = 1u << 2,
  HSACONTROL_MAX_FLAT_GRID_SIZE = 1u << 3,
  HSACONTROL_MAX_FLAT_WORKGROUP_SIZE = 1u << 4,
  HSACONTROL_REQUESTED_WORKGROUPS_PER_CU = 1u << 5,
  HSACONTROL_REQUIRED_GRID_SIZE = 1u << 6,
  HSACONTROL_REQUIRED_WORKGROUP_SIZE = 1u << 7,
  HSACONTROL_REQUIRED_DIM = 1u << 8,
  HSACONTROL_NO_PARTIAL_WORKGROUPS = 1u << 9,
} HsaControl;

// What a kernel promises about its dispatches, as it stands in the kernel's code header.
typedef struct hsa_control_directives_t {
  uint64_t enabled;  // HSACONTROL_ bits
  uint16_t enable_break_exceptions;
  uint16_t enable_detect_exceptions;
  uint32_t max_dynamic_group_size;
  uint32_t max_flat_grid_size;
  uint32_t max_flat_workgroup_size;
  uint32_t requested_workgroups_per_cu;
  uint32_t required_grid_size[3];
  uint32_t required_workgroup_size[3];
  uint8_t required_dim;
  uint8_t reserved[59];
} hsa_control_directives_t;

// Stands in front of a kernel's machine code, which begins `kernel_code_entry_byte_offset` bytes behind its
// start. The whole code object lies at a multiple of 256 bytes.
//
// What a launch hands a kernel
// ----------------------------
// Each 64 work-items of a work-group are a wave, with x counted first, and in a smaller group at the launch's
// end by that group's own size. When a wave starts, scalar registers hold what the header's `enable_sgpr_`
// bits ask for, from s0 on, in this order, which isn't that of the bits. What isn't asked for takes none.
//
//     private_segment_buffer    4   descriptor of private memory
//     dispatch_ptr              2   address of the dispatch packet, which even get_global_id reads
//     queue_ptr                 2   address of the queue's record
//     kernarg_segment_ptr       2   address of the arguments (kclArgument in kcl.h tells their places)
//     flat_scratch_init         2   where private memory begins, in bytes from its pool's start; and how many
//                                   bytes a work-item has
//     dispatch_id               2   a number of the launch's own
//     workgroup_id_x, _y, _z    1   each
//     private_segment_wave_     1   where this wave's part of private memory begins, in bytes from the start
//       byte_offset                 that the descriptor has
//
// This library's kernels ask for no counts of work-groups and no `workgroup_info`.
//
// v0 to v2 hold the work-item's ids in its work-group, as many as `enable_vgpr_workitem_id` asks for. The
// mode register begins with `float_mode`, `enable_dx10_clamp` and `enable_ieee_mode`. The work-group has
// `workgroup_group_segment_byte_size` bytes of group memory, and behind them what `local` arguments take.
//
// The dispatch packet has 64 bytes:
//
//     byte 0    uint32_t      the number of dimensions in bits 15 and 16
//     byte 4    uint16_t[3]   work-items of a work-group that is whole, in x, y and z; 1 where there are none
//     byte 12   uint32_t[3]   work-items of the launch, likewise
//
// Private memory is a buffer with 64 * `workitem_private_segment_byte_size` bytes for each wave that runs at
// the same time. Its elements have 4 bytes, and those of a wave's 64 work-items stand side by side:
//
//     { address, address >> 32 | 0x80000000, bytes of the whole buffer, 0x00EA7FAC }
//
// The queue's record is for programs that mix address spaces, as HSAIL can. A pointer's upper 32 bits tell
// that it leads to group memory where they are those at byte 104, to private memory where they are those at
// 108.
typedef struct kiv_kernel_code_t {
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

  // What lies in registers when the kernel starts; their order stands above.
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
} kiv_kernel_code_t;

// ---- vertex and domain ----

typedef struct SC_SPI_SHADER_PGM_RSRC2_VS {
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
} SC_SPI_SHADER_PGM_RSRC2_VS;

typedef struct SC_PA_CL_VS_OUT_CNTL {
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
} SC_PA_CL_VS_OUT_CNTL;

typedef struct SC_SPI_VS_OUT_CONFIG {
  uint32_t reserved0 : 1;
  uint32_t VS_EXPORT_COUNT : 5;
  uint32_t VS_HALF_PACK : 1;
  uint32_t VS_EXPORTS_FOG : 1;
  uint32_t VS_OUT_FOG_VEC_ADDR : 5;
  uint32_t reserved1 : 19;
} SC_SPI_VS_OUT_CONFIG;

typedef struct SC_VGT_STRMOUT_CONFIG {
  uint32_t STREAMOUT_0_EN : 1;
  uint32_t STREAMOUT_1_EN : 1;
  uint32_t STREAMOUT_2_EN : 1;
  uint32_t STREAMOUT_3_EN : 1;
  uint32_t RAST_STREAM : 3;
  uint32_t reserved0 : 1;
  uint32_t RAST_STREAM_MASK : 4;
  uint32_t reserved1 : 19;
  uint32_t USE_RAST_STREAM_MASK : 1;
} SC_VGT_STRMOUT_CONFIG;

typedef struct _SC_PD_HWSHADER_VS {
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
} _SC_PD_HWSHADER_VS;

// ---- geometry ----

typedef struct SC_SPI_SHADER_PGM_RSRC2_GS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 16;
} SC_SPI_SHADER_PGM_RSRC2_GS;

typedef struct SC_VGT_GS_OUT_PRIM_TYPE {
  uint32_t OUTPRIM_TYPE : 6;
  uint32_t reserved0 : 2;
  uint32_t OUTPRIM_TYPE_1 : 6;
  uint32_t reserved1 : 2;
  uint32_t OUTPRIM_TYPE_2 : 6;
  uint32_t OUTPRIM_TYPE_3 : 6;
  uint32_t reserved2 : 3;
  uint32_t UNIQUE_TYPE_PER_STREAM : 1;
} SC_VGT_GS_OUT_PRIM_TYPE;

typedef struct SC_VGT_GS_INSTANCE_CNT {
  uint32_t ENABLE : 1;
  uint32_t reserved0 : 1;
  uint32_t CNT : 7;
  uint32_t reserved1 : 23;
} SC_VGT_GS_INSTANCE_CNT;

typedef struct _SC_PD_HWSHADER_GS {
  _SC_PD_HWSHADER common;
  SC_SPI_SHADER_PGM_RSRC2_GS SPI_SHADER_PGM_RSRC2_GS;
  SC_VGT_GS_OUT_PRIM_TYPE VGT_GS_OUT_PRIM_TYPE;
  SC_VGT_GS_INSTANCE_CNT VGT_GS_INSTANCE_CNT;
  _SC_PD_HWSHADER_VS copyShader;
  uint32_t maxOutputVertexCount;
  uint32_t streamVertexSize[4];
  uint32_t gsCompilerFlag;
  SCUsedElements inputs;
} _SC_PD_HWSHADER_GS;

// ---- hull ----

typedef struct SC_SPI_SHADER_PGM_RSRC2_HS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t OC_LDS_EN : 1;
  uint32_t TG_SIZE_EN : 1;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 14;
} SC_SPI_SHADER_PGM_RSRC2_HS;

typedef struct _SC_PD_HWSHADER_HS {
  _SC_PD_HWSHADER common;
  SC_SPI_SHADER_PGM_RSRC2_HS SPI_SHADER_PGM_RSRC2_HS;
  uint32_t tessellation0[5];
  uint32_t tessFactorBytes;
  uint32_t tessDomain;
  uint32_t tessellation5[4];
  SCUsedElements inputs;
  SCUsedElements controlPoints;
} _SC_PD_HWSHADER_HS;

// ---- pixel ----

typedef struct SC_SPI_SHADER_PGM_RSRC2_PS {
  uint32_t SCRATCH_EN : 1;
  uint32_t USER_SGPR : 5;
  uint32_t TRAP_PRESENT : 1;
  uint32_t WAVE_CNT_EN : 1;
  uint32_t EXTRA_LDS_SIZE : 8;
  uint32_t EXCP_EN : 9;
  uint32_t reserved : 7;
} SC_SPI_SHADER_PGM_RSRC2_PS;

typedef struct SC_SPI_PS_IN_CONTROL {
  uint32_t NUM_INTERP : 6;
  uint32_t PARAM_GEN : 1;
  uint32_t FOG_ADDR : 7;
  uint32_t BC_OPTIMIZE_DISABLE : 1;
  uint32_t PASS_FOG_THROUGH_PS : 1;
  uint32_t reserved : 16;
} SC_SPI_PS_IN_CONTROL;

typedef struct SC_DB_SHADER_CONTROL {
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
} SC_DB_SHADER_CONTROL;

// How a pixel's values are packed for the target that receives them.
typedef enum SPI_SHADER_EX_FORMAT {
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
} SPI_SHADER_EX_FORMAT;

// Where a colour target's export stands in the code, and what may stand there instead, by format.
typedef struct SCExportPatchTable {
  int32_t position;  // in words; -1: the target has no export
  uint32_t variants[10][6];
} SCExportPatchTable;

typedef struct _SC_PD_HWSHADER_PS {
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
} _SC_PD_HWSHADER_PS;

#endif
