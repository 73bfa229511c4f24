#pragma once
#include "kcl_shader.h"
#include "sc/core/compiler.h"
#include "sc/core/vector.h"

namespace sc {

class SCInst;

// ---- what a shader info is made of ----

// An input or output that the shader declares.
struct _SC_PD_SHADERDCL {
  SCUsage usage;
  uint32_t usageIndex;
  uint32_t reg;  // of an input
  uint32_t highestComponent;
  uint32_t parameter;     // of an output: its parameter or place in the ring
  uint32_t defaultValue;  // of an input, see SCPixelInput
  uint32_t mask;          // bits 0 to 3: x, y, z, w
  bool valid;             // set when it is declared
  bool flatShading;
  bool linear;
  bool custom;
  bool d16;
  bool pair;
};

// A piece of scratch memory, in words for each work-item.
struct SCScratchBuffer {
  uint32_t count;
  uint32_t elementSize;
  uint32_t offset;
};

struct SCUserElement {
  _SC_PD_USER_DATA_ELEMENT element;
  bool used;  // otherwise it only takes up its registers
};

// An element of a list of inputs that an instruction reads.
struct SCInputUsage {
  enum Kind : uint8_t { PatchConstant, ControlPoint, HullInput, GeometryInput };
  Kind kind;
  bool indexUnknown;
  bool valid;  // the instruction is in the finished code
  uint8_t mask;
  uint32_t index[2];
};

// ---- the shader that is being compiled ----

// What passes find out about the shader, and how it is described to the client when it is finished.
class SCShaderInfo {
 public:
  SCShaderInfo(CompilerBase* compiler, SCShaderStage stage);

  // Fills the client's record for the stage.
  virtual void OutputShader(_SC_HWSHADER* record) = 0;
  // Bytes that stand before the code in its buffer.
  virtual uint32_t GetObjectHeaderByteSize() const { return 0; }
  // Work-items of a group; 0 when the group's size is open.
  virtual uint32_t GetMaxThreadGroupSize() const { return compiler->clientState->wavefrontSize; }

  bool IsVertexShader() const { return stage_ == SC_STAGE_VERTEX; }
  bool IsPixelShader() const { return stage_ == SC_STAGE_PIXEL; }
  bool IsGeomShader() const { return stage_ == SC_STAGE_GEOMETRY; }
  bool IsComputeShader() const { return stage_ == SC_STAGE_COMPUTE; }
  bool IsHullShader() const { return stage_ == SC_STAGE_HULL; }
  bool IsDomainShader() const { return stage_ == SC_STAGE_DOMAIN; }
  bool IsVertexShaderLike() const { return IsVertexShader() || IsDomainShader(); }

  // Whether results have to be those of IEEE 754, for the shader as a whole and for one instruction.
  bool RequireIEEECompliance() const;

  // ---- what the client asks for ----

  const SCClientCompileState& client() const { return *compiler->clientState; }

  // Vertices may be made for tessellation (LS) or for a geometry shader (ES), not for the rasterizer.
  uint32_t GetHWShaderStage() const { return client().hwShaderStage; }
  bool VertexForLS() const { return IsVertexShader() && GetHWShaderStage() == SCHW_LOCAL; }
  bool VertexForES() const { return IsVertexShader() && GetHWShaderStage() == SCHW_EXPORT; }
  bool DomainForES() const { return IsDomainShader() && GetHWShaderStage() == SCHW_EXPORT; }
  // Where stages leave their results.
  bool GetOffchipHs() const { return client().stageFlags & SCCLIENT_OFFCHIP_HS; }
  bool GetOnchipGs() const {
    return client().stageFlags & SCCLIENT_ONCHIP_GS && FactsOf(compiler->targetChip).onchipGeometry;
  }
  bool OffchipPC() const { return client().stageFlags & SCCLIENT_OFFCHIP_PC; }

  // Vertices are written to buffers, value by value. Declarations that aren't there are all 0.
  bool GSStreamIOEnabled() const { return client().stageFlags & SCCLIENT_STREAM_IO; }
  uint32_t GetNumStreamDcls() const;
  uint32_t GetStreamSemanticIndex(uint32_t i) const { return GetStreamDcl(i).semanticIndex; }
  uint32_t GetStreamOffset(uint32_t i) const { return GetStreamDcl(i).offset; }
  uint32_t GetStreamSlot(uint32_t i) const { return GetStreamDcl(i).slot; }
  uint32_t GetStreamWriteMask(uint32_t i) const { return GetStreamDcl(i).writeMask; }
  uint32_t GetStreamId(uint32_t i) const { return GetStreamDcl(i).stream; }
  bool GetRasterizerMultiStreamEnable() const { return client().rasterizerMultiStream == 2; }

