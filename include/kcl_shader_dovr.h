/* The output records of the chips before Vessa. What a stage has comes in two forms, one for the generations
 * Dovr and Selk (Drall and Tarsk), the other for Marb and Quen (Larrow and Zindar). Words named after a
 * register hold what belongs there. For C99 and C++. */
#ifndef KCL_SHADER_DOVR_H
#define KCL_SHADER_DOVR_H

#include "kcl_shader.h"

// ---- what all stages have ----

typedef struct _SC_DOVR_HWSHADER {
  _SC_HWSHADER head;
  const void* code;
  uint32_t reserved0[4];
  uint32_t CodeLen;  // in bytes
  uint32_t MaxScratchRegsNeeded;
  // Where the parts of the code end, in words of 64 bits.
  uint32_t PGM_END_CF;
  uint32_t PGM_END_ALU;
  uint32_t PGM_END_FETCH;
  float AluPacking;  // operations in each group
  uint32_t AluClauses;
  float powerThrottleRate;
  uint32_t reserved1[2];
  uint32_t cachedResourceConstMask;  // UAVs that are read through the client's cached resources
  uint32_t usesSampleL;
} _SC_DOVR_HWSHADER;

// ---- lists in the records ----

// The selects of these lists: x, y, z, w, s, t, 0, 1, and 8 for a component that isn't there.
typedef struct _SC_DovrVSSHADERDCL_IN {
  uint8_t type;
  int8_t usageIndex;
  int8_t gpr;
  int8_t originalIndex;
  int8_t vertex;  // 0: that at hand; with a geometry shader merged, 1 to 3 name one of the primitive
  uint8_t reserved[3];
} _SC_DovrVSSHADERDCL_IN;

typedef struct _SC_DovrVSSHADERDCL_OUT {
  uint8_t usage;
  int8_t usageIndex;
  int8_t slot;
  uint8_t reserved;
  uint32_t selects[4];
} _SC_DovrVSSHADERDCL_OUT;

typedef struct _SC_DovrPSSHADERDCL_IN {
  uint8_t usage;
  int8_t usageIndex;
  int8_t gpr;
  uint8_t defaultValue : 2;  // {0,0,0,0}, {0,0,0,1}, {1,1,1,0}, {1,1,1,1}
  uint8_t isFlat : 1;
  uint8_t atCentroid : 1;
  uint8_t isLinear : 1;
  uint8_t atSample : 1;
  uint8_t reserved : 2;
  uint32_t selects[4];
} _SC_DovrPSSHADERDCL_IN;

typedef struct _SC_DovrCSSHADERDCL_IN {
  uint8_t reserved0[2];
  int8_t gpr;
  uint8_t reserved1;
} _SC_DovrCSSHADERDCL_IN;

typedef struct _SC_DovrGSSTREAMIODCL_OUT {
  uint32_t index;
  uint32_t memOffset;
  uint32_t outputSlot;
  uint32_t writeMask;
  uint32_t reserved;
} _SC_DovrGSSTREAMIODCL_OUT;

typedef struct SCDovrStreamOut {
  uint32_t enable;
  _SC_DovrGSSTREAMIODCL_OUT declarations[512];
  uint32_t declarationCount;
  uint32_t strides[4];  // in words
} SCDovrStreamOut;

// Where the atomic operations of a UAV leave what they return.
typedef struct SCUavReturnBuffer {
  uint32_t stride : 8;  // 0: there is none
  uint32_t isTypedUav : 1;
  uint32_t dataType : 4;
  uint32_t reserved : 19;
} SCUavReturnBuffer;

typedef struct SCMarbUavs {
  SCUavReturnBuffer UavRtnBufInfoTbl[12];
  uint32_t GlobalRtnBufSlot;
  uint32_t GlobalRtnBufSlotShort;
  uint32_t GlobalRtnBufSlotByte;
  uint32_t RatOpIsUsed;
  uint32_t RatAtomicOpIsUsed;
} SCMarbUavs;

