// The records of the stages that draw. Only the IL compiler compiles for them.
#include <algorithm>

#include "sc/emit/stage_info.h"
#include "sc/target/target_info.h"
#include "support/bytes.h"

namespace sc {

// ---- vertex and domain ----

void SCShaderInfoVS::OutputExports(_SC_PD_HWSHADER_VS& shader) const {
  SC_PA_CL_VS_OUT_CNTL& control = shader.PA_CL_VS_OUT_CNTL;
  const uint32_t distances = clipDistances | cullDistances;
  control = {};
  control.CLIP_DIST_ENA = clipDistances & 0xff;
  control.CULL_DIST_ENA = cullDistances & 0xff;
  control.VS_OUT_CCDIST0_VEC_ENA = (distances & 0x0f) != 0;
  control.VS_OUT_CCDIST1_VEC_ENA = (distances & 0xf0) != 0;
  control.VS_OUT_MISC_VEC_ENA = writesMiscVector;
  control.VS_OUT_MISC_SIDE_BUS_ENA = writesMiscVector;
  control.USE_VTX_POINT_SIZE = writesPointSize;
  control.USE_VTX_RENDER_TARGET_INDX = writesRenderTargetIndex;
  control.USE_VTX_VIEWPORT_INDX = writesViewportIndex;
  shader.SPI_VS_OUT_CONFIG = {};
  shader.SPI_VS_OUT_CONFIG.VS_EXPORT_COUNT = (parameterExports - 1) & 31;
}

// Each export has four floats. Distances of both kinds may share one.
void SCShaderInfoVS::SetPositionExportFormat(_SC_PD_HWSHADER_VS& shader) const {
  const uint32_t distances = clipDistances | cullDistances;
  const uint32_t exports = 1u + writesMiscVector + ((distances & 0x0F) != 0) + ((distances & 0xF0) != 0);
  shader.SPI_SHADER_POS_FORMAT = 0x4444u >> 4 * (4 - std::min(exports, 4u));
}

void SCShaderInfoVS::OutputStreamOut(_SC_PD_HWSHADER_VS& shader, uint32_t buffers, uint32_t streams) {
  SC_SPI_SHADER_PGM_RSRC2_VS& resources = shader.SPI_SHADER_PGM_RSRC2_VS;
  resources.SO_EN = 1;
  resources.SO_BASE0_EN = buffers & 1;
  resources.SO_BASE1_EN = buffers >> 1 & 1;
  resources.SO_BASE2_EN = buffers >> 2 & 1;
  resources.SO_BASE3_EN = buffers >> 3 & 1;
  SC_VGT_STRMOUT_CONFIG& config = shader.VGT_STRMOUT_CONFIG;
  config.STREAMOUT_0_EN = streams & 1;
  config.STREAMOUT_1_EN = streams >> 1 & 1;
  config.STREAMOUT_2_EN = streams >> 2 & 1;
  config.STREAMOUT_3_EN = streams >> 3 & 1;
}

void SCShaderInfoVS::OutputShader(_SC_HWSHADER* record) {
  auto& shader = OutputCommon<_SC_PD_HWSHADER_VS>(record);
  shader.vsCompilerFlag = compilerFlag;
  if (NeedsDualExports()) {
    OutputExports(shader);
    shader.PA_CL_VS_OUT_CNTL.USE_VTX_EDGE_FLAG = writesEdgeFlag;
  }

  SC_SPI_SHADER_PGM_RSRC2_VS& resources = shader.SPI_SHADER_PGM_RSRC2_VS;
  resources = {};
  resources.SCRATCH_EN = shader.common.ScratchSize != 0;
  resources.USER_SGPR = userSgprCount & 31;
  resources.OC_LDS_EN = IsDomainShader() && GetOffchipHs();
  resources.WAVE_CNT_EN = readsWaveCount;
  shader.vgprCompCnt = vgprCompCnt;
  SetPositionExportFormat(shader);
  shader.exportVertexSize = 4 * GetNumOutputVertexElements();
  if (VertexForLS()) shader.lsStride = lsStride;

  shader.VGT_STRMOUT_CONFIG = {};
  if (GSStreamIOEnabled()) {
    OutputStreamOut(shader, streamOutBuffers[0], 1);
    shader.VGT_STRMOUT_CONFIG.RAST_STREAM = GetRasterizedStream() & 7;
  }
  ReportDclArrays(shader);
}

// ---- geometry ----

namespace {

SC_VGT_GS_OUT_PRIM_TYPE PrimitiveTypes(const SCShaderInfoGS& info) {
  SC_VGT_GS_OUT_PRIM_TYPE types = {};
  types.OUTPRIM_TYPE = info.streams[0].primitiveType & 63;
  types.OUTPRIM_TYPE_1 = info.streams[1].primitiveType & 63;
  types.OUTPRIM_TYPE_2 = info.streams[2].primitiveType & 63;
  types.OUTPRIM_TYPE_3 = info.streams[3].primitiveType & 63;
  for (int i = 1; i < 4; ++i)
    if (info.activeStreams >> i & 1 && info.streams[i].primitiveType != info.streams[0].primitiveType)
      types.UNIQUE_TYPE_PER_STREAM = 1;
  return types;
}

}  // namespace

// Of the streams that are rasterized, and of those that are written to memory.
void SCShaderInfoGS::OutputVertexSizes(uint32_t sizes[4]) const {
  const bool rasterizesSeveral = GetRasterizerMultiStreamEnable();
  for (int32_t i = 0; i < 4; ++i) {
    const uint32_t own = 4 * GetNumOutputStreamVertexElements(static_cast<uint32_t>(i));
    sizes[i] = 0;
    if (rasterizerStream >= 0) {
      if (rasterizesSeveral && rasterizerStream >> i & 1) sizes[i] = own;
      if (!rasterizesSeveral && rasterizerStream == i) sizes[i] = 4 * GetNumOutputVertexElements();
    }
    if (GSStreamIOEnabled() && (severalStreams ? activeStreams >> i & 1 : i == 0)) sizes[i] = own;
  }
}

void SCShaderInfoGS::OutputShader(_SC_HWSHADER* record) {
  auto& shader = OutputCommon<_SC_PD_HWSHADER_GS>(record);
  shader.SPI_SHADER_PGM_RSRC2_GS = {};
  shader.SPI_SHADER_PGM_RSRC2_GS.SCRATCH_EN = shader.common.ScratchSize != 0;
  shader.SPI_SHADER_PGM_RSRC2_GS.USER_SGPR = userSgprCount & 31;
  shader.VGT_GS_OUT_PRIM_TYPE = PrimitiveTypes(*this);
  shader.VGT_GS_INSTANCE_CNT = {};
  shader.VGT_GS_INSTANCE_CNT.ENABLE = instanceCount != 0;
  shader.VGT_GS_INSTANCE_CNT.CNT = instanceCount & 127;
  shader.maxOutputVertexCount = maxOutputVertices;
  OutputVertexSizes(shader.streamVertexSize);
  shader.gsCompilerFlag = compilerFlag;
  GenerateCopyVS(&shader.copyShader);
  ReportDclArrays(shader);
}

// ---- hull ----

void SCShaderInfoHS::OutputShader(_SC_HWSHADER* record) {
  constexpr uint32_t kFactorBytes[] = {8, 16, 24};
  auto& shader = OutputCommon<_SC_PD_HWSHADER_HS>(record);
  SC_SPI_SHADER_PGM_RSRC2_HS& resources = shader.SPI_SHADER_PGM_RSRC2_HS;
  resources = {};
  resources.SCRATCH_EN = shader.common.ScratchSize != 0;
  resources.USER_SGPR = userSgprCount & 31;
  resources.OC_LDS_EN = GetOffchipHs();

  const uint32_t domain = tessellation[5];
  if (domain >= std::size(kFactorBytes)) compiler->Error(SCERR_INTERNAL);
  std::copy_n(tessellation, 5, shader.tessellation0);
  shader.tessFactorBytes = kFactorBytes[domain];
  shader.tessDomain = domain;
  std::copy_n(tessellation + 6, 4, shader.tessellation5);
  ReportDclArrays(shader);
}

// ---- pixel ----

namespace {

SC_DB_SHADER_CONTROL DepthControl(const SCShaderInfoPS& info) {
  SC_DB_SHADER_CONTROL control = {};
  control.Z_EXPORT_ENABLE = info.exportsDepth;
  control.STENCIL_TEST_VAL_EXPORT_ENABLE = info.exportsStencilTest;
  control.STENCIL_OP_VAL_EXPORT_ENABLE = info.exportsStencilOp;
  control.MASK_EXPORT_ENABLE = info.exportsMask;
  control.ALPHA_TO_MASK_DISABLE = info.exportsMask;
  control.KILL_ENABLE = info.kills;
  control.DEPTH_BEFORE_SHADER = info.earlyDepth;
  // What the shader writes to memory has to be written for hidden pixels, too.
  const bool late = info.pixelWritesUav && !info.earlyDepth;
  control.Z_ORDER = !late;
  control.EXEC_ON_HIER_FAIL = late;
  control.EXEC_ON_NOOP = info.pixelWritesUav && info.earlyDepth;
  if (info.exportsDepth && info.conservativeDepth <= 2)
    control.CONSERVATIVE_Z_EXPORT = info.conservativeDepth & 3;
  return control;
}

}  // namespace

uint32_t SCShaderInfoPS::GetColorFormat(uint32_t target) const {
  const uint32_t format = client().colorFormats[target];
  if (format > SPI_SHADER_32_ABGR) compiler->Error(SCERR_INTERNAL);
  return format;
}

uint32_t SCShaderInfoPS::GetColorMask() const {
  constexpr uint32_t kComponents[] = {0, 1, 3, 9, 15, 15, 15, 15, 15, 15};
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 8; ++i)
    if (writtenTargets >> i & 1) mask |= kComponents[GetColorFormat(i)] << 4 * i;
  return mask;
}

