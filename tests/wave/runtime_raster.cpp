#include "runtime_raster.h"

#include <algorithm>
#include <stdexcept>
#include <string>

#include "support/bytes.h"
#include "wave_state.h"

namespace wave {

VertexExports exportsOf(const Wave& wave, uint32_t lane) {
  constexpr uint32_t kFirstPosition = 12;
  VertexExports exports;
  for (const Export& result : wave.exports) {
    if (!(result.lanes >> lane & 1)) continue;
    Vec4& values = exports[result.target < kFirstParameter ? result.target - kFirstPosition : result.target];
    for (uint32_t c = 0; c < 4; ++c)
      if (result.channels >> c & 1) values[c] = kcl::loadAs<float>(&result.values[c][lane]);
  }
  return exports;
}

VertexLayout::VertexLayout(const _SC_PD_HWSHADER_VS& record)
    : control_(kcl::loadAs<uint32_t>(&record.PA_CL_VS_OUT_CNTL)),
      count_(record.SPI_VS_OUT_CONFIG.VS_EXPORT_COUNT + 1) {
  for (uint32_t i = 0; i < record.outputCount; ++i) {
    const SCShaderOutput& output = record.outputs[i];
    parameters_.push_back({{output.usage, output.usageIndex}, output.parameter});
  }
}

VertexLayout::VertexLayout(const SCDovrVertexInfo& info, uint32_t control)
    : control_(control), count_(info.exportCount) {
  add(info.outputs, info.outputCount);
}

VertexLayout::VertexLayout(const SCDovrGeometryInfo& info, uint32_t control)
    : control_(control), count_(info.copyExportCount) {
  add(info.copyOutputs, info.copyOutputCount);
}

void VertexLayout::add(const _SC_DovrVSSHADERDCL_OUT* outputs, uint32_t count) {
  for (const _SC_DovrVSSHADERDCL_OUT* output = outputs; output != outputs + count; ++output)
    if (output->usage != SCUSAGE_POINTSIZE)  // pixels don't get it
      parameters_.push_back({{output->usage, output->usageIndex}, static_cast<uint32_t>(output->slot)});
}

RasterVertex VertexLayout::read(const VertexExports& exports) const {
  enum Control { HasPointSize = 16, HasLayer = 18, HasViewport, HasMisc = 21, HasDistances };
  const auto has = [this](uint32_t bit) { return control_ >> bit & 1; };
  uint32_t place = 0;
  const auto take = [&] {
    const auto found = exports.find(place++);
    return found == exports.end() ? Vec4{} : found->second;
  };
  RasterVertex vertex;
  vertex.position = take();
  if (has(HasMisc)) {
    const Vec4 misc = take();
    if (has(HasPointSize)) vertex.pointSize = misc[0];
    if (has(HasLayer)) vertex.layer = kcl::loadAs<uint32_t>(&misc[2]);
    if (has(HasViewport)) vertex.viewport = kcl::loadAs<uint32_t>(&misc[3]);
  }
  for (uint32_t i = 0; i < 2; ++i) {
    if (!has(HasDistances + i)) continue;
    const Vec4 four = take();
    for (uint32_t c = 0; c < 4; ++c)
      if (has(4 * i + c) || has(8 + 4 * i + c)) vertex.distances[4 * i + c] = four[c];
  }
  for (const Parameter& parameter : parameters_) {
    const auto found = exports.find(kFirstParameter + parameter.place);
    if (found == exports.end()) continue;
    if (parameter.place >= count_)
      throw std::runtime_error("the record doesn't count parameter " + std::to_string(parameter.place));
    vertex.parameters[parameter.meaning] = found->second;
  }
  return vertex;
}

std::array<Vec4, 3> cornersOf(const RasterTriangle& triangle, const Meaning& meaning, uint32_t defaultValue) {
  constexpr Vec4 kDefaults[] = {{0, 0, 0, 0}, {0, 0, 0, 1}, {1, 1, 1, 0}, {1, 1, 1, 1}};
  std::array<Vec4, 3> corners;
  for (size_t i = 0; i < corners.size(); ++i) {
    const auto found = triangle[i].parameters.find(meaning);
    corners[i] = found == triangle[i].parameters.end() ? kDefaults[defaultValue] : found->second;
  }
  return corners;
}

uint32_t targetOf(uint32_t place, uint32_t channels) {
  uint32_t left = place;
  for (uint32_t target = 0; target < 8; ++target)
    if (channels >> 4 * target & 15 && left-- == 0) return target;
  return place;
}

}  // namespace wave