// ---- vertex, hull and domain shaders ----

typedef struct SCDovrVertexInfo {
  uint32_t MemExportSize;  // in bytes
  uint32_t exportCount;
  uint32_t VsOutSemanticMode;
  _SC_DovrVSSHADERDCL_IN inputs[32];
  uint32_t inputCount;
  _SC_DovrVSSHADERDCL_OUT outputs[48];
  uint32_t outputCount;
  uint32_t GS_MODE;
  uint32_t UsesVertexId;
  uint32_t UsesPrimId;
  uint32_t isPointSprite;
} SCDovrVertexInfo;

typedef struct _SC_DOVR_HWSHADER_VS {
  _SC_DOVR_HWSHADER common;
  SCDovrVertexInfo info;
  uint32_t reserved;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t PA_CL_VS_OUT_CNTL;
  uint32_t MergeFlags;
  SCDovrStreamOut streamOut;
  uint32_t cbAliasMatrix[16];
} _SC_DOVR_HWSHADER_VS;

typedef struct _SC_MARB_HWSHADER_VS {
  _SC_DOVR_HWSHADER common;
  SCDovrVertexInfo info;
  SCMarbUavs uavs;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t SQ_PGM_RESOURCES_2;
  uint32_t PA_CL_VS_OUT_CNTL;
  uint32_t VGT_STRMOUT_CONFIG;
  int32_t u32LsStride;
  int32_t u32HsNumInputCP;
  int32_t u32HsNumOutputCP;
  int32_t u32HsNumPatchConst;
  int32_t u32HsCPStride;
  int32_t u32HsNumThread;
  int32_t u32HsTessFactorStride;
  int32_t HsTessFactorBufferTFMajor;
  int32_t u32TsDomain;
  int32_t u32TsPartition;
  int32_t u32TsOutputPrimitive;
  float f32TsMaxTessFactor;
  int32_t u32PrimIdExportSlot;
} _SC_MARB_HWSHADER_VS;

// ---- pixel shaders ----

typedef struct SCDovrPixelInfo {
  _SC_DovrPSSHADERDCL_IN inputs[48];
  uint32_t inputCount;
  uint32_t NumTexStages;
  uint32_t texResources;  // the first word of the head's `texResourceUsage`
  uint32_t TexCubeMaskBits;
  uint32_t SampleFreq;
  int32_t MaxReductionBufferSize;
} SCDovrPixelInfo;

typedef struct _SC_DOVR_HWSHADER_PS {
  _SC_DOVR_HWSHADER common;
  SCDovrPixelInfo info;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t SQ_PGM_EXPORTS_PS;
  uint32_t reserved;
  uint32_t SPI_PS_IN_CONTROL_0;
  uint32_t SPI_PS_IN_CONTROL_1;
  uint32_t SPI_INPUT_Z;
  uint32_t CB_SHADER_MASK;
  uint32_t CB_SHADER_CONTROL;
  uint32_t DB_SHADER_CONTROL;
  uint32_t bHasFogMerge;
  uint32_t cbAliasMatrix[16];
} _SC_DOVR_HWSHADER_PS;

typedef struct _SC_MARB_HWSHADER_PS {
  _SC_DOVR_HWSHADER common;
  SCDovrPixelInfo info;
  SCMarbUavs uavs;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t SQ_PGM_RESOURCES_2;
  uint32_t SQ_PGM_EXPORTS_PS;
  uint32_t SQ_LDS_ALLOC_PS;
  uint32_t SPI_PS_IN_CONTROL_0;
  uint32_t SPI_PS_IN_CONTROL_1;
  uint32_t SPI_PS_IN_CONTROL_2;
  uint32_t SPI_BARYC_CNTL;
  uint32_t DB_SHADER_CONTROL;
  uint32_t CB_SHADER_MASK;
  uint32_t SPI_INPUT_Z;
} _SC_MARB_HWSHADER_PS;