// Puts the export that the client's formats want in place of the one that was assembled.
void SCShaderInfoPS::PatchColorExports(uint32_t variantWords) const {
  auto* code = static_cast<uint32_t*>(objectHeader);
  const uint32_t words = codeLength / 4;
  for (uint32_t i = 0; i < 8; ++i) {
    const SCExportPatchTable& table = exports[i];
    if (table.position < 0 || !kcl::fits(static_cast<uint32_t>(table.position), variantWords, words))
      continue;
    std::copy_n(table.variants[GetColorFormat(i)], variantWords, code + table.position);
  }
}

void SCShaderInfoPS::OutputShader(_SC_HWSHADER* record) {
  auto& shader = OutputCommon<_SC_PD_HWSHADER_PS>(record);
  const uint32_t inputs = static_cast<uint32_t>(highestInputSlot + 1) & 63;
  shader.SPI_PS_IN_CONTROL = {};
  shader.SPI_PS_IN_CONTROL.NUM_INTERP = (OffchipPC() ? std::min(inputs, 1u) : inputs) & 63;
  shader.SPI_PS_IN_CONTROL.PARAM_GEN = pointSprite;
  shader.SPI_PS_INPUT_ADDR = inputAddr;
  shader.dx9TexCubeMask = cubeMask;
  shader.posFloatLocation = posFloatLocation;
  shader.runAtSampleRate = perSample[0] || perSample[1] || perSample[2];
  shader.DB_SHADER_CONTROL = DepthControl(*this);
  shader.SPI_SHADER_Z_FORMAT =
      ZExportFormat(exportsDepth, exportsStencilTest || exportsStencilOp, exportsMask, exportsAlpha);
  shader.CB_SHADER_MASK = GetColorMask();

  SC_SPI_SHADER_PGM_RSRC2_PS& resources = shader.SPI_SHADER_PGM_RSRC2_PS;
  resources = {};
  resources.SCRATCH_EN = shader.common.ScratchSize != 0;
  resources.USER_SGPR = userSgprCount & 31;
  resources.WAVE_CNT_EN = readsWaveCount;
  resources.EXTRA_LDS_SIZE = GetLdsUnits() & 0xff;

  shader.exportCodeSize = static_cast<uint32_t>(compiler->target->GetExportCodeSize());
  std::copy(std::begin(exports), std::end(exports), shader.exports);
  PatchColorExports(shader.exportCodeSize);
  ReportDclArrays(shader);
}

}  // namespace sc