  // Which accesses bypass the caches: two bits each for scratch memory, UAVs, buffers and images.
  uint32_t GetDrvReadGlcOverride() const { return client().readGlcOverride; }
  uint32_t GetDrvWriteGlcOverride() const { return client().writeGlcOverride; }
  uint32_t GetDrvReadSlcOverride() const { return client().readSlcOverride; }

  // ---- registers and memory ----

  // Raise the counts, in the client's statistics, too.
  void RaiseVgprCount(uint32_t count);
  void RaiseSgprCount(uint32_t count);

  void AddScratchBuffer(uint32_t count, uint32_t elementSize);
  uint32_t GetTotalScratchSize() const;  // in words for each work-item

  void AddUserDataElement(const _SC_PD_USER_DATA_ELEMENT& element, bool used);
  // By first register, then by count.
  void SortUserElements();

  void SetUavResourceUsage(uint32_t slot, bool written);

  // ---- inputs and outputs ----

  // Declarations beyond what the record holds end the compile.
  void SetVertexInputSlot(uint32_t slot, uint32_t reg, uint32_t swizzle);
  void SetInputDcl(const _SC_PD_SHADERDCL& dcl);
  void SetOutputDcl(const _SC_PD_SHADERDCL& dcl);
  // An output of the stages before the pixel shader, an input of the pixel shader.
  void SetInterpUsage(uint32_t reg, const _SC_PD_SHADERDCL& dcl);

  // Null when the instruction reads no listed input.
  SCInputUsage* GetInputUsage(int32_t instId) const { return inputUsage[instId]; }
  void SetInputUsageValidFlag(int32_t instId, bool valid);

  // ---- state ----

  CompilerBase* const compiler;
  SingleShaderStats* const statistics;  // in the client's record

  uint32_t vgprCount = 0;
  uint32_t sgprCount = 0;
  uint32_t userSgprCount = 0;
  uint32_t ldsByteSize = 0;
  uint32_t gdsByteSize = 0;
  Vector<SCScratchBuffer> scratchBuffers;
  Vector<SCUserElement> userElements;
  // Elements that stand in the client's buffers already. With any in the first, the list above doesn't count.
  uint32_t placedUserElements = 0;
  uint32_t placedExtUserElements = 0;
  // Inputs that the hardware delivers on request.
  bool readsWorkgroupInfo = false;
  bool readsWaveCount = false;
  int32_t scratchWaveOffsetReg = -1;
  int32_t privateSegmentBufferReg = -1;
  uint32_t uavUsed[32] = {};  // a bit for each slot
  uint32_t uavWritten[32] = {};

  uint32_t workgroupSize[3] = {};  // of a compute shader; 0: open
  // Helper lanes run from the start.
  bool runsWholeQuads = false;

  SCFloatMode floatMode;
  bool dx10Clamp = false;
  bool ieeeMode = false;
  bool flatPtr32 = false;
  bool usesPrimitiveId = false;
  bool pixelWritesUav = false;
  bool alwaysWaitForAll = false;  // every inserted wait is for all counters

  Vector<_SC_PD_SHADERDCL> inputDcls;
  Vector<_SC_PD_SHADERDCL> outputDcls;
  Vector<SCInputUsage*> inputUsage;  // by instruction id
  int32_t highestOutputSlot = 0;
  int32_t rasterizerStream = 0;  // -1: none

  // The finished code, as the assembler leaves it.
  void* objectHeader = nullptr;
  uint32_t codeLength = 0;  // in bytes, the object header included
  const char* debugDataName = nullptr;
  const void* debugData = nullptr;
  uint32_t debugDataSize = 0;

 private:
  SCStreamDcl GetStreamDcl(uint32_t i) const {
    return i < GetNumStreamDcls() ? client().streamDcls[i] : SCStreamDcl{};
  }

  const SCShaderStage stage_;
};

}  // namespace sc
