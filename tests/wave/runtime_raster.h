// What the rasterizer gets of vertices, and pixels of the triangles that these make. The records of both
// programs tell it, and a driver has nothing else to go by.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "kcl_shader_dovr.h"

namespace wave {

using Vec4 = std::array<float, 4>;

// An SCUsage, and which one of its kind.
using Meaning = std::pair<int, int>;

struct RasterVertex {
  const Vec4& generic(int index) const { return parameters.at({SCUSAGE_GENERIC, index}); }

  Vec4 position = {};
  float pointSize = 1;
  uint32_t layer = 0, viewport = 0;
  std::array<float, 8> distances = {};  // to planes that cut off the vertex, or its whole triangle
  std::map<Meaning, Vec4> parameters;
};
using RasterTriangle = std::array<RasterVertex, 3>;

// The exports of a vertex by their place: those of the position from 0 on, parameters from 32 on.
using VertexExports = std::map<uint32_t, Vec4>;
constexpr uint32_t kFirstParameter = 32;
struct Wave;
VertexExports exportsOf(const Wave& wave, uint32_t lane);

// What a record says of these exports.
class VertexLayout {
 public:
  explicit VertexLayout(const _SC_PD_HWSHADER_VS& record);  // also of a copy shader
  VertexLayout(const SCDovrVertexInfo& info, uint32_t control);
  VertexLayout(const SCDovrGeometryInfo& info, uint32_t control);

  RasterVertex read(const VertexExports& exports) const;

 private:
  void add(const _SC_DovrVSSHADERDCL_OUT* outputs, uint32_t count);

  struct Parameter {
    Meaning meaning;
    uint32_t place;
  };
  std::vector<Parameter> parameters_;
  uint32_t control_;  // PA_CL_VS_OUT_CNTL
  uint32_t count_;    // of parameters that the chip keeps
};

// A pixel's input at the triangle's corners. The default value is that of its record.
std::array<Vec4, 3> cornersOf(const RasterTriangle& triangle, const Meaning& meaning, uint32_t defaultValue);

// Where a pixel's colour goes: the first that is exported to the first target in CB_SHADER_MASK, and so on.
uint32_t targetOf(uint32_t place, uint32_t channels);

}  // namespace wave
