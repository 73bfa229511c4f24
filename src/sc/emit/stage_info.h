#pragma once
#include "sc/core/pass_state.h"
#include "sc/ir/shader_info.h"

// What the info of each shader stage adds, and how it fills the client's record.
namespace sc {

class StageInfo : public SCShaderInfo {
 public:
  // That lie in the program. The client makes a buffer of them.
  const Vector<uint32_t>* ownConstants = nullptr;

 protected:
  using SCShaderInfo::SCShaderInfo;

  // The client's record as that of a stage, with everything filled in that all stages have.
  template <class Record>
  Record& OutputCommon(_SC_HWSHADER* record) {
    auto& shader = *reinterpret_cast<Record*>(record);
    record->recordSize = sizeof(Record);
    OutputCommon(shader.common);
    return shader;
  }
  uint32_t GetLdsUnits() const;  // as the hardware hands them out

 private:
  void OutputCommon(_SC_PD_HWSHADER& common);
  void OutputUserElements(_SC_PD_HWSHADER& common);
  void OutputOwnConstants(_SC_HWSHADER& head) const;
  void OutputDebugData(_SC_PD_HWSHADER& common) const;
};

// ---- compute ----

class SCShaderInfoCS : public StageInfo {
 public:
  explicit SCShaderInfoCS(CompilerBase* compiler) : StageInfo(compiler, SC_STAGE_COMPUTE) {}
  void OutputShader(_SC_HWSHADER* record) override;
  uint32_t GetMaxThreadGroupSize() const override;

  bool workgroupIdEnable[3] = {};
  uint32_t workitemIdComponents = 0;  // the highest dimension whose work-item id is delivered
};

// A kernel.
class SCShaderInfoHsaCS : public SCShaderInfoCS {
 public:
  // Takes over what the translation found out.
  SCShaderInfoHsaCS(CompilerBase* compiler, const KernelInfo& kernel);
  // Fills the kernel code header in the code buffer, too.
  void OutputShader(_SC_HWSHADER* record) override;
  uint32_t GetObjectHeaderByteSize() const override { return sizeof(kiv_kernel_code_t); }

  // What the runtime has to put into the first scalar registers.
  struct Requests {
    uint32_t RegisterCount() const;

    bool privateSegmentBuffer = false;
    bool dispatchPtr = false;
    bool queuePtr = false;
    bool kernargSegmentPtr = false;
    bool dispatchId = false;
    bool flatScratchInit = false;
    bool gridWorkgroupCount[3] = {};
  };

  const KernelInfo& kernel;
  Requests requests;
  uint32_t fbarrierCount = 0;
  uint16_t exceptions = 0;  // that trap: nine bits, in the order of the kernel code header
};

// ---- vertex, domain and geometry ----

class SCShaderInfoVS : public StageInfo {
 public:
  explicit SCShaderInfoVS(CompilerBase* compiler, SCShaderStage stage = SC_STAGE_VERTEX)
      : StageInfo(compiler, stage) {}
  void OutputShader(_SC_HWSHADER* record) override;

  // Whether positions and parameters are exported: not when another stage runs behind this one.
  bool NeedsDualExports() const {
    return IsVertexShaderLike() && !VertexForLS() && !VertexForES() && !DomainForES();
  }
  uint32_t GetNumOutputVertexElements() const { return static_cast<uint32_t>(highestOutputSlot + 1); }
  // What a store brings to one of the client's buffers: neighbouring components of an output.
  struct StreamWrite {
    uint32_t buffer;
    uint32_t offset;  // in dwords
    uint32_t mask;
  };
  // The next one of an output of a stream, from declaration i on. False when there is none.
  bool NextStreamWrite(uint32_t semanticIndex, uint32_t stream, uint32_t& i, StreamWrite* write) const;

  uint32_t vgprCompCnt = 0;  // the highest input register that the hardware fills
  uint32_t lsStride = 0;
  uint32_t parameterExports = 0;
  bool writesRenderTargetIndex = false;
  bool writesViewportIndex = false;
  bool writesEdgeFlag = false;
  bool writesPointSize = false;
  bool writesMiscVector = false;
  bool compilerFlag = false;   // passed on to the client
  uint32_t clipDistances = 0;  // a bit for each
  uint32_t cullDistances = 0;
  uint32_t streamOutBuffers[4] = {};  // of each stream, a bit for each buffer

