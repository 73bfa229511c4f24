#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// What graphics programs get and hand on, in the places where the chips that issue groups have it. The graph is in SSA
// form.
//
// Inputs lie in registers from the start, but those that a pixel has from its triangle's corners do so only on Dovr and
// Selk. Later the program computes them: see pixel_inputs.h.
//
// Exports that share a place become one. Then their types say:
//   RegEP, RegES, RegCLD  positions, by their number: the vertex itself, the size of points and what else there is of
//                         it (see MiscChannel), distances to planes
//   RegSLOT               a parameter
//   RegEC, RegEZ          a pixel's colours; its depth, stencil and mask of samples
void FitStages(CFG* cfg);

enum MiscChannel : int { MiscPointSize, MiscEdgeFlag, MiscRenderTarget, MiscViewport };

enum class PixelInput : uint8_t { Parameter, Position, Face, Coverage, SampleIndex, Unknown };
PixelInput KindOf(const InterfacePayload& input);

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
