#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Geometry programs: decides tests for a vertex's room by how many were made before it on any path, and
// leaves out cuts that nothing follows.
void CountVertices(CFG* cfg);

}  // namespace ilc