 protected:
  // What is exported beside the position, and how many parameters.
  void OutputExports(_SC_PD_HWSHADER_VS& shader) const;
  void SetPositionExportFormat(_SC_PD_HWSHADER_VS& shader) const;
  // A bit for each buffer and each stream that is written.
  static void OutputStreamOut(_SC_PD_HWSHADER_VS& shader, uint32_t buffers, uint32_t streams);
  uint32_t GetRasterizedStream() const;  // RAST_STREAM

 private:
  void ReportDclArrays(_SC_PD_HWSHADER_VS& shader);
};

class SCShaderInfoDS : public SCShaderInfoVS {
 public:
  explicit SCShaderInfoDS(CompilerBase* compiler) : SCShaderInfoVS(compiler, SC_STAGE_DOMAIN) {}
};

class SCShaderInfoGS : public SCShaderInfoVS {
 public:
  explicit SCShaderInfoGS(CompilerBase* compiler) : SCShaderInfoVS(compiler, SC_STAGE_GEOMETRY) {}
  void OutputShader(_SC_HWSHADER* record) override;

  void SetOutputSlotForStream(uint32_t stream, uint32_t slot);
  uint32_t GetNumOutputStreamVertexElements(uint32_t stream) const;
  // Writes the shader that hands the finished vertices on, and fills its record. The output declarations are
  // its own afterwards.
  void GenerateCopyVS(_SC_PD_HWSHADER_VS* copy);

  // Vector registers that the hardware fills, read or not.
  uint32_t GetInputRegisterCount() const;
  uint32_t GetStreamOutBuffers() const;  // of all streams

  enum InputPrimitive : uint32_t { Point, Line, Triangle, LineWithNeighbours, TriangleWithNeighbours };
  InputPrimitive inputPrimitive = Point;
  uint32_t maxOutputVertices = 0;
  uint32_t instanceCount = 0;
  bool severalStreams = false;
  uint32_t activeStreams = 0;  // a bit for each
  struct Stream {
    uint32_t primitiveType = 0;
    int32_t highestOutputSlot = -1;
    uint32_t dclCount = 0;
    _SC_PD_SHADERDCL dcls[33] = {};
  } streams[4];

 private:
  void OutputCopyUserData(_SC_PD_HWSHADER_VS& copy) const;
  void OutputCopyStreams(_SC_PD_HWSHADER_VS& copy) const;
  void OutputVertexSizes(uint32_t sizes[4]) const;
  void ReportDclArrays(_SC_PD_HWSHADER_GS& shader);
};

// ---- hull and pixel ----

class SCShaderInfoHS : public StageInfo {
 public:
  explicit SCShaderInfoHS(CompilerBase* compiler) : StageInfo(compiler, SC_STAGE_HULL) {}
  void OutputShader(_SC_HWSHADER* record) override;

  uint32_t tessellation[10] = {0, 0, 0, 0, 0, 1, 1};  // 5: the domain

 private:
  void ReportDclArrays(_SC_PD_HWSHADER_HS& shader);
};

class SCShaderInfoPS : public StageInfo {
 public:
  explicit SCShaderInfoPS(CompilerBase* compiler);
  void OutputShader(_SC_HWSHADER* record) override;

  // The format in which depth and its companions are exported.
  static uint32_t ZExportFormat(bool depth, bool stencil, bool mask, bool alpha);

  int32_t highestInputSlot = -1;
  uint32_t writtenTargets = 0;  // a bit for each
  uint32_t skippedTargets = 0;  // those that get no number on the chip, so that exports leave no gap
  uint32_t inputAddr = 0;       // SPI_PS_INPUT_ADDR
  uint32_t posFloatLocation = 0;
  uint32_t cubeMask = 0;
  bool pointSprite = false;
  bool exportsDepth = false;
  bool exportsStencilTest = false;
  bool exportsStencilOp = false;
  bool exportsMask = false;
  bool exportsAlpha = false;
  bool earlyDepth = false;
  bool kills = false;
  bool perSample[3] = {};  // one is enough
  uint32_t conservativeDepth = 0;
  SCExportPatchTable exports[8];  // by colour target

 private:
  uint32_t GetColorFormat(uint32_t target) const;  // an SPI_SHADER_EX_FORMAT
  uint32_t GetColorMask() const;
  void PatchColorExports(uint32_t variantWords) const;
  void ReportDclArrays(_SC_PD_HWSHADER_PS& shader);
};

// ---- steps of a compile ----

// Makes the info of the kernel that was just translated.
void CreateShaderInfo(CompilerBase& compiler, PassState& state);
// Describes the finished shader to the client.
void OutputShader(CompilerBase& compiler, PassState& state);

}  // namespace sc
