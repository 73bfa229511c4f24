#pragma once
#include <algorithm>
#include <iterator>
#include <vector>

#include "ilc/chip/stages/streams.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// What graphics programs get and hand on, in the places where the chips that issue groups have it. The graph
// is in SSA form.
//
// Inputs lie in registers from the start, but those that a pixel has from its triangle's corners do so only
// on Dovr and Selk. Later the program computes them: see pixel_inputs.h.
//
// Exports that share a place become one. Then their types say:
//   RegEP, RegES, RegCLD  positions, by their number: the vertex itself, the size of points and what else
//                         there is of it (see MiscChannel), distances to planes
//   RegSLOT               a parameter
//   RegMEM                an output that a geometry program will read from memory, by its number
//   RegEC, RegEZ          a pixel's colours; its depth, stencil and mask of samples
void FitStages(CFG* cfg);

// Whether a vertex or domain program leaves its outputs in memory, for a geometry program, or gives them to
// the rasterizer.
inline bool GoesTo(const CFG* cfg, uint32_t exportMode) {
  const SCDovrCompileState& client = *cfg->chip->client;
  return (cfg->shaderType == ShaderType::Vertex && client.vsExportMode == exportMode) ||
         (cfg->shaderType == ShaderType::Domain && client.dsExportMode == exportMode);
}
inline bool FeedsGeometry(const CFG* cfg) { return GoesTo(cfg, 1); }
inline bool FeedsRasterizer(const CFG* cfg) {
  constexpr uint32_t kWithPrimitiveId = 2;
  return GoesTo(cfg, 0) || GoesTo(cfg, kWithPrimitiveId);
}
// How many outputs the client wants in buffers.
inline uint32_t StreamOutputCount(const SCDovrCompileState& client) {
  return std::min(client.streamOutputCount, static_cast<uint32_t>(std::size(client.streamDcls)));
}
// What the client wants of the vertices that a geometry program makes, and the elements that one of the
// stream has.
Streams StreamsOf(const CFG* cfg);
int32_t ElementsOfVertex(const CFG* cfg, int32_t stream);

// An element as the copy shader gets it.
struct CopiedElement {
  int32_t slot;
  bool isPosition;           // the rasterizer itself reads it
  bool isParameter = false;  // pixels can
  uint32_t channels = 0;     // a bit for each
  std::vector<StreamOutput> outputs = {};
};
// In the copy shader's order: positions first.
std::vector<CopiedElement> CopiedElements(const CFG* cfg, int32_t stream);

enum MiscChannel : int { MiscPointSize, MiscEdgeFlag, MiscRenderTarget, MiscViewport };

enum class PixelInput : uint8_t {
  Parameter,
  PointCoord,  // on Marb and Quen the chip makes such a parameter
  Position,
  Face,
  PrimitiveType,
  Coverage,
  ObjectIndex,
  SampleIndex,
  LineStipple,
  AnyPlace,       // what the coordinates are made of: it changes steadily from pixel to pixel
  AnyLinearPlace  // without the perspective they do so themselves
};
PixelInput KindOf(const InterfacePayload& input);
// The fog has a register of its own, or is declared for a channel of another input.
bool HasFog(const InterfacePayload& input);

// The ways to a place in the triangle. The chip has a pair of coordinates for each.
enum TriangleWay : int {
  PerspectiveSample,
  PerspectiveCentre,
  PerspectiveCentroid,
  LinearSample,
  LinearCentre,
  LinearCentroid,
  kTriangleWays
};
TriangleWay WayOf(const InterfacePayload& input);

}  // namespace ilc