// ---- geometry shaders, with the shader that copies what they made ----

typedef struct SCDovrGeometryInfo {
  uint32_t MemExportVertexSize;  // in words
  uint32_t MaxOutputVertexCount;
  uint32_t copyExportCount;
  uint32_t copyVsOutSemanticMode;
  _SC_DovrVSSHADERDCL_OUT copyOutputs[48];
  uint32_t copyOutputCount;
  uint32_t reserved[3];
  uint32_t copyCodeLen;
  uint32_t copyPGM_END_CF;
  uint32_t copyPGM_END_ALU;
  uint32_t copyPGM_END_FETCH;
  uint32_t UsesPrimId;
} SCDovrGeometryInfo;

typedef struct _SC_DOVR_HWSHADER_GS {
  _SC_DOVR_HWSHADER common;
  SCDovrGeometryInfo info;
  uint32_t reserved0;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t reserved1;
  uint32_t VGT_GS_OUT_PRIM_TYPE;
  uint32_t reserved2;
  uint32_t copySQ_PGM_RESOURCES;
  uint32_t copyPA_CL_VS_OUT_CNTL;
  SCDovrStreamOut copyStreamOut;
  uint32_t MergeFlags;
  uint32_t MergeFetchFlags;
  uint32_t cbAliasMatrix[16];
} _SC_DOVR_HWSHADER_GS;

typedef struct _SC_MARB_HWSHADER_GS {
  _SC_DOVR_HWSHADER common;
  SCDovrGeometryInfo info;
  SCMarbUavs uavs;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t SQ_PGM_RESOURCES_2;
  uint32_t copySQ_PGM_RESOURCES;
  uint32_t copySQ_PGM_RESOURCES_2;
  uint32_t copyPA_CL_VS_OUT_CNTL;
  uint32_t VGT_GS_OUT_PRIM_TYPE;
  uint32_t VGT_GS_INSTANCE_CNT;
  uint32_t copyVGT_STRMOUT_CONFIG;
  uint32_t streamVertexSizes[4];
  uint32_t hasOneViewport;  // all vertices of a primitive name the same one
} _SC_MARB_HWSHADER_GS;

// ---- compute shaders ----

typedef struct SCDovrComputeInfo {
  _SC_DovrCSSHADERDCL_IN inputs[32];
  uint32_t inputCount;
} SCDovrComputeInfo;

typedef struct _SC_DOVR_HWSHADER_CS {
  _SC_DOVR_HWSHADER common;
  SCDovrComputeInfo info;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t cbAliasMatrix[16];
  uint32_t NumSharedGprUser;
  uint32_t NumSharedGprTotal;
  uint32_t hasSlowSetup;  // all components of R0 are set up, not only x
  uint32_t NumThreadPerGroup;
  uint32_t TotalNumThreadGroup;
  uint32_t NumWavefrontPerSIMD;
  uint32_t IsMaxNumWavePerSIMD;
  uint32_t SetBufferForNumGroup;
} _SC_DOVR_HWSHADER_CS;

typedef struct _SC_MARB_HWSHADER_CS {
  _SC_DOVR_HWSHADER common;
  SCDovrComputeInfo info;
  SCMarbUavs uavs;
  uint32_t SQ_PGM_RESOURCES;
  uint32_t SQ_PGM_RESOURCES_2;
  uint32_t SQ_LDS_ALLOC;
  uint32_t NumSharedGprUser;
  uint32_t NumSharedGprTotal;
  uint32_t NumThreadPerGroupFlattened;
  uint32_t NumThreadPerGroup_x;
  uint32_t NumThreadPerGroup_y;
  uint32_t NumThreadPerGroup_z;
  uint32_t TotalNumThreadGroup;
  uint32_t SetBufferForNumGroup;
  uint32_t NumGDSBytes;
} _SC_MARB_HWSHADER_CS;

#endif
