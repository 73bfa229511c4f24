// How the inputs and outputs of a shader stand in its stage's record. Only the IL compiler makes shaders that
// have any.
#include <algorithm>
#include <array>

#include "sc/emit/stage_info.h"

namespace sc {

namespace {

using Dcls = Vector<_SC_PD_SHADERDCL>;

constexpr auto kByUsage = [](const auto& a, const auto& b) {
  return std::make_pair(a.usage, a.usageIndex) < std::make_pair(b.usage, b.usageIndex);
};

// ---- declared inputs ----

// The client wrote down what each of its vertex streams is for. Declarations name such a stream, and tell
// where the shader has it.
void ReportVertexInputs(CompilerBase* compiler, Dcls& dcls, _SC_PD_HWSHADER_VS& shader) {
  std::array<SCVertexInput, 32> streams;
  std::copy(std::begin(shader.inputs), std::end(shader.inputs), streams.begin());
  shader.inputCount = 0;
  for (_SC_PD_SHADERDCL& dcl : dcls) {
    if (!dcl.valid) continue;
    if (dcl.usageIndex >= streams.size()) compiler->Error(SCERR_INTERNAL);
    const SCVertexInput& stream = streams[dcl.usageIndex];
    dcl.usage = static_cast<SCUsage>(stream.usage);
    dcl.usageIndex = stream.usageIndex;

    SCVertexInput& input = shader.inputs[shader.inputCount++];
    input = stream;
    input.mask = dcl.mask & 15;
    input.reg = dcl.reg & 0xff;
    input.highestComponent = dcl.highestComponent & 3;
  }
}

void ReportPixelInputs(const Dcls& dcls, _SC_PD_HWSHADER_PS& shader) {
  shader.inputCount = 0;
  for (const _SC_PD_SHADERDCL& dcl : dcls) {
    if (!dcl.valid) continue;
    SCPixelInput& input = shader.inputs[shader.inputCount++];
    input.usage = dcl.usage;
    input.usageIndex = static_cast<uint8_t>(dcl.usageIndex);
    input.mask = dcl.mask & 15;
    input.reg = dcl.reg & 0xff;
    input.defaultValue = dcl.defaultValue & 3;
    input.flatShading = dcl.flatShading || dcl.usage == SCUSAGE_COLOR || dcl.usage == SCUSAGE_BACKCOLOR;
    input.linear = dcl.linear;
    input.custom = dcl.custom;
    input.secondDefaultValue = 0;
    input.d16 = dcl.d16;
    input.pair = dcl.pair;
  }
  std::stable_sort(shader.inputs, shader.inputs + shader.inputCount, kByUsage);
}

// ---- declared outputs ----

// With parameters outside the chip, an output's place is its usage index, and places may stay free.
void ReportOutputs(CompilerBase* compiler, const Dcls& dcls, bool placed, _SC_PD_HWSHADER_VS& shader) {
  shader.outputCount = placed ? 1 : 0;
  for (const _SC_PD_SHADERDCL& dcl : dcls) {
    if (!dcl.valid) continue;
    const uint32_t place = placed ? dcl.usageIndex : shader.outputCount;
    if (place >= std::size(shader.outputs)) compiler->Error(SCERR_INTERNAL);
    shader.outputCount = std::max(shader.outputCount, place + 1);

    SCShaderOutput& output = shader.outputs[place];
    output = {};
    output.usage = dcl.usage;
    output.usageIndex = static_cast<uint8_t>(dcl.usageIndex);
    output.parameter = static_cast<uint8_t>(dcl.parameter);
    output.d16 = dcl.d16;
    output.pair = dcl.pair;
  }
}

// ---- inputs that instructions read ----

// Which components are read of each element of each vertex, or of each constant.
struct UsedInputs {
  UsedInputs(const SCShaderInfo& info, SCInputUsage::Kind kind) {
    for (const SCInputUsage* usage : info.inputUsage) {
      if (!usage || !usage->valid || usage->kind != kind) continue;
      indexUnknown |= usage->indexUnknown;
      if (usage->indexUnknown) continue;
      if (usage->index[0] >= 32 || usage->index[1] >= 32) info.compiler->Error(SCERR_INTERNAL);
      masks[usage->index[0]][usage->index[1]] |= usage->mask & 15;
    }
  }

  bool indexUnknown = false;
  uint8_t masks[32][32] = {};
};

void ReportElements(const UsedInputs& used, SCUsedElements& list) {
  list.indexUnknown = used.indexUnknown;
  list.count = 0;
  for (uint8_t vertex = 0; vertex < 32; ++vertex)
    for (uint8_t element = 0; element < 32; ++element)
      if (const uint8_t mask = used.masks[vertex][element])
        list.entries[list.count++] = {vertex, element, mask, 0};
}

void ReportPatchConstants(const UsedInputs& used, _SC_PD_HWSHADER_VS& shader) {
  shader.patchConstantUnknown = used.indexUnknown;
  shader.patchConstantCount = 0;
  for (uint8_t constant = 0; constant < 32; ++constant)
    if (const uint8_t mask = used.masks[constant][0])
      shader.patchConstants[shader.patchConstantCount++] = {constant, mask, {}};
}

}  // namespace

void SCShaderInfoVS::ReportDclArrays(_SC_PD_HWSHADER_VS& shader) {
  ReportVertexInputs(compiler, inputDcls, shader);
  ReportOutputs(compiler, outputDcls, OffchipPC(), shader);
  std::stable_sort(shader.outputs, shader.outputs + shader.outputCount, kByUsage);
  if (!IsDomainShader()) return;
  ReportPatchConstants(UsedInputs(*this, SCInputUsage::PatchConstant), shader);
  ReportElements(UsedInputs(*this, SCInputUsage::ControlPoint), shader.controlPoints);
}

// The outputs are those of the copy shader.
void SCShaderInfoGS::ReportDclArrays(_SC_PD_HWSHADER_GS& shader) {
  ReportElements(UsedInputs(*this, SCInputUsage::GeometryInput), shader.inputs);
  ReportOutputs(compiler, outputDcls, false, shader.copyShader);
}

void SCShaderInfoHS::ReportDclArrays(_SC_PD_HWSHADER_HS& shader) {
  ReportElements(UsedInputs(*this, SCInputUsage::HullInput), shader.inputs);
  ReportElements(UsedInputs(*this, SCInputUsage::ControlPoint), shader.controlPoints);
}

void SCShaderInfoPS::ReportDclArrays(_SC_PD_HWSHADER_PS& shader) { ReportPixelInputs(inputDcls, shader); }

}  // namespace sc
